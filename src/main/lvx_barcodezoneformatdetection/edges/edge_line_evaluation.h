#pragma once

#include "platform/base/ovlinesegment.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

enum class EdgePlace { kOnBorder, kInsideCode, kOutsideCode };

// How much ink lies along a line beside the edge, by halves of its length.
struct SideProfile {
    float firstHalf = 0, secondHalf = 0;

    float Sum() const { return firstHalf + secondHalf; }
};

// One position of an edge line on a binary image.
struct EdgeLineEvaluation {
    OV_LineSegmentEnhanced line;
    EdgePlace place = EdgePlace::kInsideCode;
    int tilt = 0;              // which end is to move outward: 1 the first, -1 the second, 0 none
    SideProfile inner, outer;  // one pixel inside and outside

    float Score() const { return inner.Sum() - outer.Sum(); }
};

// Side codes: 0 top, 1 bottom, 2 left, 3 right. The line lies inside the image.
EdgeLineEvaluation EvaluateEdgeLine(const OVMatrix& image, const OV_LineSegmentEnhanced& line, int sideCode);

float MeasureInkShare(const OVMatrix& image, const OV_LineSegmentEnhanced& line);

}  // namespace orvane::lvx
