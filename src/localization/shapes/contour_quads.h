#pragma once

#include <vector>

#include "platform/base/ovpoint.h"
#include "platform/imaging/contour_line.h"

namespace orvane::lvx {

enum QuadSide : int { QS_TOP = 0, QS_BOTTOM = 1, QS_LEFT = 2, QS_RIGHT = 3, QS_CONTINUED = 4 };

// A closed loop of contour lines with four corners.
struct LineQuad {
    struct Line {
        int index;  // in the line set
        int side;   // QS_ value; QS_CONTINUED: the next line continues this one
    };
    int FindLine(int side) const;  // -1 none

    std::vector<Line> lines;  // as they were traced
    OVQuadPoints corners{};   // clockwise from the top left
};

// Lines point along their axis: to the right, or down.
void OrientAlongAxes(std::vector<OV_ContourLine>& lines);

// Follows oriented lines from end to end, over gaps of up to `mostGap` pixels, and keeps the loops that close after
// four corners. Each of the candidates belongs to one loop at most. `closesLastCorner`: the last side may end up to
// three gaps off the first one.
std::vector<LineQuad> TraceLineQuads(const std::vector<OV_ContourLine>& lines, const std::vector<int>& candidates,
                                     int mostGap, bool closesLastCorner = false);

}  // namespace orvane::lvx
