#include "main/lvx_barcodezoneformatdetection/edges/pixel_path.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

namespace orvane::lvx {

void PixelPath::Draw(const OV_LineSegmentEnhanced& line, const OVMatrix& image) {
    const int pixels = line.GetPixelLength();
    mLine = line;
    mLength = pixels - 1;
    mStep = pixels / kMostPixels + 1;
    mCount = (pixels - 1) / mStep + 1;
    mLast = GetPixel(mCount - 1);
    mPlaces.resize((mCount + kPixelsOfWord - 1) / kPixelsOfWord * kPixelsOfWord);

    // Each step goes on by whole pixels on both axes, and by one more on the shorter one when its rest is full.
    const OVPoint_<int>&start = line.GetStartPoint(), &end = line.GetEndPoint();
    const std::ptrdiff_t units[2] = {1, static_cast<std::ptrdiff_t>(image.GetStep())};
    const auto forward = [&](int axis) { return end[axis] < start[axis] ? -units[axis] : units[axis]; };
    const int longer = line.GetLineDirectionStatus(), shorter = 1 - longer;
    const int64_t fullRest = 2 * std::max<int64_t>(mLength, 1);
    const int64_t advance = 2 * std::abs(int64_t{end[shorter]} - start[shorter]) * mStep;
    const int64_t restAdvance = advance % fullRest;
    const std::ptrdiff_t onePixel = forward(shorter);
    const std::ptrdiff_t wholePixels = mStep * forward(longer) + advance / fullRest * onePixel;
    std::ptrdiff_t place = start.y * units[1] + start.x;
    int64_t rest = fullRest / 2;
    for (std::ptrdiff_t& next : mPlaces) {
        next = place;
        rest += restAdvance;
        const bool isFull = rest >= fullRest;
        rest -= isFull ? fullRest : 0;
        place += wholePixels + (isFull ? onePixel : 0);
    }
}

// Halves are rounded away from the start.
OVPoint_<int> PixelPath::GetPixel(int index) const {
    OVPoint_<int> pixel = mLine.GetStartPoint();
    const int64_t length = std::max<int64_t>(mLength, 1);
    for (int axis = 0; axis < 2; ++axis) {
        const int64_t distance = int64_t{mLine.GetEndPoint()[axis]} - mLine.GetStartPoint()[axis];
        const auto offset = static_cast<int>((2 * std::abs(distance) * index * mStep + length) / (2 * length));
        pixel[axis] += distance < 0 ? -offset : offset;
    }
    return pixel;
}

ReadableSpan PixelPath::Read(const OVMatrix& image, int axis, int offset, Values& values) const {
    const auto isOutside = [&](OVPoint_<int> pixel) {
        pixel[axis] += offset;
        return !image.isValidPoint(pixel);
    };
    const uint8_t* const pixels = image.ptr(0);
    const std::ptrdiff_t shift = offset * (axis == 1 ? static_cast<std::ptrdiff_t>(image.GetStep()) : 1);
    ReadableSpan span{0, mCount};
    if (isOutside(mLine.GetStartPoint()) || isOutside(mLast)) {
        while (span.begin < span.end && isOutside(GetPixel(span.begin))) values[span.begin++] = 0;
        while (span.begin < span.end && isOutside(GetPixel(span.end - 1))) values[--span.end] = 0;
        for (int i = span.begin; i < span.end; ++i) values[i] = pixels[mPlaces[i] + shift];
        return span;
    }
    const std::ptrdiff_t* places = mPlaces.data();
    int i = 0;
    for (; i + kPixelsOfWord <= mCount; i += kPixelsOfWord, places += kPixelsOfWord) {
        const uint8_t* const first = pixels + places[0] + shift;
        if (places[kPixelsOfWord - 1] - places[0] == kPixelsOfWord - 1) {  // side by side
            std::memcpy(values + i, first, kPixelsOfWord);
        } else {
            for (int k = 0; k < kPixelsOfWord; ++k) values[i + k] = pixels[places[k] + shift];
        }
    }
    for (; i < mCount; ++i) values[i] = pixels[mPlaces[i] + shift];
    return span;
}

}  // namespace orvane::lvx
