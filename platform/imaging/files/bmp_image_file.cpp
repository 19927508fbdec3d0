/*
 * Decodes uncompressed Windows bitmaps of 1 to 32 bits a pixel into an ImagePage. DecodePage
 * drives it: ReadLayout turns the headers into a BmpLayout, the page makes room, a palette is
 * loaded if there is one, and ReadRows passes each stored line through ConvertLine. All reads
 * share one file position, so each seeks first; the lines follow one another after a single seek.
 */
#include <algorithm>
#include <bit>
#include <cstring>
#include <vector>

#include "platform/imaging/files/image_file.h"

namespace orvane {
namespace {

constexpr int kFileHeaderSize = 14, kLeastInfoSize = 40;
constexpr uint32_t kPlain = 0, kWithMasks = 3;  // both uncompressed

uint32_t GetNumber(const uint8_t* bytes, int size) {
    uint32_t value = 0;
    // Lowest byte first: 28 00 in hex gives 0x28. `size` must not exceed 4, as a shift by 32 is
    // undefined.
    for (int i = 0; i < size; ++i) value |= uint32_t{bytes[i]} << 8 * i;
    return value;
}

// Where a channel lies in a pixel of 16 or 32 bits.
struct ChannelMask {
    uint32_t mask;

    uint8_t Get(uint32_t pixel) const {
        if (mask == 0) return 0;
        const int shift = std::countr_zero(mask);
        // Stretches the channel to 0 to 255: mask 0x7c00 gives shift 10 and greatest value 31, so
        // 16 becomes 16 * 255 / 31 = 131. A wide mask times 255 needs the 64 bits.
        return static_cast<uint8_t>(uint64_t{(pixel & mask) >> shift} * 255 / (mask >> shift));
    }
};

struct BmpLayout {
    int64_t width = 0, height = 0;
    int bits = 0;
    bool isFromTop = false;
    uint32_t pixelsAt = 0, paletteAt = 0, colours = 0;
    ChannelMask blue{}, green{}, red{};

    // Lines are padded to whole groups of four bytes: 5 pixels of 24 bits are 120 bits, and (120 +
    // 31) / 32 * 4 = 16 bytes.
    int64_t stride() const { return (width * bits + 31) / 32 * 4; }
    bool hasPalette() const { return bits <= 8; }
    bool isBgrx() const { return bits == 32 && blue.mask == 0xff && green.mask == 0xff00 && red.mask == 0xff0000; }
};

class BmpFile final : public ImageFile {
public:
    BmpFile(FileHandle file, int64_t size) : mFile(std::move(file)), mSize(size) {}

    bool DecodePage(int, ImagePage& page, int& orientation) override {
        orientation = 1;
        BmpLayout layout;
        if (!ReadLayout(layout) || layout.stride() * layout.height > kRoomForMissing * mSize) return false;
        if (!page.Start(layout.width, layout.height, layout.hasPalette() ? 1 : 3)) return false;
        // Must come after Start, which resets the palette to greys, and before Keep, which picks
        // its filling colour from the palette.
        if (layout.hasPalette() && !ReadPalette(layout, page.palette)) return false;
        return page.Keep(ReadRows(layout, page), layout.isFromTop);
    }

private:
    bool Read(int64_t offset, void* bytes, size_t count) {
        return std::fseek(mFile.get(), static_cast<long>(offset), SEEK_SET) == 0 &&
               std::fread(bytes, 1, count, mFile.get()) == count;
    }

    bool ReadLayout(BmpLayout& layout) {
        uint8_t header[kFileHeaderSize + kLeastInfoSize];
        if (!Read(0, header, sizeof header)) return false;
        const uint8_t* info = header + kFileHeaderSize;
        const uint32_t infoSize = GetNumber(info, 4), compression = GetNumber(info + 16, 4);
        layout.width = static_cast<int32_t>(GetNumber(info + 4, 4));
        layout.height = static_cast<int32_t>(GetNumber(info + 8, 4));
        layout.isFromTop = layout.height < 0;
        // The height is held in 64 bits, so even the lowest 32-bit value has a positive
        // counterpart.
        layout.height = std::abs(layout.height);
        layout.bits = static_cast<int>(GetNumber(info + 14, 2));
        layout.pixelsAt = GetNumber(header + 10, 4);
        if (infoSize < kLeastInfoSize || layout.width < 1 || layout.height < 1 || layout.width > INT32_MAX / 32) {
            return false;
        }
        if (compression != kPlain && !(compression == kWithMasks && (layout.bits == 16 || layout.bits == 32))) {
            return false;
        }
        switch (layout.bits) {
            case 1:
            case 4:
            case 8:
                // Without the clamp a huge header size would wrap round in 32 bits and point back
                // into the file.
                layout.paletteAt = kFileHeaderSize + std::min<uint32_t>(infoSize, INT32_MAX);
                layout.colours = GetNumber(info + 32, 4);
                // 0 stands for the full count, 16 at 4 bits. The limit below keeps ReadPalette
                // within the 256 entries of the page.
                if (layout.colours == 0) layout.colours = 1u << layout.bits;
                return layout.colours <= 1u << layout.bits;
            case 24:
                return true;
            case 16:
            case 32:
                return SetMasks(layout, compression == kWithMasks);
        }
        return false;
    }

