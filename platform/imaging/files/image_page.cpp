/*
 * Holds decoded pages in memory, as a bitmap with its header or as a matrix. Start checks the size
 * and has the derived class allocate; the decoder then writes through Row, and Keep fills what
 * didn't come. Row hides the direction of the rows in memory behind mTopRow and mStep, which each
 * Allocate sets.
 */
#include "platform/imaging/files/image_page.h"

#include <algorithm>
#include <cstring>
#include <new>

#include "platform/imaging/image_limits.h"

namespace orvane {
namespace {

constexpr int kDibHeaderSize = 40;

void PutNumber(uint8_t* bytes, uint32_t value) {
    for (int i = 0; i < 4; ++i) bytes[i] = value >> (8 * i);
}

}  // namespace

Palette MakeGreyPalette() {
    Palette palette;
    for (int level = 0; level < 256; ++level) palette[level] = MakeGreyColour(level);
    return palette;
}

OVMatrix ApplyPalette(OVMatrix&& indices, const Palette& palette) {
    bool isGrey = true, isIdentity = true;
    for (int level = 0; level < 256; ++level) {
        const PaletteColour& colour = palette[level];
        isGrey &= colour.blue == colour.green && colour.green == colour.red;
        // Testing blue is enough, because the result counts only together with isGrey.
        isIdentity &= colour.blue == level;
    }
    if (isGrey && isIdentity) return std::move(indices);

    OVMatrix image(indices.GetRows(), indices.GetCols(), isGrey ? OVMatrix::k8U : OVMatrix::k8UC3);
    for (int y = 0; y < indices.GetRows(); ++y) {
        const uint8_t* index = indices.ptr(y);
        uint8_t* pixel = image.ptr(y);
        if (isGrey) {
            for (int x = 0; x < indices.GetCols(); ++x) pixel[x] = palette[index[x]].blue;
            continue;
        }
        for (int x = 0; x < indices.GetCols(); ++x, pixel += 3) {
            const PaletteColour& colour = palette[index[x]];
            pixel[0] = colour.blue;
            pixel[1] = colour.green;
            pixel[2] = colour.red;
        }
    }
    return image;
}

bool ImagePage::Start(int64_t width, int64_t height, int channels) {
    // The sides are limited first, so the product below is taken of bounded numbers.
    if (width < 1 || height < 1 || width > kMaxImageSide || height > kMaxImageSide) return false;
    if (width * height > kMaxImagePixels) return false;
    mWidth = static_cast<int>(width);
    mHeight = static_cast<int>(height);
    mChannels = channels;
    // A page object can be started again, so nothing of the page before may remain.
    palette = MakeGreyPalette();
    isCutOff = false;
    return Allocate();
}

bool ImagePage::Keep(int rows, bool areFirst) {
    isCutOff = rows < mHeight;
    // With 4 of 10 rows, this fills 4 to 9 if the first ones came, else 0 to 5. If all came, the
    // range is empty.
    FillWithPaper(areFirst ? rows : 0, areFirst ? mHeight : mHeight - rows);
    return rows > 0;
}

void ImagePage::FillWithPaper(int firstRow, int endRow) {
    const auto isDarker = [](const PaletteColour& a, const PaletteColour& b) { return a.green < b.green; };
    // Paper is the index of the entry with the most green. On a page of three channels whose
    // palette is still grey this is 255, which as a byte value gives white.
    const auto paper = std::max_element(palette.begin(), palette.end(), isDarker) - palette.begin();
    for (int y = firstRow; y < endRow; ++y) std::fill_n(Row(y), mWidth * mChannels, static_cast<uint8_t>(paper));
}

bool DibPage::Allocate() {
    // Rounds up to four bytes, as the format wants: 5 pixels of 3 channels take 15 bytes, so 16.
    const size_t stride = (static_cast<size_t>(mWidth) * mChannels + 3) / 4 * 4;
    const size_t pixelsAt = kDibHeaderSize + (mChannels == 1 ? sizeof(Palette) : 0);
    mLength = pixelsAt + stride * mHeight;
    if (mCapacity < mLength) {
        mBuffer.reset();  // before the new one is made: two large pages needn't fit
        // If the allocation fails, the next Start must not believe that there is still room.
        mCapacity = 0;
        mBuffer.reset(new (std::nothrow) uint8_t[mLength]);
        if (!mBuffer) return false;
        mCapacity = mLength;
    }
    // The top row is the last in memory, and the negative step leads from it towards the header.
    mTopRow = mBuffer.get() + pixelsAt + stride * (mHeight - 1);
    mStep = -static_cast<ptrdiff_t>(stride);
    return true;
}

const uint8_t* DibPage::Finish() {
    uint8_t* header = mBuffer.get();
    // The zeros also say that the pixels are uncompressed and that the palette has its full 256
    // entries.
    std::fill_n(header, kDibHeaderSize, 0);
    PutNumber(header, kDibHeaderSize);
    PutNumber(header + 4, mWidth);
    PutNumber(header + 8, mHeight);
    header[12] = 1;  // planes
    header[14] = 8 * mChannels;
    if (mChannels == 1) std::memcpy(header + kDibHeaderSize, palette.data(), sizeof(Palette));
    const int rowBytes = mWidth * mChannels, padding = static_cast<int>(-mStep) - rowBytes;
    // The buffer is never cleared, so the padding would otherwise hold leftovers.
    for (int y = 0; y < mHeight; ++y) std::fill_n(Row(y) + rowBytes, padding, 0);
    return header;
}

bool MatrixPage::Allocate() {
    mMatrix = OVMatrix(mHeight, mWidth, mChannels == 1 ? OVMatrix::k8U : OVMatrix::k8UC3);
    // Rows point into mMatrix, which Finish gives away: another page needs a new Start.
    mTopRow = mMatrix.ptr(0);
    mStep = static_cast<ptrdiff_t>(mMatrix.GetStep());
    return true;
}

}  // namespace orvane
