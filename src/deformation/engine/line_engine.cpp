/*
 * Prepares a grey image for straightening a bent code and chooses how that is done. The
 * constructor binarises the image, turns its contours into sorted and indexed lines, and then
 * either fits a grid to these lines or looks for the bounds of the code. Image, lines and indices
 * are shared through the context, and each step needs the results of those before it. The
 * straightened image is later drawn from the grid if there is one, otherwise taken from the
 * bounds.
 */
#include "deformation/engine/line_engine.h"

#include <algorithm>
#include <climits>
#include <utility>

#include "deformation/engine/deskewed_image.h"
#include "localization/shapes/alignment_pattern_search.h"
#include "localization/shapes/contour_quads.h"
#include "pipeline/geometry_helpers.h"
#include "platform/base/mathutils.h"
#include "platform/imaging/image_line_set.h"
#include "platform/imaging/line_image_region.h"
#include "platform/imaging/ov_image_process.h"
#include "settings/mode_values.h"

namespace orvane::lvx {
namespace {

constexpr int kMostDeviationPixels = 3;

// Whether the line is a single piece of one contour, bent enough to be two.
bool IsBent(const OV_ContourLine& line) {
    // The index at which a line is split refers to one contour, so lines merged from several
    // contours, or without any, can't be cut.
    const int contour = line.GetStartContourId();
    const auto& parts = line.GetContainedLineInfos();
    return contour >= 0 && contour == line.GetEndContourId() &&
           std::max(line.deviation.maxPositive, line.deviation.maxNegative) > kMostDeviationPixels &&
           std::all_of(parts.begin(), parts.end(), [contour](auto& part) { return part.contourId == contour; });
}

// Contours cut the corners of modules, most of all of blurred ones and where two modules meet.
bool IsCutCorner(const OV_ContourLine& before, const OV_ContourLine& piece, const OV_ContourLine& behind) {
    constexpr int kLeastTurn = 20, kFlattestCorner = 45, kSharpestCorner = 135;
    // The turns keep their signs, so a step that turns 45 degrees one way and 45 back sums to 0
    // and is no corner, while two turns of 45 the same way make one of 90.
    const int first = AngleDifference(piece.CalcAngle(), before.CalcAngle()),
              second = AngleDifference(behind.CalcAngle(), piece.CalcAngle()), corner = std::abs(first + second);
    return std::min(std::abs(first), std::abs(second)) >= kLeastTurn && corner >= kFlattestCorner &&
           corner <= kSharpestCorner &&
           piece.GetRealLength() < std::min(before.GetRealLength(), behind.GetRealLength());
}

// Joins the edges on both sides of a cut: halfway to where they would meet, since short edges lean a little.
bool JoinAcrossCut(OV_ContourLine& before, const OV_ContourLine& piece, OV_ContourLine& behind) {
    const OVPoint_<int> cut = piece.GetMidPoint();
    OVPoint_<int> corner;
    // The meeting point must lie within one length of the cut from its middle; edges that are
    // almost parallel would otherwise meet far away.
    if (!IsCutCorner(before, piece, behind) || !CalcLinesIntersection(before, behind, corner) ||
        corner.DistanceTo(cut) > piece.GetRealLength()) {
        return false;
    }
    // For a cut from (6, 0) to (10, 4) between a level and an upright edge, the corner is (10, 0),
    // the middle (8, 2) and the joint (9, 1). Both edges then end there, so the contour stays
    // closed.
    const OVPoint_<int> joint((corner.x + cut.x) / 2, (corner.y + cut.y) / 2);
    before.SetVertices(before.GetStartPoint(), joint);
    behind.SetVertices(joint, behind.GetEndPoint());
    return true;
}

// The lines of one contour, in its order.
void SharpenCorners(std::vector<OV_ContourLine>& lines) {
    constexpr size_t kSidesOfModule = 4;
    std::vector<OV_ContourLine> kept;
    for (size_t next = 1; next <= lines.size(); ++next) {
        kept.push_back(std::move(lines[next - 1]));
        // Wide corners are cut several times: then the piece before is looked at again.
        while (!kept.empty() && kept.size() + lines.size() - next > kSidesOfModule) {
            // The contour is a ring: the first line follows the last, and the last is followed by
            // the first one kept. The loop's condition counts kept and waiting lines together, so
            // at least four remain and the three lines compared are different ones.
            OV_ContourLine& before = kept.size() > 1 ? kept[kept.size() - 2] : lines.back();
            OV_ContourLine& behind = next < lines.size() ? lines[next] : kept.front();
            if (!JoinAcrossCut(before, kept.back(), behind)) break;
            kept.pop_back();
        }
    }
    lines = std::move(kept);
}

// The lines come contour by contour.
std::vector<OV_ContourLine> WithSharpCorners(const std::vector<OV_ContourLine>& lines) {
    std::vector<OV_ContourLine> sharpened, ofContour;
    for (auto first = lines.begin(); first != lines.end();) {
        // Takes the run of lines with the same contour id, which is why lines of one contour must
        // stand together.
        const auto end = std::find_if(first, lines.end(), [&](const OV_ContourLine& line) {
            return line.GetStartContourId() != first->GetStartContourId();
        });
        ofContour.assign(first, end);
        SharpenCorners(ofContour);
        sharpened.insert(sharpened.end(), ofContour.begin(), ofContour.end());
        first = end;
    }
    return sharpened;
}

// The deviation is measured anew for the piece, so that IsBent can judge it like any other line.
OV_ContourLine PieceOf(ContourPoints contour, int contourId, int start, int end) {
    OV_ContourLine piece;
    piece.InitContourStrLine(contour[start], contour[end], start, end, int(contour.size()), 0);
    piece.SetStartEndContourIds(contourId, contourId);
    piece.MeasureDeviation(contour);
    return piece;
}

// Cuts bent lines where they leave their contour most. The pieces are looked at again.
void SplitBentLines(std::vector<OV_ContourLine>& lines, const std::vector<ContourPoints>& contours) {
    // The size is read again in each round because the second halves are appended and must be
    // examined as well.
    for (size_t i = 0; i < lines.size(); ++i) {
        while (IsBent(lines[i])) {
            const int contourId = lines[i].GetStartContourId();
            const ContourPoints contour = contours[contourId];
            const OV_ContourLine::Deviation& deviation = lines[i].deviation;
            const int split = deviation.maxPositive > deviation.maxNegative ? deviation.positiveSplitIndex
                                                                            : deviation.negativeSplitIndex;
            int start, end;
            lines[i].GetStartEndIndexsOfContour(start, end);
            // Splitting at an end would give back the same line, and the loop would not finish.
            if (split < 0 || split == start || split == end) break;
            // Overwriting the line also changes what `deviation` refers to, so the split and both
            // ends were copied before.
            lines[i] = PieceOf(contour, contourId, start, split);
            lines.push_back(PieceOf(contour, contourId, split, end));
        }
    }
}

}  // namespace

// Does all the preparation; with `runPipeline` false it stops before the grid or the bounds are
// computed, which leaves that to the caller.
ResistDeformationByLines::ResistDeformationByLines(const OVRef<OVMatrix>& greyImage, float moduleSize,
                                                   const LVX_CodeArea& codeArea, int scale,
                                                   const DeformationResistingModeSetting& modeSetting,
                                                   const OVContourImg* contourImage, bool runPipeline)
    : mMode(modeSetting.mode) {
    // The negated comparison also rejects a module size that is not a number.
    if (!(moduleSize > 0) || !greyImage || greyImage->empty()) return;
    mContext.sourceImage = greyImage;
    mContext.moduleSize = moduleSize;
    mContext.roundedModuleSize = MathUtils::round(moduleSize);
    mContext.contourImage = contourImage;
    for (size_t i = 0; i < 4; ++i) {
        const OVPoint_<int>& vertex = codeArea.GetVertices()[i];
        // The corners are given in a smaller scale than the image: at scale 2, (12, 30) becomes
        // (24, 60).
        mWorkingCorners[i] = {vertex.x * scale, vertex.y * scale};
    }
    Binarise(modeSetting);
    // Falling back is the default; only ChooseRoad, which needs the extracted lines, can lift it.
    mFallBack = true;
    if (mMode != DRM_BROAD_WARP && mContext.binaryImage) {
        ExtractLines();
        ChooseRoad();
    }
    if (!runPipeline) return;
    if (TakesLineRoad()) {
        FitPlainGrid();
    } else {
        DetectCodeBounds(codeArea, true);
    }
}

// False as well once an exit is asked for, so the answer can change between two calls.
bool ResistDeformationByLines::TakesLineRoad() const {
    return mContext.moduleSize > 0 && !mFallBack && mMode != DRM_BROAD_WARP && !mContext.IsNeedExiting();
}

// Works on a new object and takes it over only on success; after a failure the earlier bounds and
// output corners stay as they were.
void ResistDeformationByLines::DetectCodeBounds(const LVX_CodeArea& codeArea, bool isSquare,
                                                const std::vector<OVPoint_<int>>& furtherPoints) {
    if (!mContext.binaryImage) return;
    auto bounds = std::make_unique<CodeBounds>(mContext.sourceImage, mContext.binaryImage, mContext.moduleSize,
                                               mWorkingCorners, mContext.contourImage);
    // Edges 0 and 2 are the top and bottom, 1 and 3 the sides. One unverified edge is enough to
    // treat its pair as curved.
    bounds->isTopBottomCurved = !codeArea.edgeVerified[0] || !codeArea.edgeVerified[2];
    bounds->isLeftRightCurved = !codeArea.edgeVerified[1] || !codeArea.edgeVerified[3];
    bounds->squareOutput = isSquare;
    bounds->trackedPoints.insert(bounds->trackedPoints.end(), furtherPoints.begin(), furtherPoints.end());
    if (!bounds->DetectCodeBounds()) return;
    mOutputCorners = bounds->codeCorners;
    mBounds = std::move(bounds);
}

// False when there is neither a grid nor bounds; the code area and the image are then left
// untouched. `scale` and `largestModule` matter only for the grid.
bool ResistDeformationByLines::GenerateDeskewedImage(LVX_CodeArea& codeArea, OVRef<OVMatrix>& outImage, int scale,
                                                     int largestModule) const {
    if (mCrossingGrid) {
        return DrawGridUpright(*mContext.sourceImage, *mCrossingGrid, HasOutputCorners(), scale, largestModule,
                               codeArea, outImage);
    }
    if (!mBounds) return false;
    // The first four tracked points are the corners; any further ones were appended behind them.
    const std::vector<OVPoint_<int>>& corners = mBounds->trackedPoints;
    codeArea.imageWidth = mBounds->outputImage->GetCols();
    codeArea.imageHeight = mBounds->outputImage->GetRows();
    codeArea.SetVertices({corners[0], corners[1], corners[2], corners[3]});
    codeArea.moduleSize = mContext.moduleSize;
    outImage = mBounds->outputImage;
    return true;
}

// Leaves the binary image unset if the enhancement yields nothing, and the later steps test for
// that.
void ResistDeformationByLines::Binarise(const DeformationResistingModeSetting& modeSetting) {
    constexpr int64_t kMostPixelsToFill = 40'000'000;
    const OVRef<OVMatrix> enhanced =
        OV_ImageProcess::PreprocessGrayImgByMode(modeSetting.grayscaleEnhancement, mContext.sourceImage);
    if (!enhanced) return;
    OV_BinarizationModeSetting setting(modeSetting.binarization);
    // Five modules wide but at least 3 pixels: a module of 4.5 gives 22. It is used only where the
    // setting leaves the size at 0.
    const int block = std::max(3, MathUtils::truncate(5 * mContext.moduleSize));
    if (setting.GetBlockSizeX() == 0) setting.SetBlockSizeX(block);
    if (setting.GetBlockSizeY() == 0) setting.SetBlockSizeY(block);
    // The product is formed in 64 bits because rows times columns may exceed an int.
    if (int64_t{enhanced->GetRows()} * enhanced->GetCols() > kMostPixelsToFill) setting.SetEnableFillBinaryVacancy(0);
    mContext.binaryImage = OV_ImageProcess::BinarizeImgByMode(setting, *enhanced);
}

// The order matters: corners are sharpened while the lines still stand contour by contour, and
// sorting comes after splitting, which appends its pieces at the end.
void ResistDeformationByLines::ExtractLines() {
    constexpr int kLeastLineLength = 4, kWidestGap = 6;
    constexpr float kShortestModules = 0.3f;
    const float moduleSize = mContext.moduleSize;
    const auto contours = MakeOVRefOfObject<ContourptsAndHierarchySet>(mContext.binaryImage);
    const auto imageLines = MakeOVRefOfObject<OVImgLineSet>(contours);
    OVLineImgRegion region(contours, imageLines, kLeastLineLength, INT_MAX);
    region.SetLengthOfMinContourToExtract(MathUtils::truncate(2 * moduleSize));
    region.FindAllContourLines(true, nullptr, kWidestGap);
    region.MergeLines(WithSharpCorners(imageLines->GetLinesVec()), -1, kWidestGap, nullptr);

    std::vector<OV_ContourLine>& lines = mContext.lines;
    lines = region.GetLineSet();
    SplitBentLines(lines, contours->GetContourSet());
    // Longest first: the erase below needs this order, and so does any search that stops at the
    // first short line.
    std::stable_sort(lines.begin(), lines.end(),
                     [](auto& a, auto& b) { return a.GetRealLength() > b.GetRealLength(); });
    lines.erase(std::find_if(lines.begin(), lines.end(),
                             [&](auto& line) { return line.GetRealLength() < kShortestModules * moduleSize; }),
                lines.end());
    OrientAlongAxes(lines);
    // Lines are known by their position from here on, in the infos and in the index, so they must
    // not be reordered or removed later.
    mContext.lineInfos.resize(lines.size());

    PutLinesToSpatialIndex();
    // Takes its block side from the index of lines, which therefore has to be built first.
    mContext.pointIndex = PointSpatialIndex(mContext.spatialIndex->GetBlockSide(), mContext.Width(), mContext.Height());
    mOrientationField = OrientationVectorField(&mContext, mContext.Width(), mContext.Height());
}

void ResistDeformationByLines::PutLinesToSpatialIndex() {
    mContext.spatialIndex = MakeOVRefOfObject<OVSpatialIndexOfLines>(mContext.Height(), mContext.Width(),
                                                                     BlockExponentFor(mContext.moduleSize));
    // The qualified name is needed, since the member function of the same name hides the free one.
    orvane::PutLinesToSpatialIndex(*mContext.spatialIndex, mContext.lines, false);
}

// For modes other than these two, the fallback set by the constructor stays.
void ResistDeformationByLines::ChooseRoad() {
    if (mMode == DRM_DEWRINKLE) {
        mFallBack = false;
    } else if (mMode == DRM_AUTO) {
        mFallBack = AssessAutoMode();
        // The automatic mode is replaced by its outcome, so later checks see a definite choice.
        mMode = mFallBack ? DRM_BROAD_WARP : DRM_DEWRINKLE;
    }
}

}  // namespace orvane::lvx
