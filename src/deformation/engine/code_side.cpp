/*
 * Finds the outer edge of a code side by side and works out where two sides meet. All four sides
 * share one piece of code by turning points into a running coordinate along the side and a cross
 * coordinate through it. ComputeSideLines has to come first, because CollectOuterEdgePoints starts
 * its walks from the line it sets. CrossSides needs just the models, so it works with straight and
 * curved sides alike.
 */
#include "deformation/engine/code_side.h"

#include <algorithm>

#include "platform/base/mathutils.h"
#include "platform/imaging/ink.h"

namespace orvane::lvx {
namespace {

// At a step of 3 pixels a side must span at least 58 pixels to reach this number.
constexpr size_t kFewestEdgePoints = 20;

// The corners at the ends of each side, in order of its running coordinate.
constexpr int kSideEnds[4][2] = {{0, 1}, {3, 2}, {0, 3}, {1, 2}};

}  // namespace

void ComputeSideLines(const OVQuadPoints& corners, CodeSides& sides) {
    for (int side = 0; side < 4; ++side) {
        const OVPoint_<int> ends[2] = {TurnForSide(side, corners[kSideEnds[side][0]]),
                                       TurnForSide(side, corners[kSideEnds[side][1]])};
        SideModel& line = sides[side].model;
        // If no line can be fitted, a level one through the first corner stands in, so the side
        // still has a model to start from.
        if (!FitSideModel(ends, SideModel::kLine, line)) line = {SideModel::kLine, {double(ends[0].y), 0, 0, 0}};
        sides[side].extent = ends[1].x - ends[0].x + 1;
    }
}

bool CollectOuterEdgePoints(const OVMatrix& binary, const OVQuadPoints& corners, int side, int window, int step,
                            CodeSide& out) {
    const int last = (IsHorizontal(side) ? binary.GetRows() : binary.GetCols()) - 1, inward = InwardSign(side);
    const int border = inward > 0 ? 0 : last;
    const auto isInk = [&](int running, int cross) {
        const OVPoint_<int> p = TurnForSide(side, {running, cross});
        return binary.ptr(p.y)[p.x] == kInk;
    };
    const int first = TurnForSide(side, corners[kSideEnds[side][0]]).x;
    const int end = TurnForSide(side, corners[kSideEnds[side][1]]).x;
    if (first < 0 || end >= (IsHorizontal(side) ? binary.GetCols() : binary.GetRows())) return false;
    for (int running = first; running <= end; running += step) {
        int cross = std::clamp(MathUtils::round(SideModelAt(out.model, running)), 0, last);
        // The deepest pixel a walk can reach. Walking outwards first only moves the window away
        // from it, so this one check covers the whole walk inwards.
        const int innermost = cross + inward * window;
        if (innermost < 0 || innermost > last) return false;
        while (cross != border && isInk(running, cross)) cross -= inward;
        // Starting just outside the ink, the first hit is the outer end of the run. With ink from
        // 44 to 60 on a top side and the line at 50, the walk out stops at 43 and the point is 44.
        // A position without ink in the window adds no point.
        for (int i = 0; i < window; ++i, cross += inward) {
            if (!isInk(running, cross)) continue;
            out.outerEdgePoints.emplace_back(running, cross);
            break;
        }
    }
    return out.outerEdgePoints.size() >= kFewestEdgePoints;
}

bool CrossSides(const CodeSides& sides, int corner, int startX, const OVPoint_<int>& imageSize, OVPoint_<double>& out) {
    const SideModel& horizontal = sides[corner < 2 ? CSI_TOP : CSI_BOTTOM].model;
    const SideModel& vertical = sides[corner == 0 || corner == 3 ? CSI_LEFT : CSI_RIGHT].model;
    OVPoint_<double> place;
    // Signed distance from x to the vertical side at the height the horizontal side has there.
    // Half a pixel is added to get pixel centres, and `place` is updated along the way.
    const auto distanceToVertical = [&](int x) {
        const float y = SideModelAt(horizontal, x);
        const float across = SideModelAt(vertical, MathUtils::truncate(y + 0.5f)) + 0.5f;
        place = {across, y + 0.5};
        return across - float(x);
    };
    const int direction = distanceToVertical(startX) < 0 ? -1 : 1;
    for (int x = startX + direction; x >= 0 && x <= imageSize.x; x += direction) {
        // The crossing is where the distance changes sign. With an upright side at 30 and a start
        // at 27, the distance falls from 3.5 to -0.5 at x = 31, and the place found is 30.5
        // across.
        if (!(distanceToVertical(x) * float(direction) <= 0)) continue;
        if (!(place.x >= 0 && place.y >= 0 && place.x < imageSize.x && place.y < imageSize.y)) return false;
        // Written on success alone, so the caller's point survives a failed search.
        out = place;
        return true;
    }
    return false;
}

}  // namespace orvane::lvx
