#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "platform/base/ovlinesegment.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

// The part of a path that lies in the image.
struct ReadableSpan {
    int begin, end;
};

// The pixels of a line as places in the memory of an image: parallel lines are read without being drawn anew.
class PixelPath {
public:
    static constexpr int kMostPixels = 256;  // longer lines are read in steps
    static constexpr int kPixelsOfWord = 8;
    // Readers may go on to the end of a word.
    using Values = uint8_t[kMostPixels + kPixelsOfWord];

    void Draw(const OV_LineSegmentEnhanced& line, const OVMatrix& image);
    void Clear() { mCount = 0; }
    int GetCount() const { return mCount; }
    int GetStep() const { return mStep; }  // pixels
    // The path moved on an axis, 0 x or 1 y; outside of the image values are 0.
    ReadableSpan Read(const OVMatrix& image, int axis, int offset, Values& values) const;

private:
    void FindPlaces(const OV_LineSegmentEnhanced& line);
    OVPoint_<int> GetPixel(int index) const;
    void ReadPixels(const uint8_t* start, Values& values) const;

    OV_LineSegment mLine;
    int mCount = 0, mStep = 1;
    int64_t mLength = 0;  // pixels from start to end
    OVPoint_<int> mLast;
    std::ptrdiff_t mRowBytes = 0;
    std::vector<std::ptrdiff_t> mPlaces;  // from the start; a moved line keeps them
};

}  // namespace orvane::lvx