    bool SetMasks(BmpLayout& layout, bool areStored) {
        if (!areStored) {
            const bool isShort = layout.bits == 16;
            layout.red.mask = isShort ? 0x7c00 : 0xff0000;
            layout.green.mask = isShort ? 0x3e0 : 0xff00;
            layout.blue.mask = isShort ? 0x1f : 0xff;
            return true;
        }
        uint8_t masks[12];  // behind the short header, or a part of the longer ones: the same place
        if (!Read(kFileHeaderSize + kLeastInfoSize, masks, sizeof masks)) return false;
        layout.red.mask = GetNumber(masks, 4);
        layout.green.mask = GetNumber(masks + 4, 4);
        layout.blue.mask = GetNumber(masks + 8, 4);
        return true;
    }

    bool ReadPalette(const BmpLayout& layout, Palette& palette) {
        // Entries that the file doesn't give stay black, so a pixel with an index beyond `colours`
        // still gets a defined colour.
        palette.fill(MakeGreyColour(0));
        return Read(layout.paletteAt, palette.data(), layout.colours * sizeof(PaletteColour));
    }

    int ReadRows(const BmpLayout& layout, ImagePage& page) {  // how many came
        std::vector<uint8_t> line(layout.stride());
        if (std::fseek(mFile.get(), static_cast<long>(layout.pixelsAt), SEEK_SET) != 0) return 0;
        for (int i = 0; i < page.height(); ++i) {
            // A line that came only in part isn't counted. If 4 of 10 rows stored from the bottom
            // came, they are rows 9 to 6, and Keep fills 0 to 5.
            if (std::fread(line.data(), 1, line.size(), mFile.get()) != line.size()) return i;
            ConvertLine(layout, line.data(), page.Row(layout.isFromTop ? i : page.height() - 1 - i), page.width());
        }
        return page.height();
    }

    static void ConvertLine(const BmpLayout& layout, const uint8_t* line, uint8_t* pixels, int width) {
        if (layout.bits < 8) {
            const int perByte = 8 / layout.bits, mask = (1 << layout.bits) - 1;
            for (int x = 0; x < width; ++x) {
                // The leftmost pixel is in the highest bits: at 4 bits, x = 3 is in byte 1 with
                // shift 8 - 4 * 2 = 0, the low half.
                pixels[x] = line[x / perByte] >> (8 - layout.bits * (x % perByte + 1)) & mask;
            }
        } else if (layout.bits == 8 || layout.bits == 24) {
            std::memcpy(pixels, line, static_cast<size_t>(width) * layout.bits / 8);
        } else if (layout.isBgrx()) {
            // Same result as the general way below, without a division for each channel.
            for (int x = 0; x < width; ++x) std::copy_n(line + 4 * x, 3, pixels + 3 * x);
        } else {
            const int bytes = layout.bits / 8;
            for (int x = 0; x < width; ++x) {
                const uint32_t pixel = GetNumber(line + bytes * x, bytes);
                pixels[3 * x] = layout.blue.Get(pixel);
                pixels[3 * x + 1] = layout.green.Get(pixel);
                pixels[3 * x + 2] = layout.red.Get(pixel);
            }
        }
    }

    FileHandle mFile;
    int64_t mSize;
};

}  // namespace

// Nothing is read yet: a bad header shows only when DecodePage returns false.
std::unique_ptr<ImageFile> OpenBmpFile(FileHandle file, int64_t size) {
    return std::make_unique<BmpFile>(std::move(file), size);
}

}  // namespace orvane
