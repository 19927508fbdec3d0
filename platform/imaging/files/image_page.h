#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>

#include "platform/base/exported.h"
#include "platform/imaging/ov_matrix.h"

namespace ORVANE_EXPORTED orvane {
struct PaletteColour {
    uint8_t blue, green, red, reserved;
};
using Palette = std::array<PaletteColour, 256>;
constexpr PaletteColour MakeGreyColour(uint8_t level) { return {level, level, level, 0}; }
Palette MakeGreyPalette();

// Pixels that index a palette become grey levels, or blue, green and red when the palette has colours.
OVMatrix ApplyPalette(OVMatrix&& indices, const Palette& palette);

// Receives a page while it is decoded: one byte a pixel with a palette, or blue, green and red.
class ImagePage {
public:
    virtual ~ImagePage() = default;
    // Makes room for the pixels; false when the size is out of range.
    bool Start(int64_t width, int64_t height, int channels);
    // For files that end before their picture does: only so many rows came, the first ones or the last ones. False when
    // there is none.
    bool Keep(int rows, bool areFirst = true);
    void FillWithPaper(int firstRow, int endRow);
    uint8_t* Row(int y) const { return mTopRow + y * mStep; }
    int width() const { return mWidth; }
    int height() const { return mHeight; }
    Palette palette;        // greys unless the decoder sets it
    bool isCutOff = false;  // a part of the picture is missing or damaged

protected:
    virtual bool Allocate() = 0;  // for the size below; sets top row and step

    int mWidth = 0, mHeight = 0, mChannels = 0;
    uint8_t* mTopRow = nullptr;
    ptrdiff_t mStep = 0;  // to the row below
};

// As a device-independent bitmap: header, palette, rows from the bottom. Its buffer serves one page after another.
class DibPage final : public ImagePage {
public:
    const uint8_t* Finish();  // completes header and palette; valid until the next page starts
    int length() const { return static_cast<int>(mLength); }

private:
    bool Allocate() override;

    std::unique_ptr<uint8_t[]> mBuffer;
    size_t mCapacity = 0, mLength = 0;
};

class MatrixPage final : public ImagePage {
public:
    OVMatrix Finish() { return mChannels == 1 ? ApplyPalette(std::move(mMatrix), palette) : std::move(mMatrix); }

private:
    bool Allocate() override;

    OVMatrix mMatrix;
};

}  // namespace orvane
