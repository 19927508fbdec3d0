#include <tiffio.h>

#include <algorithm>
#include <cstring>
#include <new>
#include <unordered_set>
#include <vector>

#include "platform/imaging/files/image_file.h"
#include "platform/imaging/image_limits.h"

namespace orvane {
namespace {

struct CloseTiff {
    void operator()(TIFF* tiff) const { TIFFClose(tiff); }
};
using TiffHandle = std::unique_ptr<TIFF, CloseTiff>;

int IgnoreMessage(TIFF*, void*, const char*, const char*, va_list) { return 1; }

// What the library reads from. It refuses a strip that isn't there as a whole, and many files have one for each page:
// where the file ends inside it, zeros take the place of the rest.
class TiffSource {
public:
    TiffSource(FileHandle file, int64_t size) : mFile(std::move(file)), mSize(size) { std::rewind(mFile.get()); }

    static tmsize_t Read(thandle_t handle, void* bytes, tmsize_t count) {
        auto& source = *static_cast<TiffSource*>(handle);
        const auto came = static_cast<tmsize_t>(std::fread(bytes, 1, count, source.mFile.get()));
        if (came == count || came * kRoomForMissing < count) return came;
        std::memset(static_cast<uint8_t*>(bytes) + came, 0, count - came);
        source.isCutOff = true;
        return count;
    }
    static toff_t Seek(thandle_t handle, toff_t offset, int origin) {
        std::FILE* file = static_cast<TiffSource*>(handle)->mFile.get();
        return std::fseek(file, static_cast<long>(offset), origin) == 0 ? std::ftell(file) : -1;
    }
    static toff_t GetSize(thandle_t handle) { return static_cast<TiffSource*>(handle)->mSize; }

    bool isCutOff = false;  // since it was last set

private:
    FileHandle mFile;
    int64_t mSize;
};

TiffHandle OpenTiff(TiffSource& source) {
    TIFFOpenOptions* options = TIFFOpenOptionsAlloc();
    if (!options) return nullptr;
    TIFFOpenOptionsSetErrorHandlerExtR(options, IgnoreMessage, nullptr);
    TIFFOpenOptionsSetWarningHandlerExtR(options, IgnoreMessage, nullptr);
    TIFFOpenOptionsSetMaxSingleMemAlloc(options, kMaxImagePixels * 4);
    const auto refuseWriting = [](thandle_t, void*, tmsize_t) -> tmsize_t { return 0; };
    const auto keepOpen = [](thandle_t) { return 0; };
    // Not mapped: a file that is cut off while we read it would end the process.
    TiffHandle tiff(TIFFClientOpenExt("", "rm", &source, TiffSource::Read, refuseWriting, TiffSource::Seek, keepOpen,
                                      TiffSource::GetSize, nullptr, nullptr, options));
    TIFFOpenOptionsFree(options);
    return tiff;
}

// Walks the chain of directories. The library would walk it from the start for every page.
class DirectoryChain {
public:
    explicit DirectoryChain(std::FILE* file) : mFile(file) {
        uint8_t header[4];
        if (!Read(0, header, sizeof header)) return;
        mIsBigEndian = header[0] == 'M';
        mIsBig = GetNumber(header + 2, 2) == 43;
    }

    std::vector<uint64_t> List() {
        std::vector<uint64_t> offsets;
        std::unordered_set<uint64_t> seen;
        uint64_t offset = ReadNumber(mIsBig ? 8 : 4, offsetSize());
        while (offset != 0 && offsets.size() < kMaxFilePages && seen.insert(offset).second) {
            offsets.push_back(offset);
            const int countSize = mIsBig ? 8 : 2, entrySize = mIsBig ? 20 : 12;
            const uint64_t entryCount = ReadNumber(offset, countSize);
            if (entryCount > 0xffff) break;
            offset = ReadNumber(offset + countSize + entryCount * entrySize, offsetSize());
        }
        return offsets;
    }

private:
    int offsetSize() const { return mIsBig ? 8 : 4; }

    bool Read(uint64_t offset, uint8_t* bytes, size_t count) {
        return offset <= INT64_MAX && std::fseek(mFile, static_cast<long>(offset), SEEK_SET) == 0 &&
               std::fread(bytes, 1, count, mFile) == count;
    }

    uint64_t GetNumber(const uint8_t* bytes, int size) const {
        uint64_t value = 0;
        for (int i = 0; i < size; ++i) value |= uint64_t{bytes[i]} << 8 * (mIsBigEndian ? size - 1 - i : i);
        return value;
    }

