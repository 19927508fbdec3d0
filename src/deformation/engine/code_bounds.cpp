/*
 * Turns a bent code into an upright image using its outline alone. The given corners are first
 * refined, then straight lines between them guide the search for outer edge points, to which the
 * side models are fitted. A grid built from the fitted sides finally drives the drawing of the
 * source image. Every step builds on what the one before left in the corners and sides, so the
 * order is fixed and the first failure ends the run.
 */
#include "deformation/engine/code_bounds.h"

#include <algorithm>

#include "deformation/engine/side_fitting.h"
#include "deformation/engine/unwrap_grid.h"
#include "deformation/engine/unwrap_image.h"
#include "main/lvx_barcodezoneformatdetection/edges/pixel_bound_detector.h"
#include "pipeline/geometry_helpers.h"
#include "platform/base/mathutils.h"

namespace orvane::lvx {
// The tracked points start with the four corners in their given order, so callers can append
// others and still find the corners first. The contour image is held as a plain pointer and isn't
// owned.
CodeBounds::CodeBounds(const OVRef<OVMatrix>& sourceImage, const OVRef<OVMatrix>& binaryImage, float moduleSize,
                       const OVQuadPoints& workingCorners, const OVContourImg* contourImage)
    : trackedPoints(workingCorners.begin(), workingCorners.end()),
      mSource(sourceImage),
      mBinary(binaryImage),
      mModuleSize(moduleSize),
      mCorners(workingCorners),
      mContourImage(contourImage) {}

bool CodeBounds::DetectCodeBounds() {
    // Written as a negation so that a module size that is not a number is refused too.
    if (!mSource || !mBinary || mBinary->empty() || !(mModuleSize > 0)) return false;
    constexpr float kWindowModules = 5;
    constexpr int kStepsAcross = 40;
    const int window = MathUtils::truncate(kWindowModules * mModuleSize);
    const float widest = float((mCorners[1].x - mCorners[0].x) / kStepsAcross);
    // A third of a module, or less on a narrow code, but at least one pixel. With a module size of
    // 10 and a width of 200, the smaller of 5 and 3.33 gives 3.
    const int step = MathUtils::truncate(std::max(1.0f, std::min(widest, mModuleSize / 3)));
    RefineCorners();
    // Refined corners are crossings of lines and may land outside the image.
    if (!std::ranges::all_of(mCorners, [&](const auto& corner) { return mBinary->isValidPoint(corner); })) return false;
    ComputeSideLines(mCorners, mSides);
    for (int side = 0; side < 4; ++side) {
        if (!CollectOuterEdgePoints(*mBinary, mCorners, side, window, step, mSides[side])) return false;
        const bool isCurved = IsHorizontal(side) ? isTopBottomCurved : isLeftRightCurved;
        // Set after the points are collected, because the walk evaluates the straight model that
        // ComputeSideLines left here.
        mSides[side].model.type = isCurved ? SideModel::kArc : SideModel::kLine;
    }

    if (!FitCodeSides(*mBinary, mModuleSize, mSides, mContourImage)) return false;
    UnwrapGrid grid(*mBinary, mModuleSize, mSides);
    if (!grid.ComputeCornersFromSides(mCorners) || !grid.BuildUnwrapGrid()) return false;
    std::ranges::transform(grid.corners, codeCorners.begin(), [](const OVPoint_<double>& corner) {
        return OVPoint_<int>(MathUtils::truncate(corner.x), MathUtils::truncate(corner.y));
    });
    outputImage = UnwrapCodeImage(*mSource, grid, mSides, squareOutput, trackedPoints);
    return bool(outputImage);
}

// Looks for each border from inside the code.
void CodeBounds::RefineCorners() {
    // Follows the corners round the code, as edge i runs from corner i to the next; the enum's own
    // order differs.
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
        // Without a find, the edge moved two modules inwards stays in use.
        if (found.GetRealLength() > 0) edges[i] = found;
    }
    // Corner i lies between edge i and the one before it, so corner 0 is where top and left cross.
    // This waits until all four edges are settled.
    for (int i = 0; i < 4; ++i) IntersectLineSegments(edges[i], edges[(i + 3) % 4], mCorners[i]);
}

}  // namespace orvane::lvx
