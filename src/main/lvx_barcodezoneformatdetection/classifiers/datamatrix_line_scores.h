#pragma once

#include <array>
#include <cstddef>

#include "platform/base/ovlinesegment.h"

namespace orvane::lvx {

struct DataMatrixLineScore {
    int score = 0;
    float moduleSize = 0;  // pixels; of timing patterns
};

// The latest scores of lines in one image: a search moves by single pixels, and meets most lines several times.
class DataMatrixLineScores {
public:
    const DataMatrixLineScore* Find(const OV_LineSegment& line, bool isTiming) const;  // null when it isn't known
    void Keep(const OV_LineSegment& line, bool isTiming, const DataMatrixLineScore& score);

private:
    struct Entry {
        OV_LineSegment line;
        bool isUsed = false, isTiming = false;
        DataMatrixLineScore score;
    };
    std::array<Entry, 16> mEntries;
    size_t mNext = 0;
};

}  // namespace orvane::lvx
