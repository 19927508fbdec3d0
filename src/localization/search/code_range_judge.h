#pragma once

#include "platform/base/ovrect.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

struct CodeRange {
    bool isCode = false;
    OVRect_<int> rect;                           // of the code; the whole rectangle when there is none
    int moreScaleLevel = 1;                      // of large codes: how much smaller they could be read
    int meanLongestRun = 0, busyRowPercent = 0;  // of rectangles without a code
};

// Whether the rows of a rectangle of a binary image look like those of a code. Far rows join with wideRowSelection as
// long as ink covers enough of them.
CodeRange JudgeCodeRangeOfBlock(const OVMatrix& binary, const OVRect_<int>& rect, bool wideRowSelection);

}  // namespace orvane::lvx
