/*
 * Builds lines that leave a code area through one edge, so that the image beyond that edge can be
 * scanned. Each line starts on the edge, follows the direction given by a point on the opposite
 * edge and runs to the image border. Lines are built when they are wanted and kept for later
 * calls. They are all held to about the length of the shortest one, so a later call may cut and
 * scan earlier lines again.
 */
#include "main/lvx_barcodezoneformatdetection/edges/extension_context.h"

#include <algorithm>
#include <cfloat>
#include <cstdlib>

#include "platform/base/mathutils.h"
#include "settings/mode_values.h"

namespace orvane::lvx {
namespace {

// Keeps the lines clear of what lies along the zone's neighbouring edge.
int GetMargin(int localizationMode) {
    if (localizationMode == LM_STATISTICS) return 2;
    return localizationMode == LM_LINES ? 4 : 0;
}

// Moves a point from beyond the image back along its line. On an image 100 wide, (110, 50) on a
// line through (90, 40) goes to x = 99, where y is 44.5 and is truncated to 44. If the line has no
// crossing there, the other coordinate stays.
void ClipEnd(const OV_LineSegmentEnhanced& line, OVPoint_<int>& point, int width, int height) {
    const auto clip = [&](int axis, int size) {
        const int border = std::clamp(point[axis], 0, size - 1);
        if (border == point[axis]) return;
        bool exists = false;
        const float other = axis == 0 ? line.CalcY(border, &exists) : line.CalcX(border, &exists);
        point[axis] = border;
        if (exists) point[1 - axis] = MathUtils::truncate(other);
    };
    clip(0, width);
    clip(1, height);
}

// Of the line and a parallel one: start and stop patterns of a PDF417 symbol may be damaged in places.
OV_BinaryImageProbeLine ScanWithMoreRuns(const OV_BinaryImageProbeLine& scan, int shift, const OVMatrix& image) {
    OV_LineSegmentEnhanced parallel = scan;
    parallel.TranslateBasedOnDirection(LSTD_LEFT, shift);
    // The ends are clipped as copies, so that both are calculated on the unclipped parallel, which
    // the shift may have pushed out of the image.
    OVPoint_<int> start = parallel.GetStartPoint(), end = parallel.GetEndPoint();
    ClipEnd(parallel, start, image.GetCols(), image.GetRows());
    ClipEnd(parallel, end, image.GetCols(), image.GetRows());
    OV_BinaryImageProbeLine other({&image, start, end}, 0);
    // One of the two scans is taken whole, and the original wins a tie.
    return other.GetSegmentInfoVector().size() > scan.GetSegmentInfoVector().size() ? other : scan;
}

}  // namespace

ExtensionContext::ExtensionContext(const LVX_CodeArea& area, int edgeIndex, const OVQuadEdges& referenceEdges,
                                   const OVMatrix& image, uint32_t sideCode, int maxBlackInterval, int unit)
    : area(area),
      image(image),
      sideCode(sideCode),
      maxBlackInterval(maxBlackInterval),
      unit(unit),
      mEdge(referenceEdges[edgeIndex]),
      mOpposite(referenceEdges[(edgeIndex + 2) % 4].GetEndPoint(),
                referenceEdges[(edgeIndex + 2) % 4].GetStartPoint()) {
    const int margin = GetMargin(area.localizationMode);
    const int axis = referenceEdges[edgeIndex].GetLineDirectionStatus();
    // A short edge gets no margin: with 4 pixels, an extent of 20 passes as 4 < 5, while 19 gives
    // 4 and doesn't.
    if (margin < std::abs(mEdge.GetEndPoint()[axis] - mEdge.GetStartPoint()[axis]) / 4) mMargin[axis] = margin;
}

OV_LineSegmentEnhanced ExtensionContext::LineAcross(float position) const {
    const auto pointOn = [&](const OV_LineSegment& edge) {
        OVPoint_<int> point;
        for (int axis = 0; axis < 2; ++axis) {
            const int start = edge.GetStartPoint()[axis], end = edge.GetEndPoint()[axis];
            const int size = axis == 0 ? image.GetCols() : image.GetRows();
            // The position is a fraction of the edge. From 100 to 200, position 0.5 with a margin
            // of 4 gives 154; both ends of the line get the same margin.
            const int place = MathUtils::truncate(start + position * (end - start) + mMargin[axis]);
            point[axis] = std::clamp(place, 0, size - 1);
        }
        return point;
    };
    return {pointOn(mEdge), pointOn(mOpposite)};
}

// Returns true only when a line was built that didn't exist before, so false means either nothing
// new or edges outside the image.
bool ExtensionContext::BuildExtensionLines(std::initializer_list<int> wanted) {
    constexpr int kTolerance = 8;
    constexpr float kFarthestFromEnd = 0.1f;
    const int width = image.GetCols(), height = image.GetRows();
    if (mEdge.IsOutOfBounds(width, height) || mOpposite.IsOutOfBounds(width, height)) return false;

    bool hasNewLine = false;
    float shortest = FLT_MAX;
    OV_LineSegmentEnhanced outward[kLineCount];
    const float edgeLength = static_cast<float>(mEdge.GetStartPoint().DistanceTo(mEdge.GetEndPoint()));
    const auto isWanted = [&](int k) { return std::find(wanted.begin(), wanted.end(), k) != wanted.end(); };
    for (int k = 0; k < kLineCount; ++k) {
        if (isBuilt[k]) {
            outward[k] = lines[k].outward;
        } else if (isWanted(k)) {
            isBuilt[k] = hasNewLine = true;
            const float fromEnd = area.moduleSize / edgeLength;
            if (k >= 3 && area.moduleSize > 0 && fromEnd < kFarthestFromEnd)
                positions[k] = k == 3 ? fromEnd : 1 - fromEnd;
            const OV_LineSegmentEnhanced across = LineAcross(positions[k]);
            const OVPoint_<int>&start = across.GetStartPoint(), &opposite = across.GetEndPoint();
            outward[k] = {start, ExtendToImageBorder(start, opposite, sideCode, width, height)};
            lines[k].across = OV_BinaryImageProbeLine({&image, across}, 0);
        } else {
            continue;
        }
        // Lines from earlier calls count too, so the second loop can start only when the shortest
        // of all is known.
        shortest = std::min(shortest, outward[k].GetRealLength());
    }

    for (int k = 0; k < kLineCount; ++k) {
        const float length = outward[k].GetRealLength();
        // Earlier lines that are at most 8 pixels too long aren't scanned again. With a shortest
        // of 100, one of 106 stays and one of 120 is cut. Wanted lines are scanned in either case.
        if (!isBuilt[k] || (length <= shortest + kTolerance && !isWanted(k))) continue;
        // The amount is zero or negative and applies to the far end, so the start stays on the
        // edge.
        outward[k].StretchLength(LSPA_SECOND, shortest - length, LSLTM_PIXELS);
        OV_BinaryImageProbeLine scan({&image, outward[k]}, 0);
        if (area.formats.IsFormat(BFG_PDF417) && k <= 2) {
            constexpr float kPartOfEdge = 23;
            // The parallel lies a 23rd of the edge away, but at least 2 pixels: 10 for an edge of
            // 230, 2 for one of 30.
            scan = ScanWithMoreRuns(scan, MathUtils::truncate(std::max(2.0f, edgeLength / kPartOfEdge)), image);
        }
        lines[k].outward = std::move(scan);
    }
    return hasNewLine;
}

OVPoint_<int> ExtendToImageBorder(const OVPoint_<int>& point, const OVPoint_<int>& opposite, uint32_t sideCode,
                                  int width, int height) {
    // Equal points give no direction, and (-1, -1) stands for no exit.
    if (point == opposite) return {-1, -1};
    const int size[2] = {width, height};
    // The other coordinate where the line crosses a border of the axis.
    const auto crossing = [&](int axis, int border) {
        // Worked out in 64 bits, as the product of two coordinate differences could overflow an
        // int.
        const int64_t along = int64_t{opposite[1 - axis]} - point[1 - axis],
                      across = int64_t{opposite[axis]} - point[axis];
        return static_cast<int64_t>(point[1 - axis]) - along * (point[axis] - border) / across;
    };
    int axis = sideCode < 2 ? 1 : 0;
    int border = sideCode & 1 ? size[axis] - 1 : 0;
    // The line runs parallel to the border of its side and never meets it. Changing the axis
    // avoids dividing by 0, since the points differ in the other coordinate.
    if (point[axis] == opposite[axis]) {
        axis = 1 - axis;
        border = sideCode & 1 ? size[axis] - 1 : 0;
    }
    int64_t other = crossing(axis, border);
    // The line passes a corner and leaves through the neighbouring border. On a 100 by 100 image,
    // going up from (90, 50) away from (70, 90) would reach y = 0 at x = 115, so it leaves at (99,
    // 32). With the point inside the image, such a line isn't parallel to the new border, and the
    // second division is not by 0.
    if (other < 0 || other >= size[1 - axis]) {
        axis = 1 - axis;
        border = other < 0 ? 0 : size[axis] - 1;
        other = crossing(axis, border);
    }
    OVPoint_<int> exit;
    exit[axis] = border;
    exit[1 - axis] = static_cast<int>(std::clamp<int64_t>(other, 0, size[1 - axis] - 1));
    return exit;
}

}  // namespace orvane::lvx
