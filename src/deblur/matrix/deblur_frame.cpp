/*
 * Brings a blurred code to a workable scale and upright position, and offers the sampling score
 * and result building that the derived samplers share. ScaleToWorkingModuleSize sets mWorkImage
 * and converts rectangle and module size to it, so it or UseSourceImage must come before the steps
 * that read mWorkImage. RectifyCodeRegion then alternates between refining the code's sides and
 * warping the image until the sides are straight or the passes run out. Whenever scaling or
 * warping replaces the image, the shared geometry is carried over before a hook tells the derived
 * class. DrawOnEvenGrid instead redraws a square code from a known quadrilateral.
 */
#include "deblur/matrix/deblur_frame.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "main/lvx_img_readbarcode/grid_sampler.h"
#include "main/lvx_img_readbarcode/matrix_result.h"
#include "pipeline/format_groups.h"
#include "platform/base/mathutils.h"
#include "platform/imaging/image_limits.h"
#include "platform/imaging/ov_transform.h"
#include "settings/mode_values.h"
#include "settings/partition_modes.h"

namespace orvane::lvx {
namespace {

// Order of the refined corners: counterclockwise from the top right. mImageCorners runs clockwise
// from the top left, so these indices do not fit it.
enum Corner { kTopRight, kTopLeft, kBottomLeft, kBottomRight };

int RoundedMean(float a, float b) { return MathUtils::round((a + b) / 2); }

}  // namespace

// Keeps a reference to the grey image, which must be non-null and outlive the sampler. The initial
// width and height stay in source pixels for MakeResult, while mCodeRect and mModuleSize follow
// the work image.
Deblur2DBase::Deblur2DBase(const DeblurRequest& request, int rectificationPasses, Shape shape)
    : mSourceImage(*request.greyImage),
      mHints(request.hints),
      mContourImage(request.contourImage),
      mInitialWidth(request.codeRect.right - request.codeRect.left),
      mInitialHeight(request.codeRect.bottom - request.codeRect.top),
      mModuleSize(request.moduleSize),
      mCodeRect(request.codeRect),
      mBoundary(nullptr, request.contourImage),
      mRectificationPasses(rectificationPasses),
      mShape(shape) {
    const LVX_BarcodeFormatSpecification* specification = mHints ? mHints->specification : nullptr;
    // Without hints or a specification both mirrored and plain codes are accepted.
    mMirrorMode = specification ? specification->GetMirrorModeValue() : int(MM_BOTH);
    mPartitionModes = PartitionMaskOf(specification);
}

void Deblur2DBase::UseSourceImage() {
    const OVRect_<int> all(0, 0, mSourceImage.GetCols(), mSourceImage.GetRows());
    // The work image shares the source's pixels, so writing into it would change the caller's
    // image.
    mWorkImage = MakeOVRefOfObject<OVMatrix>(mSourceImage, all, false);
}

OVRef<matrixcore::BitMatrix> Deblur2DBase::CopyOf(const matrixcore::BitMatrix& bits) {
    auto copy = MakeOVRefOfObject<matrixcore::BitMatrix>(bits.width, bits.height);
    // Equal width and height give both matrices the same number of words, so the copy fits.
    std::copy_n(bits.bits->data(), bits.bits->size(), copy->bits->data());
    return copy;
}

PixelRect Deblur2DBase::ClampedToImage(const PixelRect& rect) const {
    // The inner max keeps the bounds in order for std::clamp when the image is empty. Each side is
    // clamped by itself, so a rectangle wholly outside collapses: top -50 and bottom -10 both
    // become 0. Callers have to check for that.
    const int lastRow = std::max(mWorkImage->GetRows() - 1, 0), lastColumn = std::max(mWorkImage->GetCols() - 1, 0);
    return {std::clamp(rect.top, 0, lastRow), std::clamp(rect.bottom, 0, lastRow), std::clamp(rect.left, 0, lastColumn),
            std::clamp(rect.right, 0, lastColumn)};
}

bool Deblur2DBase::ScaleToWorkingModuleSize() {
    constexpr float kSmallest = 4, kLargest = 20;
    constexpr int kLargestSideToEnlarge = 3000;
    // The negated comparison also catches NaN. Infinity has to be refused as well, since halving
    // it would never end the loop below.
    if (!(mModuleSize > 0) || !std::isfinite(mModuleSize)) return false;
    const int rows = mSourceImage.GetRows(), columns = mSourceImage.GetCols();
    // The loop runs at least once, so exactly 4 pixels become 8 at scale 2, and 0.8 becomes 6.4 at
    // scale 8. When a side has 3000 pixels or more the image is not enlarged, and mModuleSize may
    // then stay below 4.
    if (mModuleSize <= kSmallest && std::max(rows, columns) < kLargestSideToEnlarge) {
        do {
            mScale *= 2;
            mModuleSize *= 2;
        } while (mModuleSize < kSmallest);
        // Computed in double, as the product could overflow an int. Checked before any memory is
        // requested for the enlarged image.
        if (double(rows) * mScale * columns * mScale > double(kMaxEnlargedPixels)) return false;
    } else if (mModuleSize > kLargest) {
        // Halves until the size is 20 or less: 70 pixels become 35, then 17.5, at scale 0.25.
        do {
            mScale /= 2;
            mModuleSize /= 2;
        } while (mModuleSize > kLargest);
    }

    if (mScale == 1) {
        UseSourceImage();
    } else {
        mWorkImage = MakeOVRefOfObject<OVMatrix>();
        if (!OVTransform::Scale(mSourceImage, *mWorkImage, mScale, mScale, OVTransform::kLinear)) return false;
        for (int* side : {&mCodeRect.top, &mCodeRect.bottom, &mCodeRect.left, &mCodeRect.right}) {
            *side = MathUtils::round(float(*side * mScale));
        }
        // Rounding can push these sides past the edge: 99 at scale 0.25 gives 25, while an image
        // of 25 columns ends at 24.
        mCodeRect.bottom = std::min(mCodeRect.bottom, mWorkImage->GetRows() - 1);
        mCodeRect.right = std::min(mCodeRect.right, mWorkImage->GetCols() - 1);
    }
    // Called at scale 1 too, and only once image, rectangle and module size agree, so an override
    // can rely on them.
    OnImageScaled();
    return true;
}

// Returns true once the sides are straight, but also when the passes are used up, even if the last
// one ended with a warp that was not refined again. With no passes the rectangle stays as it was.
bool Deblur2DBase::RectifyCodeRegion(int formatGroup, ModuleSizes* moduleSizes) {
    // Rounded once, before any warp, so the straightness limit stays the same in later passes.
    const int moduleSize = MathUtils::round(mModuleSize);
    const int lastColumn = mWorkImage->GetCols() - 1, lastRow = mWorkImage->GetRows() - 1;
    mImageCorners = {{{0, 0}, {lastColumn, 0}, {lastColumn, lastRow}, {0, lastRow}}};
    const bool keepsInsidePicture = formatGroup == BFG_DATAMATRIX || formatGroup == BFG_QR;
    for (int pass = 0; pass < mRectificationPasses; ++pass) {
        BoundaryRefineContext context(mWorkImage.get(), mContourImage);
        // The context is new because the image may have been warped, but the levels measured in
        // the previous pass carry over as a starting point.
        std::copy_n(mBoundary.darkLevels, 4, context.darkLevels);
        std::copy_n(mBoundary.lightLevels, 4, context.lightLevels);
        std::copy_n(mBoundary.lightAtLargerCoordinate, 4, context.lightAtLargerCoordinate);
        constexpr int kLenientScoring = 1, kBandModules = 3;
        context.scoringMode = kLenientScoring;
        // The band spans three modules: 19 pixels for a module of 6.4. The valid area points to
        // mImageCorners, which WarpUpright updates, so later passes follow the picture's outline
        // within the warped image.
        const BoundaryRefinement refinement{.band = int(mModuleSize * kBandModules),
                                            .formatGroup = formatGroup,
                                            .validArea = keepsInsidePicture ? &mImageCorners : nullptr};
        float refined[4][2];
        if (!RefineCodeRegionBoundary(context, mCodeRect, refinement, refined) || IsTimeUp()) return false;
        mBoundary = context;

        OVQuadPoints corners;
        for (size_t i = 0; i < 4; ++i) corners[i] = {int(refined[i][0]), int(refined[i][1])};
        if (IsUpright(corners, moduleSize)) {
            // Each side is the mean of its two corners, taken from the unrounded positions rather
            // than from the truncated ones in corners.
            mCodeRect = {RoundedMean(refined[kTopRight][1], refined[kTopLeft][1]),
                         RoundedMean(refined[kBottomLeft][1], refined[kBottomRight][1]),
                         RoundedMean(refined[kTopLeft][0], refined[kBottomLeft][0]),
                         RoundedMean(refined[kTopRight][0], refined[kBottomRight][0])};
            return true;
        }
        if (!FillsImage(corners) || !WarpUpright(corners, moduleSizes)) return false;
    }
    return true;
}

bool Deblur2DBase::IsUpright(const OVQuadPoints& corners, int moduleSize) const {
    // Compares whole pixels with a tenth of a module: for a module of 8 pixels the two values must
    // be equal, for 16 they may differ by 1.
    const auto isStraight = [&](int a, int b) { return 10 * std::abs(a - b) < moduleSize; };
    if (!isStraight(corners[kTopRight].x, corners[kBottomRight].x) ||
        !isStraight(corners[kTopRight].y, corners[kTopLeft].y) ||
        !isStraight(corners[kTopLeft].x, corners[kBottomLeft].x) ||
        !isStraight(corners[kBottomLeft].y, corners[kBottomRight].y)) {
        return false;
    }
    if (mShape == Shape::kAny) return true;
    constexpr int kLeastSide = 14;
    const int width = std::abs(corners[kTopRight].x - corners[kTopLeft].x);
    const int height = std::abs(corners[kBottomLeft].y - corners[kTopLeft].y);
    return width > kLeastSide && height > kLeastSide && 0.91 * height < width && height < 1.1 * width;
}

OVRef<OVMatrix> Deblur2DBase::DrawOnEvenGrid(const std::array<OVPoint_<float>, 4>& square, float modulesWithin,
                                             int modules, GridLines& lines) {
    constexpr int kCell = 8, kMargin = 2 * kCell;
    constexpr float kSampledMiddle = 0.5f;  // of a cell's pixels, rounded up
    const int side = modules * kCell + 2 * kMargin;
    // Places the found square on the new grid. For 15 modules and a square 3 modules within, the
    // image side is 152, near is 16 + 0.5 + 24 = 40.5 and far is 40.5 + 9 * 8 = 112.5.
    const float near = kMargin + kSampledMiddle + modulesWithin * kCell;
    const float far = near + (float(modules) - 2 * modulesWithin) * kCell;
    const OVPoint_<float> even[4] = {{near, near}, {far, near}, {far, far}, {near, far}};
    const OVRef<OVMatrix> transform = OVTransform::GetPerspectiveTransform(square, even);
    auto drawn = MakeOVRefOfObject<OVMatrix>();
    if (!OVTransform::OVWarpPerspective(*mWorkImage, *drawn, *transform, side, side, OVTransform::kLinear,
                                        OVTransform::kReplicate)) {
        return {};
    }
    // Replaced only after the drawing succeeded, so a failure leaves image and lines untouched.
    // The rectangle, module size and image corners still refer to the old image; whoever needs
    // them afterwards must convert them with the returned transform.
    mWorkImage = drawn;
    for (std::vector<int>& axis : lines) {
        axis.resize(size_t(modules) + 1);
        // One line more than there are modules, since both outer borders count: 15 modules give
        // lines from 16 to 136.
        for (int i = 0; i <= modules; ++i) axis[size_t(i)] = kMargin + i * kCell;
    }
    return transform;
}

// Each side must be a good part of the image; else it lies on a piece of the code.
bool Deblur2DBase::FillsImage(const OVQuadPoints& corners) const {
    constexpr float kLeastShare = 0.4f;
    for (size_t i = 0; i < 4; ++i) {
        const bool isHorizontal = i % 2 == 0;  // top, left, bottom, right
        const int extent = isHorizontal ? mWorkImage->GetCols() : mWorkImage->GetRows();
        // In an image 200 columns wide, a top or bottom side shorter than 80 pixels is refused.
        const float length = std::round(OV_LineSegmentEnhanced(corners[i], corners[(i + 1) % 4]).GetRealLength());
        if (length < kLeastShare * float(extent)) return false;
    }
    return true;
}

// Works on the members directly, so after a false return image and rectangle may no longer match,
// and the sampler should give up.
bool Deblur2DBase::WarpUpright(const OVQuadPoints& corners, ModuleSizes* moduleSizes) {
    auto warped = MakeOVRefOfObject<OVMatrix>();
    float upright[4][2];
    OVRef<OVMatrix> transform;
    if (!WarpQuadToUprightRectangle(*mWorkImage, corners, mShape == Shape::kSquare ? 1.0f : -1.0f, *warped, upright,
                                    &transform)) {
        return false;
    }
    // Must be read before mWorkImage is replaced, as the module sizes are scaled by the ratio of
    // new to old.
    const float oldRows = float(mWorkImage->GetRows()), oldColumns = float(mWorkImage->GetCols());
    mWorkImage = warped;
    mImageCorners = OVTransform::CalOperatePts(mImageCorners, transform.get());
    if (IsTimeUp()) return false;

    mCodeRect = ClampedToImage({MathUtils::round(upright[kTopRight][1]), MathUtils::round(upright[kBottomLeft][1]),
                                MathUtils::round(upright[kBottomLeft][0]), MathUtils::round(upright[kTopRight][0])});
    // Clamping can leave a rectangle without area, which would be useless for sampling.
    if (mCodeRect.bottom <= mCodeRect.top || mCodeRect.right <= mCodeRect.left) return false;
    const float rows = float(warped->GetRows()), columns = float(warped->GetCols());
    // One factor for both directions: from 100 x 200 to 120 x 240 it is 360 / 300 = 1.2, so 5
    // pixels become 6. The measured sizes below keep their own factor per axis, rows first.
    mModuleSize *= (rows + columns) / (oldRows + oldColumns);
    if (moduleSizes) {
        (*moduleSizes)[0] *= rows / oldRows;
        (*moduleSizes)[1] *= columns / oldColumns;
    }
    // Comes last, so that an override finds the members already in the coordinates of the warped
    // image.
    OnImageRectified(*transform);
    return true;
}

// Needs mBitMatrix to be set, since its size defines the grid and its modules are the target
// compared with the image. The sampled bits go into a scratch matrix; if none comes back the score
// is 0.
int Deblur2DBase::ScoreSampling(const LVXBarocdeModuleSampler& sampler, const OVRef<OVMatrix>& transform) const {
    OVRef<matrixcore::BitMatrix> scored;
    OVRef<OVMatrix> moduleGrey;
    int confidence = 0;
    SampleModuleGrid(sampler, scored, mWorkImage, moduleGrey,
                     {int(mBitMatrix->width), int(mBitMatrix->height), transform},
                     {.truncateCoordinates = true, .scoresTarget = true}, &confidence, mBitMatrix);
    return scored ? confidence : 0;
}

OVRef<matrixcore::Result> Deblur2DBase::MakeResult(const matrixcore::DecoderResult& decoded, uint64_t format) const {
    std::vector<OVRef<matrixcore::ResultPoint>> corners(4);
    // The vector starts with empty references, so each corner gets a point of its own.
    for (auto& corner : corners) corner = MakeOVRefOfObject<matrixcore::ResultPoint>();
    auto result = matrixcore::MakeMatrixResult(decoded, corners, format, 1, mInitialWidth, mInitialHeight, 0);
    // The result refers to mBitMatrix itself, so decoders, which change what they read, should be
    // given a CopyOf it.
    result->setModuleMatrix(mBitMatrix);
    return result;
}

}  // namespace orvane::lvx
