/*
 * Carries the steps that blurred QR and Micro QR codes have in common, from the located zone to
 * the sampled bit matrix. PrepareCodeRegion must come first, as it brings the image and the
 * rectangle to the working scale. RefineFinderPatternBox then measures finder patterns, from which
 * the derived class sets mFinderModuleSize, and LocateGridLines needs that size. ReadModuleInfo
 * expects a filled mModuleInfo and calls back into the derived class, first for the grey levels
 * and then for the decoding. Success of that decoding shows in mResult, not in the return value.
 */
#include "deblur/matrix/deblur_qr_base.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "deblur/grid/module_grid_lines.h"
#include "pipeline/format_groups.h"
#include "platform/base/mathutils.h"

namespace orvane::lvx {
namespace {

constexpr int kRectificationPasses = 2;
constexpr int kFinderModules = 7;

}  // namespace

DeblurQRBase::DeblurQRBase(const DeblurRequest& request, Sides sides)
    : Deblur2DBase(request, sides == Sides::kRefined ? kRectificationPasses : 0, Shape::kSquare),
      mGivenModuleSize(request.moduleSize) {}

bool DeblurQRBase::PrepareCodeRegion(int formatGroup, int mostModulesOfImage, int leastModulesOfCode) {
    const int rows = mSourceImage.GetRows(), columns = mSourceImage.GetCols();
    const int largestSide = std::max(mCodeRect.bottom - mCodeRect.top, mCodeRect.right - mCodeRect.left);
    // Written as a negation so that a module size that isn't a number fails too.
    if (!(mModuleSize >= 1) || mModuleSize > float(largestSide / 2)) return false;
    if (mCodeRect.top >= rows || mCodeRect.bottom < 0 || mCodeRect.left >= columns || mCodeRect.right < 0) return false;
    // The image has to be a close cut around the code: with a limit of 30 modules of 4 pixels, its
    // shorter side may have 120 pixels at most.
    if (mModuleSize * float(mostModulesOfImage) < float(std::min(rows, columns))) return false;

    UseSourceImage();
    // The rectangle may still stick out of the image here; the test above only ruled out one that
    // lies wholly outside.
    mCodeRect = ClampedToImage(mCodeRect);
    if (!ScaleToWorkingModuleSize() || IsTimeUp() || !RectifyCodeRegion(formatGroup)) return false;
    // Measured with the module size after scaling, so it has to follow ScaleToWorkingModuleSize.
    const float leastSide = float(leastModulesOfCode) * mModuleSize;
    return float(mCodeRect.bottom - mCodeRect.top) > leastSide && float(mCodeRect.right - mCodeRect.left) > leastSide;
}

int DeblurQRBase::GetFinderSide() const { return MathUtils::round(kFinderModules * mModuleSize); }

DeblurQRBase::OuterLines DeblurQRBase::FindOuterLines(const RegionOfInterest1D& region, LineDirection direction,
                                                      const PixelRect& box) const {
    const bool isRow = direction == LineDirection::kRow;
    const int low = isRow ? box.top : box.left, high = isRow ? box.bottom : box.right;
    const int from = isRow ? box.left : box.top, to = isRow ? box.right : box.bottom;
    OuterLines lines;
    for (const ProfilePosition& valley : region.GetValleys()) {
        const int line = valley.position + region.GetFirstCoordinate();
        if (!IsDarkLineAt(*mWorkImage, line, direction, from, to)) continue;
        // A negative value means that no line was taken yet. One valley may become both lines; the
        // distance is then 0, as it is when none is found, and gives a module size of 0.
        if (lines.low < 0 || std::abs(line - low) < std::abs(lines.low - low)) lines.low = line;
        if (lines.high < 0 || std::abs(line - high) < std::abs(lines.high - high)) lines.high = line;
    }
    return lines;
}

bool DeblurQRBase::RefineFinderPatternBox(FinderPattern& finder, int bandModules, bool thresholded) {
    BoundaryRefineContext context(mWorkImage.get(), mContourImage);
    const BoundaryRefinement refinement{
        .band = bandModules * MathUtils::round(mModuleSize), .thresholded = thresholded, .formatGroup = BFG_AZTEC};
    float refined[4][2];
    if (!RefineCodeRegionBoundary(context, finder.box, refinement, refined)) return false;
    for (size_t i = 0; i < 4; ++i)
        finder.corners[i] = {MathUtils::round(refined[i][0]), MathUtils::round(refined[i][1])};
    const auto& [topRight, topLeft, bottomLeft, bottomRight] = finder.corners;
    PixelRect& box = finder.box;
    box = {(topRight.y + topLeft.y) / 2, (bottomLeft.y + bottomRight.y) / 2, (topLeft.x + bottomLeft.x) / 2,
           (topRight.x + bottomRight.x) / 2};
    // Width and height together span 14 modules, so 70 + 72 pixels give about 10.1. The shared
    // mModuleSize changes here, and the search band of the next finder pattern depends on it.
    mModuleSize = float(box.right - box.left + box.bottom - box.top) / (2 * kFinderModules);
    if (!(mModuleSize > 0)) return false;

    const int margin = int(mModuleSize);
    const PixelRect strip = {box.top - margin, box.bottom + margin, box.left - margin, box.right + margin};
    const RegionOfInterest1D rows(*mWorkImage, strip, ProfileAxis::kDownRows, ProfileKind::kGrey, mModuleSize);
    const RegionOfInterest1D columns(*mWorkImage, strip, ProfileAxis::kAcrossColumns, ProfileKind::kGrey, mModuleSize);
    const OuterLines y = FindOuterLines(rows, LineDirection::kRow, box);
    const OuterLines x = FindOuterLines(columns, LineDirection::kColumn, box);
    // The lines run through the middles of the first and the seventh module, which are six modules
    // apart.
    constexpr float kModulesBetweenOuterLines = 6;
    finder.moduleSizes = {float(y.high - y.low) / kModulesBetweenOuterLines,
                          float(x.high - x.low) / kModulesBetweenOuterLines};

    // Blur shifts the border that the grey step shows; the dark lines half a module inside stay where they are.
    const int halfModule = MathUtils::round((finder.moduleSizes[0] + finder.moduleSizes[1]) * 0.25f);
    // An edge moves only if a line was found, the transitions are wide and the move is shorter
    // than a module. With modules of 10 pixels and a dark line at 105, a top edge at 97 goes to
    // 100. The corners of the finder pattern keep their values from before this step.
    const auto snap = [&](int& edge, int line, int shift, bool isBlurred) {
        const int proposed = line + shift;
        if (line >= 0 && proposed > 0 && isBlurred && float(std::abs(edge - proposed)) < mModuleSize) edge = proposed;
    };
    const bool isBlurredTopLeft = rows.HasWideTransitions(mModuleSize);
    const bool isBlurredBottomRight = columns.HasWideTransitions(mModuleSize);
    snap(box.top, y.low, -halfModule, isBlurredTopLeft);
    snap(box.left, x.low, -halfModule, isBlurredTopLeft);
    snap(box.bottom, y.high, halfModule, isBlurredBottomRight);
    snap(box.right, x.high, halfModule, isBlurredBottomRight);
    box = ClampedToImage(box);
    return true;
}

bool DeblurQRBase::LocateGridLines() {
    constexpr float kWideTransition = 0.6f;  // modules
    const ModuleSizes sizes = {mFinderModuleSize, mFinderModuleSize};
    EdgeRegions regions;
    CreateEdgeRegionsOfInterest1D(*mWorkImage, mCodeRect, sizes, regions);
    if (IsTimeUp()) return false;
    const float transition = (regions[0].GetTransitionWidth() + regions[1].GetTransitionWidth()) * 0.5f;
    // The mean of both axes counts: transitions of 2.5 and 4 pixels at a module size of 5 give
    // 0.65, which is blurred.
    mIsBlurred = transition / mFinderModuleSize > kWideTransition;
    return LocateModuleGridLines(mCodeRect, sizes, regions, mLines, mIsBlurred, false);
}

bool DeblurQRBase::HasTwoPixelsAModule() const {
    return std::all_of(mLines.begin(), mLines.end(), [](const std::vector<int>& lines) {
        // This is an average over the axis, not a test of each gap: 22 lines bound 21 modules and
        // must span at least 42 pixels. The first condition also turns away an axis without a
        // single module.
        return lines.size() > 1 && lines.back() - lines.front() >= 2 * int(lines.size() - 1);
    });
}

bool DeblurQRBase::ReadModuleInfo() {
    if (!SampleModulesToBitMatrix()) return false;
    DecodeSampledMatrix();
    // Small modules get no second attempt, and the answer is true although nothing was decoded.
    if (mResult || !mModuleInfo->HasLargeModules()) return true;
    mModuleInfo->SharpenModuleValues();
    if (!SampleModulesToBitMatrix()) return false;
    DecodeSampledMatrix();
    return true;
}

bool DeblurQRBase::SampleModulesToBitMatrix() {
    // Votes come first, since they leave the uncertain modules that the next step settles. In the
    // second round MarkAndMeasure sees the sharpened values.
    mModuleInfo->AssignModuleVotes(MarkAndMeasure(*mModuleInfo));
    mModuleInfo->ResolveUncertainModules();
    if (IsTimeUp()) return false;
    mBitMatrix = mModuleInfo->MakeBitMatrix();
    return mBitMatrix.get() != nullptr;
}

OVRef<matrixcore::ResultPoint> DeblurQRBase::GetModuleCentre(int row, int column) const {
    const auto middle = [](const std::vector<int>& lines, int module) {
        // Module k lies between lines k and k + 1, so lines at 40 and 50 put its centre at 45. The
        // index must be at least 0 and below the number of lines less one.
        return MathUtils::round(float(lines[size_t(module)] + lines[size_t(module) + 1]) / 2);
    };
    return MakeOVRefOfObject<matrixcore::ResultPoint>(middle(mLines[1], column), middle(mLines[0], row));
}

}  // namespace orvane::lvx
