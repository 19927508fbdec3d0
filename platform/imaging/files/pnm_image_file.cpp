#include <algorithm>
#include <vector>

#include "platform/imaging/files/image_file.h"
#include "platform/imaging/image_limits.h"

namespace orvane {
namespace {

constexpr int kMaxLevel = 65535;

struct PnmLayout {
    int64_t width = 0, height = 0;
    int highest = 1;  // level of full light; the two-level kinds have none
    int samples = 1;  // of a pixel
    bool isBitmap = false, isText = false;

    int64_t bytesOfRow() const {
        if (isBitmap) return (width + 7) / 8;
        return width * samples * (highest > 255 ? 2 : 1);
    }
    // A number takes a digit and, but for bitmaps and the last one, a space.
    int64_t leastBytes() const {
        return isText ? width * height * samples * (isBitmap ? 1 : 2) - 1 : bytesOfRow() * height;
    }
};

class PnmFile final : public ImageFile {
public:
    PnmFile(FileHandle file, int64_t size) : mFile(std::move(file)), mSize(size) {}

    bool DecodePage(int, ImagePage& page, int& orientation) override {
        orientation = 1;
        PnmLayout layout;
        if (!ReadLayout(layout)) return false;
        if (layout.width > kMaxImageSide || layout.height > kMaxImageSide) return false;
        if (layout.leastBytes() > kRoomForMissing * mSize) return false;
        if (!page.Start(layout.width, layout.height, layout.samples)) return false;
        return page.Keep(layout.isText ? ReadText(layout, page) : ReadBinary(layout, page));
    }

private:
    int GetByte() { return getc_unlocked(mFile.get()); }

    int SkipSpace() {  // and comments; the first byte behind them
        int byte = GetByte();
        while (byte == '#' || byte == ' ' || (byte >= '\t' && byte <= '\r')) {
            if (byte == '#') {
                while (byte != '\n' && byte != EOF) byte = GetByte();
            } else {
                byte = GetByte();
            }
        }
        return byte;
    }

    // Takes the byte behind the number too. -1: no number, or above the limit.
    int ReadNumber(int limit) {
        int byte = SkipSpace();
        if (byte < '0' || byte > '9') return -1;
        int64_t value = 0;
        for (; byte >= '0' && byte <= '9'; byte = GetByte()) {
            value = value * 10 + byte - '0';
            if (value > limit) return -1;
        }
        return static_cast<int>(value);
    }

    bool ReadLayout(PnmLayout& layout) {
        std::rewind(mFile.get());
        GetByte();  // "P"
        const int kind = GetByte() - '0';
        layout.isText = kind <= 3;
        layout.isBitmap = kind == 1 || kind == 4;
        layout.samples = kind == 3 || kind == 6 ? 3 : 1;
        layout.width = ReadNumber(INT32_MAX);
        layout.height = ReadNumber(INT32_MAX);
        if (!layout.isBitmap) layout.highest = ReadNumber(kMaxLevel);
        return layout.width > 0 && layout.height > 0 && layout.highest > 0;
    }

    static uint8_t ScaleLevel(int level, int highest) {
        return static_cast<uint8_t>((std::min(level, highest) * 255 + highest / 2) / highest);
    }

    // Red comes first in the file, blue in the page.
    static int PlaceOf(int sample, int samples) { return samples == 3 ? sample + 2 - 2 * (sample % 3) : sample; }

    // Both tell how many rows came.
    int ReadText(const PnmLayout& layout, ImagePage& page) {
        for (int y = 0; y < page.height(); ++y) {
            uint8_t* pixels = page.Row(y);
            for (int i = 0; i < page.width() * layout.samples; ++i) {
                if (layout.isBitmap) {  // digits without spaces; 1 is ink
                    const int digit = SkipSpace();
                    if (digit != '0' && digit != '1') return y;
                    pixels[i] = digit == '0' ? 255 : 0;
                } else {
                    const int level = ReadNumber(kMaxLevel);
                    if (level < 0) return y;
                    pixels[PlaceOf(i, layout.samples)] = ScaleLevel(level, layout.highest);
                }
            }
        }
        return page.height();
    }

    int ReadBinary(const PnmLayout& layout, ImagePage& page) {
        std::vector<uint8_t> line(layout.bytesOfRow());
        std::vector<uint8_t> scaled(256);
        for (int level = 0; level < 256; ++level) scaled[level] = ScaleLevel(level, std::min(layout.highest, 255));
        for (int y = 0; y < page.height(); ++y) {
            if (std::fread(line.data(), 1, line.size(), mFile.get()) != line.size()) return y;
            uint8_t* pixels = page.Row(y);
            for (int i = 0; i < page.width() * layout.samples; ++i) {
                if (layout.isBitmap) {
                    pixels[i] = (line[i >> 3] & (0x80 >> (i & 7))) ? 0 : 255;
                } else if (layout.highest > 255) {
                    pixels[PlaceOf(i, layout.samples)] = ScaleLevel(line[2 * i] << 8 | line[2 * i + 1], layout.highest);
                } else {
                    pixels[PlaceOf(i, layout.samples)] = scaled[line[i]];
                }
            }
        }
        return page.height();
    }

    FileHandle mFile;
    int64_t mSize;
};

}  // namespace

std::unique_ptr<ImageFile> OpenPnmFile(FileHandle file, int64_t size) {
    return std::make_unique<PnmFile>(std::move(file), size);
}

}  // namespace orvane
