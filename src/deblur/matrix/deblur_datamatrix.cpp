/*
 * Reads Data Matrix codes in stages, from cheap to costly. The ordinary sampler gets the first
 * chance on a binarized image; after that module sizes are measured, the region is rectified, and
 * attempts follow with the given size, without it and with every size. All stages share the
 * working image, the code's rectangle, its corners and the module sizes, which must change
 * together, and an attempt may leave them altered, so Run() restores them in between. Sampled
 * modules become a bit matrix, sometimes with an alternative, and decoding it sets the result.
 */
#include "deblur/matrix/deblur_datamatrix.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "deblur/grid/region_of_interest_2d.h"
#include "matrix/datamatrix/dm_decoder.h"
#include "matrix/datamatrix/dm_ortho_sampler.h"
#include "matrix/datamatrix/dm_result.h"
#include "matrix/datamatrix/dm_sizes.h"
#include "matrix/datamatrix/ecc000_140.h"
#include "oned/rows/run_profile_helpers.h"
#include "pipeline/format_groups.h"
#include "platform/base/mathutils.h"
#include "platform/imaging/image_limits.h"
#include "platform/imaging/ov_threshold.h"
#include "platform/imaging/ov_transform.h"
#include "platform/imaging/probe_line.h"
#include "settings/barcode_format.h"