    uint64_t ReadNumber(uint64_t offset, int size) {  // 0 beyond the end
        uint8_t bytes[8];
        return Read(offset, bytes, size) ? GetNumber(bytes, size) : 0;
    }

    std::FILE* mFile;
    bool mIsBigEndian = false, mIsBig = false;
};

struct TiffLayout {
    uint32_t width = 0, height = 0;
    uint16_t bits = 1, samples = 1, photometric = 0, orientation = 1;

    bool isGrey() const {
        return samples == 1 && (photometric == PHOTOMETRIC_MINISWHITE || photometric == PHOTOMETRIC_MINISBLACK);
    }
};

bool GetLayout(TIFF* tiff, TiffLayout& layout) {
    if (!TIFFGetField(tiff, TIFFTAG_IMAGEWIDTH, &layout.width)) return false;
    if (!TIFFGetField(tiff, TIFFTAG_IMAGELENGTH, &layout.height)) return false;
    TIFFGetFieldDefaulted(tiff, TIFFTAG_BITSPERSAMPLE, &layout.bits);
    TIFFGetFieldDefaulted(tiff, TIFFTAG_SAMPLESPERPIXEL, &layout.samples);
    TIFFGetFieldDefaulted(tiff, TIFFTAG_ORIENTATION, &layout.orientation);
    return TIFFGetField(tiff, TIFFTAG_PHOTOMETRIC, &layout.photometric);
}

void ExpandBits(const uint8_t* bits, uint8_t* pixels, int width) {
    for (int x = 0; x < width; ++x) pixels[x] = (bits[x >> 3] & (0x80 >> (x & 7))) ? 255 : 0;
}

// This and the other way to read a page tell how many rows came.
int ReadGreyLines(TIFF* tiff, const TiffLayout& layout, ImagePage& page) {
    const uint64_t lineBytes = (uint64_t{layout.width} * layout.bits + 7) / 8;
    if (TIFFScanlineSize64(tiff) != lineBytes) return 0;
    const uint8_t flip = layout.photometric == PHOTOMETRIC_MINISWHITE ? 255 : 0;
    std::vector<uint8_t> line(lineBytes);
    for (int y = 0; y < page.height(); ++y) {
        if (TIFFReadScanline(tiff, line.data(), y) != 1) return y;
        uint8_t* pixels = page.Row(y);
        if (layout.bits == 1) {
            ExpandBits(line.data(), pixels, page.width());
        } else {
            std::copy(line.begin(), line.end(), pixels);
        }
        if (flip) std::transform(pixels, pixels + page.width(), pixels, [](uint8_t v) { return 255 - v; });
    }
    return page.height();
}

// The colours come multiplied by their opacity; what lets light through shows white paper.
void ConvertRgbaRow(const uint32_t* rgba, uint8_t* pixels, int width, bool isGrey) {
    const auto overWhite = [](uint32_t level, uint32_t alpha) { return std::min(level + 255 - alpha, 255u); };
    for (int x = 0; x < width; ++x) {
        const uint32_t pixel = rgba[x], alpha = TIFFGetA(pixel);
        if (isGrey) {
            pixels[x] = overWhite(TIFFGetR(pixel), alpha);
        } else {
            pixels[3 * x] = overWhite(TIFFGetB(pixel), alpha);
            pixels[3 * x + 1] = overWhite(TIFFGetG(pixel), alpha);
            pixels[3 * x + 2] = overWhite(TIFFGetR(pixel), alpha);
        }
    }
}

// Whole strips or tiles, so that none is unpacked twice, and not so few rows that the calls cost more than the pixels.
int GetBandHeight(TIFF* tiff, int height) {
    constexpr int64_t kLeastRows = 64;
    uint32_t unit = 0;
    TIFFGetFieldDefaulted(tiff, TIFFIsTiled(tiff) ? TIFFTAG_TILELENGTH : TIFFTAG_ROWSPERSTRIP, &unit);
    if (unit == 0 || unit >= static_cast<uint32_t>(height)) return height;
    return static_cast<int>(std::min<int64_t>(height, (kLeastRows + unit - 1) / unit * unit));
}

// The library refuses plain tiles unless its buffer has exactly their size, and rounds up the size of its own.
class TileBuffer {
public:
    explicit TileBuffer(TIFF* tiff) : mTiff(tiff) {
        uint16_t compression = COMPRESSION_NONE;
        TIFFGetFieldDefaulted(tiff, TIFFTAG_COMPRESSION, &compression);
        const uint64_t size = TIFFIsTiled(tiff) && compression == COMPRESSION_NONE ? TIFFTileSize64(tiff) : 0;
        if (size == 0 || size > kMaxImagePixels * 4) return;
        mBytes.reset(new (std::nothrow) uint8_t[size]);
        if (mBytes) TIFFReadBufferSetup(tiff, mBytes.get(), static_cast<tmsize_t>(size));
    }
    ~TileBuffer() {
        constexpr tmsize_t kAnySize = 1024;
        if (mBytes) TIFFReadBufferSetup(mTiff, nullptr, kAnySize);
    }
    TileBuffer(const TileBuffer&) = delete;
    TileBuffer& operator=(const TileBuffer&) = delete;

private:
    TIFF* mTiff;
    std::unique_ptr<uint8_t[]> mBytes;
};

int ReadThroughRgba(TIFF* tiff, const TiffLayout& layout, ImagePage& page) {
    char message[1024];
    TIFFRGBAImage image;
    if (!TIFFRGBAImageOK(tiff, message) || !TIFFRGBAImageBegin(&image, tiff, 1, message)) return 0;
    image.orientation = image.req_orientation = ORIENTATION_TOPLEFT;  // else it turns the picture as the tag says

    const int bandHeight = GetBandHeight(tiff, page.height());
    const size_t bandPixels = static_cast<size_t>(bandHeight) * page.width();
    const std::unique_ptr<uint32_t[]> band(new (std::nothrow) uint32_t[bandPixels]);
    const TileBuffer tileBuffer(tiff);
    int top = 0;
    while (band && top < page.height()) {
        const int rows = std::min(bandHeight, page.height() - top);
        image.row_offset = top;
        if (!TIFFRGBAImageGet(&image, band.get(), page.width(), rows)) break;
        for (int y = 0; y < rows; ++y, ++top) {
            ConvertRgbaRow(&band[static_cast<size_t>(y) * page.width()], page.Row(top), page.width(), layout.isGrey());
        }
    }
    TIFFRGBAImageEnd(&image);
    return top;
}

class TiffFile final : public ImageFile {
public:
    TiffFile(std::unique_ptr<TiffSource> source, TiffHandle tiff, std::vector<uint64_t> directories)
        : mSource(std::move(source)), mTiff(std::move(tiff)), mDirectories(std::move(directories)) {}

