#include "deformation/engine/code_bounds.h"

#include <algorithm>

#include "deformation/engine/side_fitting.h"
#include "deformation/engine/unwrap_grid.h"
#include "deformation/engine/unwrap_image.h"
#include "main/lvx_barcodezoneformatdetection/pixel_bound_detector.h"
#include "pipeline/geometry_helpers.h"
#include "platform/base/mathutils.h"

namespace orvane::lvx {
namespace {

constexpr uint8_t kInk = 255;
constexpr size_t kFewestEdgePoints = 20;

// The corners at the ends of each side, in order of its running coordinate.
constexpr int kSideEnds[4][2] = {{0, 1}, {3, 2}, {0, 3}, {1, 2}};

}  // namespace

CodeBounds::CodeBounds(const OVRef<OVMatrix>& sourceImage, const OVRef<OVMatrix>& binaryImage, float moduleSize,
                       const OVQuadPoints& workingCorners, const OVContourImg* contourImage)
    : trackedPoints(workingCorners.begin(), workingCorners.end()),
      mSource(sourceImage),
      mBinary(binaryImage),
      mModuleSize(moduleSize),
      mCorners(workingCorners),
      mContourImage(contourImage) {}

bool CodeBounds::DetectCodeBounds() {
    if (!mSource || !mBinary || mBinary->empty() || !(mModuleSize > 0)) return false;
    constexpr float kWindowModules = 5;
    constexpr int kStepsAcross = 40;
    const int window = MathUtils::truncate(kWindowModules * mModuleSize);
    const float widest = float((mCorners[1].x - mCorners[0].x) / kStepsAcross);
    const int step = MathUtils::truncate(std::max(1.0f, std::min(widest, mModuleSize / 3)));
    RefineCorners();
    if (!std::ranges::all_of(mCorners, [&](const auto& corner) { return mBinary->isValidPoint(corner); })) return false;
    ComputeSideLines();
    for (int side = 0; side < 4; ++side) {
        if (!CollectOuterEdgePoints(side, window, step)) return false;
        const bool isCurved = IsHorizontal(side) ? isTopBottomCurved : isLeftRightCurved;
        mSides[side].model.type = isCurved ? SideModel::kArc : SideModel::kLine;
    }

    if (!FitCodeSides(*mBinary, mModuleSize, mSides, mContourImage)) return false;
    UnwrapGrid grid(*mBinary, mModuleSize, mSides);
    if (!grid.ComputeCornersFromSides(mCorners) || !grid.BuildUnwrapGrid()) return false;
    outputImage = UnwrapCodeImage(*mSource, grid, mSides, squareOutput, trackedPoints);
    return bool(outputImage);
}

// Looks for each border from inside the code.
void CodeBounds::RefineCorners() {
    constexpr int kDetectorSides[4] = {CSI_TOP, CSI_RIGHT, CSI_BOTTOM, CSI_LEFT};
    PixBoundDetectorSet detector(mBinary.get());
    OVQuadEdges edges;
    for (int i = 0; i < 4; ++i) {
        edges[i].SetVertices(mCorners[i], mCorners[(i + 1) % 4]);
        edges[i].TranslateBasedOnDirection(LSTD_RIGHT, MathUtils::truncate(2 * mModuleSize));
        OV_LineSegmentEnhanced found;
        float innerRatio = 0;
        uint8_t isConfirmed = 0;
        detector.DetectEdge(edges[i], kDetectorSides[i], MathUtils::truncate(mModuleSize), found, innerRatio,
                            isConfirmed);
        if (found.GetRealLength() > 0) edges[i] = found;
    }
    for (int i = 0; i < 4; ++i) IntersectLineSegments(edges[i], edges[(i + 3) % 4], mCorners[i]);
}

void CodeBounds::ComputeSideLines() {
    for (int side = 0; side < 4; ++side) {
        const OVPoint_<int> ends[2] = {TurnForSide(side, mCorners[kSideEnds[side][0]]),
                                       TurnForSide(side, mCorners[kSideEnds[side][1]])};
        SideModel& line = mSides[side].model;
        if (!FitSideModel(ends, SideModel::kLine, line)) line = {SideModel::kLine, {double(ends[0].y), 0, 0, 0}};
        mSides[side].extent = ends[1].x - ends[0].x + 1;
    }
}

// Walks from the side's line out of the code and then back in to the first ink.
bool CodeBounds::CollectOuterEdgePoints(int side, int window, int step) {
    const OVMatrix& image = *mBinary;
    const int last = (IsHorizontal(side) ? image.GetRows() : image.GetCols()) - 1, inward = InwardSign(side);
    const int border = inward > 0 ? 0 : last;
    const auto isInk = [&](int running, int cross) {
        const OVPoint_<int> p = TurnForSide(side, {running, cross});
        return image.ptr(p.y)[p.x] == kInk;
    };
    const int first = TurnForSide(side, mCorners[kSideEnds[side][0]]).x;
    const int end = TurnForSide(side, mCorners[kSideEnds[side][1]]).x;
    std::vector<OVPoint_<int>>& points = mSides[side].outerEdgePoints;
    for (int running = first; running <= end; running += step) {
        int cross = std::clamp(MathUtils::round(SideModelAt(mSides[side].model, running)), 0, last);
        const int innermost = cross + inward * window;
        if (innermost < 0 || innermost > last) return false;
        while (cross != border && isInk(running, cross)) cross -= inward;
        for (int i = 0; i < window; ++i, cross += inward) {
            if (!isInk(running, cross)) continue;
            points.emplace_back(running, cross);
            break;
        }
    }
    return points.size() >= kFewestEdgePoints;
}

}  // namespace orvane::lvx