namespace orvane::lvx {
namespace {

constexpr int kRectificationPasses = 2;

OVRef<OVMatrix> Binarized(const OVMatrix& grey) {
    constexpr int kBlock = 21, kCompensation = 10;
    auto binary = MakeOVRefOfObject<OVMatrix>();
    return OVThreshold::AdaptiveThshold(grey, *binary, kBlock, kBlock, kCompensation) ? binary : nullptr;
}

// Has to be asked before the rectangle is clamped, since a clamped one no longer shows that it lay
// wholly outside.
bool OverlapsImage(const PixelRect& rect, const OVMatrix& image) {
    return rect.top < image.GetRows() && rect.bottom >= 0 && rect.left < image.GetCols() && rect.right >= 0;
}

// Gives the first undecided edge, 0 to 3, or -1 if there are no usable hints or no edge is
// undecided.
int FindHintedEdge(const DecodeHints* hints) {
    if (!hints || !hints->generalComplement || !hints->unitCodeArea) return -1;
    for (int edge = 0; edge < 4; ++edge) {
        if (hints->unitCodeArea->edgeStates[edge].status == DMES_UNDECIDED) return edge;
    }
    return -1;
}

}  // namespace

// The zone's height and width together, in modules: 100 by 200 pixels with modules of 5 give 60. A
// module size below 1 counts as 1, which also avoids dividing by zero.
DeblurDataMatrix::DeblurDataMatrix(const DeblurRequest& request, bool ecc000, const ModuleCounts& sizeHint)
    : Deblur2DBase(request, kRectificationPasses, Shape::kAny),
      mIsEcc000(ecc000),
      mGivenHint(sizeHint),
      mZoneModules(float(mInitialHeight + mInitialWidth) / std::max(request.moduleSize, 1.0f)),
      mHintedEdge(FindHintedEdge(request.hints)) {}

int DeblurDataMatrix::GetExtent(size_t axis) const {
    return axis == 0 ? mCodeRect.bottom - mCodeRect.top : mCodeRect.right - mCodeRect.left;
}

ModuleSizes DeblurDataMatrix::SizesFor(const ModuleCounts& modules) const {
    return {float(GetExtent(0)) / float(modules[0]), float(GetExtent(1)) / float(modules[1])};
}

DataMatrixSizeQuery DeblurDataMatrix::QueryFor(const std::array<float, 2>& estimate) const {
    constexpr float kLessSure = 0.8f;
    DataMatrixSizeQuery query{.estimate = estimate, .hint = mHint, .isEcc000To140 = mIsEcc000};
    // Edges 0 and 2 lower the weight of axis 0, edges 1 and 3 that of axis 1, so the estimate
    // counts for less where the edge is undecided.
    if (mHintedEdge >= 0) query.weights[size_t(mHintedEdge % 2)] = kLessSure;
    return query;
}

bool DeblurDataMatrix::Run() {
    constexpr int kLeastSide = 10;
    if (!OverlapsImage(mCodeRect, mSourceImage) || !PrepareWorkImage() || IsTimeUp()) return false;
    const OVRef<OVMatrix> binary = Binarized(*mWorkImage);
    if (!binary) return false;
    ReadByOrdinarySampler(binary);
    if (mResult) return true;
    if (IsTimeUp() || !MeasureModuleSizes(*binary)) return false;
    // The timing patterns are measured before rectification because the binary image matches the
    // working image only until then.
    const bool areMeasured = NodesAreBorders() && MeasureTimingPatterns(*binary, mModuleSizes);
    if (!RectifyCodeRegion(BFG_DATAMATRIX, &mModuleSizes)) return false;
    mCodeRect = ClampedToImage(mCodeRect);
    if (GetExtent(0) < kLeastSide || GetExtent(1) < kLeastSide || !EstimateModuleSizes(areMeasured)) return false;

    // Failed attempts nearly always name some size, also of a code that has another one.
    const OVRef<OVMatrix> image = mWorkImage;
    const PixelRect rect = mCodeRect;
    const OVQuadPoints corners = mImageCorners;
    const ModuleSizes sizes = mModuleSizes;
    const bool isEcc000 = mIsEcc000;
    // Attempts stretch the image, move the rectangle and may switch the ECC family. Without all
    // five values put back, the next attempt would start from a mixture of old and new geometry.
    const auto startAgain = [&] {
        mWorkImage = image;
        mCodeRect = rect;
        mImageCorners = corners;
        mModuleSizes = sizes;
        mIsEcc000 = isEcc000;
    };
    if (mGivenHint[0] > 0 && ReadWithHint(mGivenHint)) return true;
    startAgain();
    if (IsTimeUp()) return false;
    // When the hint left the estimate as measured, the attempt without a hint is skipped and the
    // search through all sizes comes next.
    if (mGivenHint[0] < 1 || mHintMattered) {
        if (ReadWithHint({-1, -1})) return true;
        startAgain();
    }
    return ReadWithEverySize();
}

bool DeblurDataMatrix::PrepareWorkImage() {
    UseSourceImage();
    mCodeRect = ClampedToImage(mCodeRect);
    const int longestSide = std::max(GetExtent(0), GetExtent(1));
    // The module size is believed only if it is at least 1 and the longer side holds five modules
    // or more: for 103 pixels the limit is 20, as the division is in integers. Otherwise the image
    // keeps its scale and the size falls back to 1.
    if (mModuleSize >= 1 && mModuleSize <= float(longestSide / 5)) return ScaleToWorkingModuleSize();
    mModuleSize = 1;
    return true;
}

void DeblurDataMatrix::ReadByOrdinarySampler(const OVRef<OVMatrix>& binary) {
    LVX_CodeArea area(binary->GetCols(), binary->GetRows());
    const auto [top, bottom, left, right] = mCodeRect;
    // Corners go clockwise from the top left.
    area.SetVertices({{{left, top}, {right, top}, {right, bottom}, {left, bottom}}});
    area.moduleSize = mModuleSize;
    if (mHints && mHints->unitCodeArea) area.sizeSettings = mHints->unitCodeArea->sizeSettings;

    DMOrthoSampler sampler(binary, mWorkImage, mHints, mContourImage, mIsEcc000);
    const OVRef<LVXSamplerResult> sampled = sampler.SupplementLocationInfo(area);
    OVRef<OVMatrix> greyValues;
    if (!sampled || !SampleSamplerResultGrid(sampler, sampled, greyValues) || !sampled->GetBitMatrix()) return;
    mBitMatrix = sampled->GetBitMatrix();
    // Set only while decoding, so that the result takes the sampler's own confidence. The reset to
    // -1 makes later attempts measure theirs from the grid lines.
    mOrdinaryConfidence = sampled->GetConfidence();
    DecodeModuleMatrix();
    mOrdinaryConfidence = -1;
}

bool DeblurDataMatrix::MeasureModuleSizes(const OVMatrix& binary) {
    mModuleSizes = EstimateModulePitchFromRunLengths(binary);
    if (!(mModuleSizes[0] > 0) || !(mModuleSizes[1] > 0)) return false;
    // Fewer than four modules along a side isn't plausible: a pitch of 16 on 60 pixels makes both
    // axes fall back to the previous size.
    if (4 * mModuleSizes[0] > float(GetExtent(0)) || 4 * mModuleSizes[1] > float(GetExtent(1))) {
        mModuleSizes = {mModuleSize, mModuleSize};
    }
    // The common module size can only grow here, never shrink.
    mModuleSize = std::max((mModuleSizes[0] + mModuleSizes[1]) / 2, mModuleSize);
    return true;
}

// Along the top and the right side, half a module inside.
bool DeblurDataMatrix::MeasureTimingPatterns(const OVMatrix& binary, ModuleSizes& sizes) const {
    constexpr int kLeastScore = 80, kNearHint = 4;
    const auto [top, bottom, left, right] = mCodeRect;
    // By axis: the right side counts rows, the top columns.
    OV_LineSegmentEnhanced sides[2] = {{{right, top}, {right, bottom}}, {{left, top}, {right, top}}};
    ModuleCounts runCounts;
    ModuleSizes widths;
    for (size_t axis = 0; axis < 2; ++axis) {
        sides[axis].TranslateBasedOnDirection(LSTD_RIGHT, MathUtils::round(sizes[1 - axis] / 2));
        const OV_BinaryImageProbeLine probe({&binary, sides[axis]}, 0);
        // Runs of a quarter module or less are dropped as noise. For modules of 8 pixels a run
        // must be longer than 2.
        const int leastWidth = std::max(int(sizes[axis] / 4), 1);
        std::vector<int> runs;
        for (const SegmentInfo& run : probe.GetSegmentInfoVector()) {
            if (run.length > leastWidth) runs.push_back(run.length);
        }
        if (ProbeEdgeProfile(runs, -1, -1, -1.0f, 0, &widths[axis], false) <= kLeastScore) return false;
        // Modules alternate along a timing pattern, so each run that is left stands for one
        // module.
        runCounts[axis] = int(runs.size());
    }
    const bool hasHint = mGivenHint[0] > 0;
    const bool agreesWithHint = hasHint && std::abs(runCounts[0] - mGivenHint[0]) < kNearHint &&
                                std::abs(runCounts[1] - mGivenHint[1]) < kNearHint;
    // A hint within three modules of the count on both axes wins: 18 and 22 runs still agree with
    // 20 by 20. If they disagree, neither count is used but the width from the profile; without a
    // hint the runs themselves are the count. The caller's sizes stay untouched on failure.
    const ModuleSizes measured = agreesWithHint ? SizesFor(mGivenHint) : hasHint ? widths : SizesFor(runCounts);
    if (!(measured[0] > 0) || !(measured[1] > 0)) return false;
    sizes = measured;
    return true;
}

bool DeblurDataMatrix::EstimateModuleSizes(bool areMeasured) {
    constexpr float kBlurredRatios = 1;
    constexpr float kFewModules = 8;
    if (!areMeasured) {
        // Kept because the rectangle is handed to the estimate, and one that found nothing mustn't
        // leave its mark on it.
        const PixelRect rect = mCodeRect;
        const ModuleGridEstimate estimate =
            EstimateModuleGrid2D(*mWorkImage, mCodeRect, mModuleSizes, mContourImage, &mImageCorners, BFG_DATAMATRIX);
        if (IsTimeUp()) return false;
        mIsBlurred = estimate.transitionRatios[0] + estimate.transitionRatios[1] > kBlurredRatios;
        mModuleSizes = estimate.IsFound() ? estimate.moduleSizes : ModuleSizes{mModuleSize, mModuleSize};
        if (!estimate.IsFound()) mCodeRect = rect;
    }
    // Where only pairs of modules were seen.
    for (size_t axis = 0; axis < 2; ++axis) {
        float& size = mModuleSizes[axis];
        // Modules of 14 by 6 pixels on a side of 84 would make only 6 modules, so 14 becomes 7.
        if (size > 2 * mModuleSizes[1 - axis] && float(GetExtent(axis)) / size < kFewModules) size /= 2;
    }
    mCodeRect = ClampedToImage(mCodeRect);
    if (!(mModuleSizes[0] > 0) || !(mModuleSizes[1] > 0)) mModuleSizes = {mModuleSize, mModuleSize};
    return mModuleSize > 0;
}

// A hint of -1 means none. The estimate is in modules, the extent divided by the module size.
bool DeblurDataMatrix::ReadWithHint(const ModuleCounts& hint) {
    constexpr float kMostModules = 161;
    constexpr int kLeastSide = 10;
    mHint = hint;
    std::array<float, 2> estimate = {float(GetExtent(0)) / mModuleSizes[0], float(GetExtent(1)) / mModuleSizes[1]};
    const std::array<float, 2> measured = estimate;
    if (hint[0] > 0) FitEstimateToHint(estimate);
    mHintMattered = estimate != measured;
    if (!MakeModulesSquare(estimate)) return false;
    // The comparisons are negated so that sizes that aren't numbers are turned down too.
    if (!(mModuleSizes[0] > 0) || !(mModuleSizes[1] > 0) || std::min(GetExtent(0), GetExtent(1)) < kLeastSide ||
        !(std::max(estimate[0], estimate[1]) < kMostModules)) {
        return false;
    }
    // Needs the stretched image and the final module sizes. Both families then share these
    // regions.
    CreateEdgeRegionsOfInterest1D(*mWorkImage, mCodeRect, mModuleSizes, mRegions);
    mDoubtfulSide = FindDoubtfulSide();
    const ModuleSizes sizes = mModuleSizes;
    const PixelRect rect = mCodeRect;
    // Only the older family, ECC 000 to 140, gets a second try, as ECC 200. Sizes and rectangle
    // are put back before each, while the flag stays switched until Run() restores it.
    const int tries = mIsEcc000 ? 2 : 1;
    for (int i = 0; i < tries; ++i) {
        if (i > 0) mIsEcc000 = !mIsEcc000;
        mModuleSizes = sizes;
        mCodeRect = rect;
        if (IsTimeUp()) return false;
        if (ReadOneFamily()) return true;
    }
    return false;
}

void DeblurDataMatrix::FitEstimateToHint(std::array<float, 2>& estimate) {
    const DataMatrixSizeChoice choice = ChooseSymbolSize(QueryFor(estimate));
    if (!choice.isFound) return;
    // Estimate and module sizes are set together so that their product stays the extent of the
    // code.
    const auto adopt = [&](float rows, float columns) {
        estimate = {rows, columns};
        mModuleSizes = {float(GetExtent(0)) / rows, float(GetExtent(1)) / columns};
    };
    auto& [rows, columns] = estimate;
    if (NodesAreBorders() && choice.size.modules == mHint) {
        adopt(float(mHint[0]), float(mHint[1]));
        return;
    }
    const float chosenRatio = float(choice.size.modules[0]) / float(choice.size.modules[1]);
    const float hintedRatio = float(mHint[0]) / float(mHint[1]);
    const float ratio = float(GetExtent(0)) / float(GetExtent(1));
    // The chosen size fits the shape of the rectangle at least as well as the hint, so the hint is
    // dropped. Only an uneven estimate for a square size is evened out: 16 by 24 becomes 24 by 24.
    if (std::abs(chosenRatio - ratio) <= std::abs(hintedRatio - ratio)) {
        const bool isSquare = chosenRatio > 0.8f && chosenRatio < 1.2f;
        const bool isUneven = std::abs(rows - columns) > 0.25f * std::min(rows, columns);
        if (isSquare && isUneven) adopt(std::max(rows, columns) * chosenRatio, std::max(rows, columns));
        return;
    }
    // Here only the hint's proportions are used, on the larger side: a hint of 8 by 32 turns 20 by
    // 30 into 7.5 by 30. If the larger side is more than twice the hint's, the smaller one is
    // taken instead.
    const bool isFarAboveHint = 2 * float(std::max(mHint[0], mHint[1])) < std::max(rows, columns);
    const float side = isFarAboveHint ? std::min(rows, columns) : std::max(rows, columns);
    adopt(side * hintedRatio, side);
}

// Stretches the image along the axis with the smaller modules.
bool DeblurDataMatrix::MakeModulesSquare(const std::array<float, 2>& estimate) {
    constexpr float kSameSize = 0.91f;
    const auto [least, most] = std::minmax(mModuleSizes[0], mModuleSizes[1]);
    if (!(least < kSameSize * most)) return true;
    // This equals module height over module width. A code 200 high and 100 wide with 20 by 20
    // modules gives 2, so the width is doubled; below 1 the height grows by the inverse.
    const double factor = double(estimate[1]) / estimate[0] * GetExtent(0) / GetExtent(1);
    if (!(factor > 0) || !std::isfinite(factor)) return false;
    const double scaleX = factor > 1 ? factor : 1, scaleY = factor > 1 ? 1 : 1 / factor;
    // Computed in double, so the product can't overflow an integer before it meets the limit.
    if (mWorkImage->GetRows() * scaleY * mWorkImage->GetCols() * scaleX > double(kMaxEnlargedPixels)) return false;

    auto stretched = MakeOVRefOfObject<OVMatrix>();
    if (!OVTransform::Scale(*mWorkImage, *stretched, scaleX, scaleY, OVTransform::kLinear)) return false;
    mWorkImage = stretched;
    for (OVPoint_<int>& corner : mImageCorners) corner = {int(corner.x * scaleX), int(corner.y * scaleY)};
    mCodeRect = ClampedToImage({int(mCodeRect.top * scaleY), int(mCodeRect.bottom * scaleY),
                                int(mCodeRect.left * scaleX), int(mCodeRect.right * scaleX)});
    // After stretching, the axis with smaller modules has the size of the other one.
    mModuleSizes[factor > 1 ? 1 : 0] = mModuleSizes[factor > 1 ? 0 : 1];
    return true;
}

// The side of the code's rectangle that may lie inside or beyond the code: no light was found outside it.
DeblurDataMatrix::Doubtful DeblurDataMatrix::FindDoubtfulSide() const {
    constexpr int kNoise = 5;
    for (int side = 0; side < 4; ++side) {
        bool isDarkOutside = true;
        for (int other = 0; other < 4; ++other) {
            if (other != side) {
                // A side is picked when its light level is below the dark level of every other
                // side plus the margin: 60 passes against 58, 60 and 70.
                isDarkOutside &= mBoundary.lightLevels[side] < mBoundary.darkLevels[other] + kNoise;
            }
        }
        if (isDarkOutside) return Doubtful(side);
    }
    const bool* flags = mBoundary.lightAtLargerCoordinate;
    // Larger coordinates lead into the code from the left and top but out of it from the right and
    // bottom, hence the opposite tests. If none applies, the hinted edge decides, or -1.
    if (flags[3]) return Doubtful::kLeft;
    if (!flags[2]) return Doubtful::kBottom;
    if (!flags[1]) return Doubtful::kRight;
    if (flags[0]) return Doubtful::kTop;
    return Doubtful(mHintedEdge);
}

// Modules to bits

bool DeblurDataMatrix::SampleModules() {
    const ModuleCounts counts = {mModuleInfo->GetRows(), mModuleInfo->GetColumns()};
    // ECC 200 symbols have even sides, those of ECC 000 to 140 odd ones. One axis may be off by a
    // module, but not both.
    const int wholeParity = mIsEcc000 ? 1 : 0;
    if (std::min(counts[0], counts[1]) < 2) return false;
    if (counts[0] % 2 != wholeParity && counts[1] % 2 != wholeParity) return false;

    // Large ECC 200 symbols are divided into regions with borders of their own: 52 modules give
    // two of 26, 104 four of 26, 144 six of 24. Any other count is treated as a single region.
    const auto regionPeriod = [&](int modules) {
        if (mIsEcc000) return modules;
        if (modules >= 32 && modules <= 52 && modules % 2 == 0) return modules / 2;
        if (modules >= 64 && modules <= 104 && modules % 4 == 0) return modules / 4;
        return modules >= 120 && modules <= 144 && modules % 6 == 0 ? modules / 6 : modules;
    };
    const ModuleCounts regions = {regionPeriod(counts[0]), regionPeriod(counts[1])};
    mModuleInfo->MarkDataMatrixFixedPatterns(regions);
    mModuleInfo->AssignModuleVotes(mModuleInfo->MeasureDataMatrixGreyLevels(regions));
    mModuleInfo->ResolveUncertainModules();
    if (IsTimeUp()) return false;

    // A module too many on an axis: the narrower one of the outermost two isn't of the code, or else the other one.
    ModuleCounts atStart = {0, 0}, atEnd = {0, 0};
    for (size_t axis = 0; axis < 2; ++axis) {
        if (counts[axis] % 2 == wholeParity) continue;
        const std::vector<int>& lines = mLines[axis];
        const size_t last = lines.size() - 1;
        // With 21 modules for ECC 200 and gaps of 7 at the start and 10 at the end, the first
        // module goes and 20 remain. If lines and count don't match, the widths say nothing and
        // the first is dropped as well.
        const bool isFirstNarrower =
            std::ssize(lines) != counts[axis] + 1 || lines[1] - lines[0] <= lines[last] - lines[last - 1];
        (isFirstNarrower ? atStart : atEnd)[axis] = 1;
    }
    mBitMatrix = mModuleInfo->MakeBitMatrix(atStart, atEnd);
    // The two differ only if an axis had a module too many. The alternative then drops the one at
    // the opposite end.
    const bool hasAlternative = atStart != atEnd;
    mAlternativeBits = hasAlternative ? mModuleInfo->MakeBitMatrix(atEnd, atStart) : nullptr;
    return mBitMatrix.get() != nullptr;
}

// Snapping changes the copies to a permitted size, so a size is allowed only if it comes back
// unchanged.
bool DeblurDataMatrix::IsAllowedSize(const matrixcore::BitMatrix& bits) const {
    const BarcodeSizeSettings* settings =
        mHints && mHints->unitCodeArea ? mHints->unitCodeArea->sizeSettings.get() : nullptr;
    int columns = int(bits.width), rows = int(bits.height);
    return SnapToDataMatrixSize(settings, columns, rows) && columns == int(bits.width) && rows == int(bits.height);
}

// The size check applies to ECC 200 only; the older family is decoded at whatever size was
// sampled.
OVRef<matrixcore::DecoderResult> DeblurDataMatrix::Decode(const matrixcore::BitMatrix& bits) const {
    if (mIsEcc000) {
        matrixcore::datamatrix::Ecc000To140State state;
        state.mirrorMode = uint32_t(mMirrorMode);
        return DecodeDataMatrixEcc000To140(state, CopyOf(bits));
    }
    if (!IsAllowedSize(bits)) return {};
    return matrixcore::datamatrix::Decoder(uint32_t(mMirrorMode)).decode(CopyOf(bits));
}

// Uses the ordinary sampler's value while one is set. Otherwise it scores a transform spanned by
// the outermost grid lines, or gives 0 without lines. Its dimensions come from mBitMatrix, which
// must already be the matrix that was decoded.
int DeblurDataMatrix::MeasureSamplingConfidence() const {
    if (mOrdinaryConfidence >= 0) return mOrdinaryConfidence;
    if (mLines[0].empty() || mLines[1].empty()) return 0;
    DMOrthoSampler sampler(mWorkImage, mWorkImage, mHints, mContourImage, mIsEcc000);
    const auto cornerAt = [](int y, int x) { return MakeOVRefOfObject<matrixcore::ResultPoint>(x, y); };
    const int top = mLines[0].front(), bottom = mLines[0].back(), left = mLines[1].front(), right = mLines[1].back();
    return ScoreSampling(
        sampler, sampler.CreateTransform(cornerAt(top, left), cornerAt(top, right), cornerAt(bottom, left),
                                         cornerAt(bottom, right), int(mBitMatrix->width), int(mBitMatrix->height)));
}

void DeblurDataMatrix::DecodeModuleMatrix() {
    OVRef<matrixcore::DecoderResult> decoded = Decode(*mBitMatrix);
    // The alternative is tried only when the first matrix fails, and replaces it before the result
    // is completed, as dimensions and confidence are read from mBitMatrix. If both fail, mResult
    // isn't touched.
    if (!decoded && mAlternativeBits) {
        decoded = Decode(*mAlternativeBits);
        if (decoded) mBitMatrix = mAlternativeBits;
    }
    if (!decoded) return;
    mResult = MakeResult(*decoded, BF_DATAMATRIX);
    matrixcore::datamatrix::CompleteDataMatrixResult(*mResult, *decoded, int(mBitMatrix->width),
                                                     int(mBitMatrix->height), mIsEcc000, MeasureSamplingConfidence());
}

}  // namespace orvane::lvx