    int GetPageCount() const override { return static_cast<int>(mDirectories.size()); }

    int64_t CountPixels() override {
        constexpr int64_t kLeastOfPage = 1'000'000;  // a small page takes its time too
        if (mDirectories.size() * kMaxImagePixels <= kMaxPixelsOfPages) return 0;
        int64_t count = 0;
        TiffLayout layout;
        for (uint64_t directory : mDirectories) {
            const bool isPage = TIFFSetSubDirectory(mTiff.get(), directory) && GetLayout(mTiff.get(), layout);
            const int64_t pixels = isPage ? int64_t{layout.width} * layout.height : 0;
            if (pixels <= kMaxImagePixels) count += std::max(pixels, kLeastOfPage);  // a larger page isn't read
        }
        return count;
    }

    bool DecodePage(int index, ImagePage& page, int& orientation) override {
        orientation = 1;
        mSource->isCutOff = false;
        TIFF* tiff = mTiff.get();
        TiffLayout layout;
        if (!TIFFSetSubDirectory(tiff, mDirectories[index]) || !GetLayout(tiff, layout)) return false;
        if (layout.orientation >= 1 && layout.orientation <= 8) orientation = layout.orientation;
        if (!page.Start(layout.width, layout.height, layout.isGrey() ? 1 : 3)) return false;
        const bool isPlain = layout.isGrey() && (layout.bits == 1 || layout.bits == 8) && !TIFFIsTiled(tiff);
        const bool hasRows =
            page.Keep(isPlain ? ReadGreyLines(tiff, layout, page) : ReadThroughRgba(tiff, layout, page));
        page.isCutOff |= mSource->isCutOff;
        return hasRows;
    }

private:
    std::unique_ptr<TiffSource> mSource;
    TiffHandle mTiff;
    std::vector<uint64_t> mDirectories;
};

}  // namespace

std::unique_ptr<ImageFile> OpenTiffFile(FileHandle file, int64_t size) {
    std::vector<uint64_t> directories = DirectoryChain(file.get()).List();
    if (directories.empty()) return nullptr;
    auto source = std::make_unique<TiffSource>(std::move(file), size);
    TiffHandle tiff = OpenTiff(*source);
    if (!tiff) return nullptr;
    return std::make_unique<TiffFile>(std::move(source), std::move(tiff), std::move(directories));
}

}  // namespace orvane
