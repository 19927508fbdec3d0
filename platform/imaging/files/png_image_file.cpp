#include <png.h>

#include <algorithm>
#include <array>
#include <csetjmp>
#include <cstdio>

#include "platform/imaging/files/image_file.h"
#include "platform/imaging/image_limits.h"

namespace orvane {
namespace {

// Deflate packs at most 1032 bytes into one: a larger picture can't be in the file.
constexpr int64_t kMaxDeflateRatio = 1032;

// Where a file ends too soon the last piece is lost, and in few bytes there may be many rows.
constexpr size_t kBytesAtOnce = 128, kBytesOfWholeFile = 1 << 14;

// Whether the file ends with the chunk that ends every picture.
bool IsWhole(std::FILE* file) {
    constexpr std::array<uint8_t, 12> kEnd = {0, 0, 0, 0, 'I', 'E', 'N', 'D', 0xAE, 0x42, 0x60, 0x82};
    std::array<uint8_t, kEnd.size()> end;
    return std::fseek(file, -static_cast<long>(end.size()), SEEK_END) == 0 &&
           std::fread(end.data(), 1, end.size(), file) == end.size() && end == kEnd;
}

[[noreturn]] void LeaveDecoder(png_structp png, png_const_charp) { png_longjmp(png, 1); }
void IgnoreWarning(png_structp, png_const_charp) {}

uint8_t LayOverWhite(int level, int alpha) { return static_cast<uint8_t>(255 - (255 - level) * alpha / 255); }

// What must live outside the frame that an error of the library jumps over.
class PngReader {
public:
    PngReader(std::FILE* file, size_t bytesAtOnce) : mBytesAtOnce(bytesAtOnce) {
        mPng = png_create_read_struct(PNG_LIBPNG_VER_STRING, nullptr, LeaveDecoder, IgnoreWarning);
        if (mPng) mInfo = png_create_info_struct(mPng);
        if (mInfo) png_init_io(mPng, file);
    }
    ~PngReader() { png_destroy_read_struct(&mPng, &mInfo, nullptr); }
    PngReader(const PngReader&) = delete;
    PngReader& operator=(const PngReader&) = delete;

    bool Decode(int64_t fileSize, ImagePage& page) { return mInfo && StartPage(fileSize, page) && ReadPixels(page); }

private:
    bool StartPage(int64_t fileSize, ImagePage& page) {
        if (setjmp(png_jmpbuf(mPng))) return false;
        png_set_user_limits(mPng, kMaxImageSide, kMaxImageSide);
        png_set_chunk_malloc_max(mPng, kMaxPngChunk);
        png_set_compression_buffer_size(mPng, mBytesAtOnce);
        png_read_info(mPng, mInfo);
        const int64_t width = png_get_image_width(mPng, mInfo), height = png_get_image_height(mPng, mInfo);
        if (static_cast<int64_t>(png_get_rowbytes(mPng, mInfo)) * height > kMaxDeflateRatio * fileSize) return false;

        const int colourType = png_get_color_type(mPng, mInfo);
        const bool hasColours = colourType & PNG_COLOR_MASK_COLOR, hasPalette = colourType & PNG_COLOR_MASK_PALETTE;
        SetTransforms(colourType);
        mPasses = png_set_interlace_handling(mPng);
        png_read_update_info(mPng, mInfo);
        if (!page.Start(width, height, hasColours && !hasPalette ? 3 : 1)) return false;
        if (hasPalette) TakePalette(page.palette);
        return true;
    }

    void SetTransforms(int colourType) {
        if (colourType == PNG_COLOR_TYPE_PALETTE) {
            png_set_packing(mPng);
            return;
        }
        const int depth = png_get_bit_depth(mPng, mInfo);
        const bool hasKey = png_get_valid(mPng, mInfo, PNG_INFO_tRNS);
        if (depth < 8) png_set_expand_gray_1_2_4_to_8(mPng);
        if (hasKey) png_set_tRNS_to_alpha(mPng);
        if (hasKey || (colourType & PNG_COLOR_MASK_ALPHA)) {
            const png_uint_16 light = depth == 16 ? 0xffff : 0xff;
            const png_color_16 white = {0, light, light, light, light};
            png_set_background_fixed(mPng, &white, PNG_BACKGROUND_GAMMA_SCREEN, 0, PNG_FP_1);
        }
        if (depth == 16) png_set_scale_16(mPng);
        png_set_bgr(mPng);
    }

    void TakePalette(Palette& palette) {
        png_colorp colours = nullptr;
        png_bytep alphas = nullptr;
        int colourCount = 0, alphaCount = 0;
        png_get_PLTE(mPng, mInfo, &colours, &colourCount);
        png_get_tRNS(mPng, mInfo, &alphas, &alphaCount, nullptr);
        palette.fill(MakeGreyColour(0));
        for (int i = 0; i < colourCount && i < 256; ++i) {
            const int alpha = i < alphaCount ? alphas[i] : 255;
            palette[i] = {LayOverWhite(colours[i].blue, alpha), LayOverWhite(colours[i].green, alpha),
                          LayOverWhite(colours[i].red, alpha), 0};
        }
    }

    // An interlaced picture comes in passes, each with pixels of all rows.
    bool ReadPixels(ImagePage& page) {
        page.FillWithPaper(0, page.height());
        ReadRows(page);
        page.isCutOff = mRowsRead < int64_t{mPasses} * page.height();
        return mRowsRead > 0;
    }

    void ReadRows(ImagePage& page) {
        if (setjmp(png_jmpbuf(mPng))) return;
        for (int pass = 0; pass < mPasses; ++pass) {
            for (int y = 0; y < page.height(); ++y, ++mRowsRead) png_read_row(mPng, page.Row(y), nullptr);
        }
    }

    png_structp mPng = nullptr;
    png_infop mInfo = nullptr;
    const size_t mBytesAtOnce;
    int mPasses = 1;
    int64_t mRowsRead = 0;
};

class PngFile final : public ImageFile {
public:
    PngFile(FileHandle file, int64_t size) : mFile(std::move(file)), mSize(size) {}

    bool DecodePage(int, ImagePage& page, int& orientation) override {
        orientation = 1;
        const size_t bytesAtOnce = IsWhole(mFile.get()) ? kBytesOfWholeFile : kBytesAtOnce;
        std::rewind(mFile.get());
        return PngReader(mFile.get(), bytesAtOnce).Decode(mSize, page);
    }

private:
    FileHandle mFile;
    int64_t mSize;
};

}  // namespace

std::unique_ptr<ImageFile> OpenPngFile(FileHandle file, int64_t size) {
    return std::make_unique<PngFile>(std::move(file), size);
}

}  // namespace orvane
