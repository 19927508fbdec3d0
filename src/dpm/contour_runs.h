#pragma once

#include <vector>

#include "platform/base/ovrect.h"
#include "platform/imaging/contour.h"

namespace orvane::lvx {

// A stretch of a contour that leaves its bounding box and comes back to it; both ends lie on the box. The end is an
// index behind the start, beyond the contour's length when the stretch passes its first point.
struct ContourRun {
    int start, end;
    int Length() const { return end - start + 1; }
};

// The stretches in order. The picture's border isn't a contour: there it must run in its own sense, anticlockwise.
std::vector<ContourRun> FindBoundingBoxRuns(ContourPoints contour, const OVRect_<int>& box, int width, int height);

}  // namespace orvane::lvx
