/*
 * Loads matrices from a device-independent bitmap in memory or from the first page of an image
 * file. For a bitmap, the header is checked and turned into a layout of 64-bit sizes and offsets,
 * then rows are unpacked and palette indexes replaced by colours. Both ways end by fitting the
 * channels to the read mode. The caller gets a matrix only after decoding has succeeded.
 */
#include <algorithm>
#include <cstdint>
#include <cstring>
#include <utility>

#include "platform/base/errorcodes.h"
#include "platform/imaging/files/image_file.h"
#include "platform/imaging/files/image_page.h"
#include "platform/imaging/image_limits.h"
#include "platform/imaging/ov_color.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane {
namespace {

constexpr int kReadGrey = 0, kReadColour = 1;  // others: as stored

void ApplyReadMode(OVMatrix& image, int readMode) {
    if (readMode == kReadColour && image.channels() == 1) {
        OVColor::ConvertColor(image, image, OVColor::kGreyToColour);
    } else if (readMode == kReadGrey && image.channels() == 3) {
        // Gray takes a reference, so the pixels are moved into one and the grey result is moved
        // back.
        image = std::move(*OVColor::Gray(MakeOVRefOfObject<OVMatrix>(std::move(image))));
    }
}

// Fields are copied out because the bytes may not be aligned for T.
template <class T>
T GetField(const unsigned char* dib, int offset) {
    T value;
    std::memcpy(&value, dib + offset, sizeof value);
    return value;
}

struct DibLayout {
    int64_t width = 0, height = 0;
    int bits = 0;
    bool isFromTop = false;
    int64_t paletteAt = 0, colours = 0;

    // Rows are padded to whole groups of 4 bytes: 10 pixels of 24 bits are 240 bits, which take 32
    // bytes.
    int64_t stride() const { return (width * bits + 31) / 32 * 4; }
    int64_t pixelsAt() const { return paletteAt + colours * static_cast<int64_t>(sizeof(PaletteColour)); }
    int64_t length() const { return pixelsAt() + stride() * height; }
};

// The bytes come from a file: nothing behind the header is read before this says yes.
bool GetDibLayout(const unsigned char* dib, int length, DibLayout& layout) {
    constexpr int kHeaderSize = 40;
    if (!dib || length < kHeaderSize) return false;
    const uint32_t headerSize = GetField<uint32_t>(dib, 0);
    layout.width = GetField<int32_t>(dib, 4);
    layout.height = GetField<int32_t>(dib, 8);
    // A negative height marks rows stored from the top, so the sign is noted before it is dropped.
    // The height is 64 bits wide here, which lets even the lowest 32-bit value be negated.
    layout.isFromTop = layout.height < 0;
    layout.height = std::abs(layout.height);
    layout.bits = GetField<uint16_t>(dib, 14);
    layout.paletteAt = headerSize;
    layout.colours = GetField<uint32_t>(dib, 32);

    if (headerSize < kHeaderSize || headerSize > static_cast<uint32_t>(length)) return false;
    // The sides are limited before anything is multiplied, so the products below and in length()
    // can't overflow.
    if (layout.width < 1 || layout.width > kMaxImageSide || layout.height < 1 || layout.height > kMaxImageSide) {
        return false;
    }
    if (layout.width * layout.height > kMaxImagePixels) return false;
    const int planes = GetField<uint16_t>(dib, 12);
    const uint32_t compression = GetField<uint32_t>(dib, 16);
    constexpr int kBits[] = {1, 4, 8, 24, 32};
    if (planes != 1 || compression != 0 || !std::count(std::begin(kBits), std::end(kBits), layout.bits)) return false;
    if (layout.bits <= 8) {
        // No colour count means a full palette, 256 entries for 8 bits. A larger count is refused
        // because the palette is later copied by this number.
        if (layout.colours == 0) layout.colours = 1 << layout.bits;
        if (layout.colours > 1 << layout.bits) return false;
    }
    // Palette and all rows with their padding must lie within the given bytes; the unpacking
    // relies on this and checks nothing itself.
    return layout.length() <= length;
}

// Up to 8 bits the results are palette indexes, not greys. The leftmost pixel is in the highest
// bits: 0xA5 holds 10, then 5. With 32 bits the fourth byte is dropped, and 8 and 24 bits are
// copied as they are.
void UnpackDibRow(const unsigned char* row, int bits, uint8_t* pixels, int width) {
    switch (bits) {
        case 1:
            for (int x = 0; x < width; ++x) pixels[x] = row[x >> 3] >> (7 - (x & 7)) & 1;
            break;
        case 4:
            for (int x = 0; x < width; ++x) pixels[x] = row[x >> 1] >> (x & 1 ? 0 : 4) & 15;
            break;
        case 32:
            for (int x = 0; x < width; ++x) std::copy_n(row + 4 * x, 3, pixels + 3 * x);
            break;
        default:
            std::memcpy(pixels, row, static_cast<size_t>(width) * bits / 8);
    }
}

}  // namespace

int OVMatrix::GetMatrixByDIB(const unsigned char* dib, int length, int& errorCode, int readMode, OVMatrix& out) {
    DibLayout layout;
    if (!GetDibLayout(dib, length, layout)) return errorCode = EC_NO_SOURCE_IMAGE;

    const int width = static_cast<int>(layout.width), height = static_cast<int>(layout.height);
    OVMatrix image(height, width, layout.bits <= 8 ? k8U : k8UC3);
    const unsigned char* row = dib + layout.pixelsAt();
    for (int i = 0; i < height; ++i, row += layout.stride()) {
        // Rows usually come bottom first: of three rows, the first one stored goes to row 2.
        UnpackDibRow(row, layout.bits, image.ptr(layout.isFromTop ? i : height - 1 - i), width);
    }
    if (layout.bits <= 8) {
        Palette palette;
        // Indexes beyond the stored colours are possible, so the unused entries get a defined
        // colour first.
        palette.fill(MakeGreyColour(0));
        std::memcpy(palette.data(), dib + layout.paletteAt, layout.colours * sizeof(PaletteColour));
        image = ApplyPalette(std::move(image), palette);
    }
    ApplyReadMode(image, readMode);
    out = std::move(image);
    return EC_OK;
}

OVRef<OVMatrix> OVMatrix::ReadOVMatrixFromFile(const char* path, int& errorCode, int readMode) {
    const std::unique_ptr<ImageFile> file = path ? ImageFile::Open(path, errorCode) : nullptr;
    MatrixPage page;
    int orientation;
    // Any failure, a null path included, is reported as the same error, whatever Open has set
    // before.
    if (!file || !file->DecodePage(0, page, orientation)) {
        errorCode = EC_FILE_NOT_OPENED;
        return nullptr;
    }
    OVRef<OVMatrix> image = MakeOVRefOfObject<OVMatrix>(page.Finish());
    ApplyReadMode(*image, readMode);
    return image;
}

}  // namespace orvane
