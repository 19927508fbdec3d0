/*
 * Turns a line into byte offsets from its start pixel, so that parallel lines can be read by
 * shifting the start alone. Draw computes the offsets, or keeps them when only the position has
 * changed, and Read copies the pixels, with 0 for those outside. Read needs an image with the same
 * row size as the one given to Draw.
 */
#include "main/lvx_barcodezoneformatdetection/edges/pixel_path.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

namespace orvane::lvx {

void PixelPath::Draw(const OV_LineSegmentEnhanced& line, const OVMatrix& image) {
    const auto extentOf = [](const OV_LineSegment& l) { return l.GetEndPoint().Real() - l.GetStartPoint().Real(); };
    const auto rowBytes = static_cast<std::ptrdiff_t>(image.GetStep());
    // Has to be compared before mLine is replaced. Offsets depend only on the extent and the row
    // size, so they outlast a move and also a Clear.
    const bool isMoved = !mPlaces.empty() && rowBytes == mRowBytes && extentOf(line) == extentOf(mLine);
    mLine = line;
    if (!isMoved) {
        mRowBytes = rowBytes;
        FindPlaces(line);
    }
    mCount = static_cast<int>(mPlaces.size());
    mLast = GetPixel(mCount - 1);
}

void PixelPath::FindPlaces(const OV_LineSegmentEnhanced& line) {
    const int pixels = line.GetPixelLength();
    mLength = pixels - 1;
    // Keeps the count at 256 or less: 255 pixels are read one by one, 511 in steps of 2 as 256
    // values, and 700 in steps of 3 as 234.
    mStep = pixels / kMostPixels + 1;
    mPlaces.resize((pixels - 1) / mStep + 1);

    // Each step goes on by whole pixels on both axes, and by one more on the shorter one when its rest is full.
    const OVPoint_<int>&start = line.GetStartPoint(), &end = line.GetEndPoint();
    const std::ptrdiff_t units[2] = {1, mRowBytes};
    const auto forward = [&](int axis) { return end[axis] < start[axis] ? -units[axis] : units[axis]; };
    const int longer = line.GetLineDirectionStatus(), shorter = 1 - longer;
    // At least 2, so a line of one pixel doesn't divide by zero.
    const int64_t fullRest = 2 * std::max<int64_t>(mLength, 1);
    const int64_t advance = 2 * std::abs(int64_t{end[shorter]} - start[shorter]) * mStep;
    const int64_t restAdvance = advance % fullRest;
    const std::ptrdiff_t onePixel = forward(shorter);
    const std::ptrdiff_t wholePixels = mStep * forward(longer) + advance / fullRest * onePixel;
    std::ptrdiff_t place = 0;
    // Starting half full rounds to the nearest pixel. With 80 pixels along and 3 across, fullRest
    // is 160 and each step adds 6, so the first pixel sideways comes at index 14, where 80 + 14 *
    // 6 = 164.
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
        // Must agree with FindPlaces, as Read finds the limits with this but reads by the offsets.
        // Index 14 of the same line gives 164 / 160 = 1.
        const auto offset = static_cast<int>((2 * std::abs(distance) * index * mStep + length) / (2 * length));
        pixel[axis] += distance < 0 ? -offset : offset;
    }
    return pixel;
}

ReadableSpan PixelPath::Read(const OVMatrix& image, int axis, int offset, Values& values) const {
    const auto moved = [=](OVPoint_<int> pixel) {
        pixel[axis] += offset;
        return pixel;
    };
    const OVPoint_<int> start = moved(mLine.GetStartPoint()), last = moved(mLast);
    // With both ends in the image, all pixels between them are in it too.
    if (image.isValidPoint(start) && image.isValidPoint(last)) {
        ReadPixels(image.ptr(start.y) + start.x, values);
        return {0, mCount};
    }
    const int sizes[2] = {image.GetCols(), image.GetRows()};
    for (int i = 0; i < 2; ++i) {
        // Both ends lie beyond the same side, so nothing can be read and the span is empty.
        if (std::max(start[i], last[i]) >= 0 && std::min(start[i], last[i]) < sizes[i]) continue;
        std::fill_n(values, mCount, uint8_t{0});
        return {mCount, mCount};
    }
    const auto isOutside = [&](int index) { return !image.isValidPoint(moved(GetPixel(index))); };
    // Coordinates run one way on each axis, so the pixels in the image form one stretch, and
    // trimming both ends finds it.
    ReadableSpan span{0, mCount};
    while (span.begin < span.end && isOutside(span.begin)) values[span.begin++] = 0;
    while (span.begin < span.end && isOutside(span.end - 1)) values[--span.end] = 0;
    // The start may lie outside, so places are counted from row 0 and used only within the span.
    const std::ptrdiff_t first = start.y * static_cast<std::ptrdiff_t>(image.GetStep()) + start.x;
    for (int i = span.begin; i < span.end; ++i) values[i] = image.ptr(0)[first + mPlaces[i]];
    return span;
}

void PixelPath::ReadPixels(const uint8_t* start, Values& values) const {
    constexpr int kLast = kPixelsOfWord - 1;
    uint8_t* value = values;
    const std::ptrdiff_t* place = mPlaces.data();
    const std::ptrdiff_t* const end = place + mCount;
    for (; end - place >= kPixelsOfWord; place += kPixelsOfWord, value += kPixelsOfWord) {
        const std::ptrdiff_t distance = place[kLast] - place[0];
        if (distance == kLast) {  // side by side
            std::memcpy(value, start + place[0], kPixelsOfWord);
        } else if (distance == -kLast) {
            // The path runs right to left: its last place has the lowest address, and swapping the
            // bytes restores the order.
            uint64_t word;
            std::memcpy(&word, start + place[kLast], kPixelsOfWord);
            word = __builtin_bswap64(word);
            std::memcpy(value, &word, kPixelsOfWord);
        } else {
            for (int k = 0; k < kPixelsOfWord; ++k) value[k] = start[place[k]];
        }
    }
    for (; place != end; ++place) *value++ = start[*place];
}

}  // namespace orvane::lvx
