/*
 * Leads from a bull's-eye to sampled modules: the picture is turned upright or rectified, cropped
 * to its white borders, fitted to the symbol's edges and then sampled by the first route that
 * suits it. The steps share mPicture, and each builds on the coordinates that the one before left
 * there. A first run of SampleModules has to come before a retry, which reuses that picture. When
 * modules lie outside the picture, one further round may start from the source image.
 */
#include "matrix/maxicode/maxicode_sampler.h"

#include <algorithm>

#include "main/lvx_img_readbarcode/qr/white_rectangle.h"
#include "matrix/maxicode/maxicode_borders.h"
#include "matrix/maxicode/maxicode_cluster_geometry.h"
#include "matrix/maxicode/maxicode_decoder.h"
#include "matrix/maxicode/maxicode_module_sampling.h"
#include "pipeline/decode_hints.h"
#include "platform/base/mathutils.h"
#include "platform/base/point_bounds.h"
#include "platform/imaging/ov_image_process.h"
#include "platform/imaging/ov_transform.h"
#include "settings/format_specification.h"

namespace orvane::lvx {
namespace {

using matrixcore::maxicode::kColumns;
using matrixcore::maxicode::kRows;

// Later steps apply one geometry to both images and read them as bytes, so size and type have to
// match.
bool AreSameSize(const OVRef<OVMatrix>& a, const OVRef<OVMatrix>& b) {
    return a && b && !a->empty() && a->GetRows() == b->GetRows() && a->GetCols() == b->GetCols() &&
           a->type() == OVMatrix::k8U && b->type() == OVMatrix::k8U;
}

// Outline, in the zone's image, of a symbol that leaves its picture; up to the picture's border where it doesn't.
// False for one that stays inside.
bool GetEnlargedSymbolQuad(const MaxiCodePicture& picture, OVQuadPoints& quad) {
    const int best = picture.orientation.ranking[0];
    const OVPoint_<int>& anchor = picture.orientation.points[best];
    const OVPoint_<int>& module = kClusterAnchors[best];
    const int columnPitch = MathUtils::truncate(picture.pitch.x), rowPitch = MathUtils::truncate(picture.pitch.y);
    const int before = MathUtils::round(columnPitch / 2.0f - module.x * columnPitch);
    const int behind = MathUtils::round((kColumns - 1 - module.x) * columnPitch + columnPitch / 2.0f);
    const bool isMirrored = picture.orientation.mirrored;
    // Mirrored columns count leftwards, so the two distances swap places and signs: -85 and 205
    // around the anchor become -205 and 85.
    const int left = anchor.x + (isMirrored ? -behind : before), right = anchor.x + (isMirrored ? -before : behind);
    const int top = anchor.y - module.y * rowPitch, bottom = anchor.y + (kRows - 1 - module.y) * rowPitch;

    const int lastColumn = picture.binary->GetCols() - 1, lastRow = picture.binary->GetRows() - 1;
    if (left >= 1 && top >= 1 && right <= lastColumn && bottom <= lastRow) return false;
    // The quad can't become smaller than the picture, and a side beyond it gets half a module
    // more: at column pitch 10, left = -30 gives -35 and left = 20 gives 0.
    const int x0 = std::min(0, left - columnPitch / 2), x1 = std::max(lastColumn, right + columnPitch / 2);
    const int y0 = std::min(0, top - rowPitch / 2), y1 = std::max(lastRow, bottom + rowPitch / 2);
    quad = picture.MapToZone({{{x0, y0}, {x1, y0}, {x1, y1}, {x0, y1}}});
    return true;
}

}  // namespace

MXSampler::MXSampler(const OVRef<OVMatrix>& greyImage, const OVRef<OVMatrix>& binaryImage, const OVRef<OVMatrix>& image,
                     const OVRef<OVMatrix>& secondImage, DecodeHints* hints)
    : LVXBarocdeModuleSampler(hints), mGrey(greyImage), mBinary(binaryImage) {
    image_ = image;
    secondImage_ = secondImage;
    if (hints && hints->specification) mMirrorMode = hints->specification->mirrorMode;
}

MXSampler::Status MXSampler::SampleModules(OVRef<LVXSamplerResult>& out, OVRef<OVMatrix>& moduleGrey,
                                           const LVX_CodeArea& codeArea, bool retry, bool refine) {
    out.Reset();
    if (retry) {
        // Needs the first run's picture with an orientation found in it. Otherwise `out` stays
        // empty although the status is kSampled, so callers have to look at `out` too.
        if (!mPicture.binary || mPicture.orientation.angle < 0) return kSampled;
        bool leavesImage = false;
        out =
            IsSymbolFillingImage(mPicture) ? SampleWholeSymbol(mPicture) : SampleFromClusterGrid(mPicture, leavesImage);
        return kSampled;
    }
    if (!AreSameSize(mGrey, mBinary)) return kNothingFound;

    const MaxiCodeInfo& symbol = codeArea.maxiCode;
    const int diameter = MathUtils::truncate(2 * symbol.ringScale);
    const Bullseye eye{symbol.centre, symbol.extentX < 1 ? diameter : symbol.extentX,
                       symbol.extentY < 1 ? diameter : symbol.extentY, symbol.ringScale};
    // Starts from the zone's images with a fresh identity matrix, since crops and warps change the
    // transform in place.
    mPicture = {mGrey, mBinary, OVTransform::GetIdentityMatrix(), eye.centre, {}, {}};
    CropToSurroundings(eye);
    return SampleAround(eye, out, moduleGrey, refine ? &symbol : nullptr);
}

// Rings without a symbol often have a zone as large as the page.
void MXSampler::CropToSurroundings(const Bullseye& eye) {
    constexpr float kReach = 6, kLargestZone = 15;  // radii; the corners of a symbol lie five from its middle
    const int columns = mPicture.binary->GetCols(), rows = mPicture.binary->GetRows();
    // At radius 20, images of up to 300 pixels stay whole; a larger one is cut to 121 pixels on
    // either side of the bull's-eye, or less where the image ends.
    if (!mPicture.binary->isValidPoint(eye.centre) || std::max(columns, rows) <= kLargestZone * eye.radius) return;
    const int reach = MathUtils::truncate(kReach * eye.radius) + 1;
    const int left = std::max(eye.centre.x - reach, 0), top = std::max(eye.centre.y - reach, 0);
    mPicture.Crop(
        {left, top, std::min(eye.centre.x + reach, columns) - left, std::min(eye.centre.y + reach, rows) - top});
}

MXSampler::Status MXSampler::SampleAround(const Bullseye& eye, OVRef<LVXSamplerResult>& out,
                                          OVRef<OVMatrix>& moduleGrey, const MaxiCodeInfo* wider) {
    if (!Straighten(eye)) return kNothingFound;
    mPicture.pitch = EstimateModulePitch(mPicture.orientation);
    // The first limit takes a fifth of the ring radius for the row pitch, which makes 132 pixels
    // at radius 20. The second, after the borders are fitted, uses the pitch estimated anew,
    // because a warp may have changed the scale.
    CropToWhiteBorders(eye.radius, MathUtils::truncate(kRows * eye.radius / 5));
    FitBorders();
    mPicture.pitch = EstimateModulePitch(mPicture.orientation);
    CropToWhiteBorders(eye.radius, MathUtils::truncate(kRows * mPicture.pitch.y));

    const MaxiCodeGrid grid = FindMaxiCodeGrid(*mPicture.grey, *mPicture.binary, mPicture.pitch);
    if (grid.IsComplete()) {
        out = SampleAlongGridLines(mPicture, grid, moduleGrey);
        // Tells the caller that a retry has another route left to try.
        return kMaySampleAgain;
    }
    if (IsSymbolFillingImage(mPicture)) {
        out = SampleWholeSymbol(mPicture);
        return kSampled;
    }
    bool leavesImage = false;
    out = SampleFromClusterGrid(mPicture, leavesImage);
    // Needs a module outside, a caller that allows it and a source image to cut from. The inner
    // call passes null, so there is one further round at most; if that finds no orientation, `out`
    // keeps the modules of this round.
    if (!leavesImage || !wider || !TakeWiderPicture(*wider)) return kSampled;
    return SampleAround({mPicture.centre, eye.width, eye.height, eye.radius}, out, moduleGrey, nullptr);
}

// Turns the symbol upright, or takes out its perspective.
bool MXSampler::Straighten(const Bullseye& eye) {
    MaxiCodeOrientation& found = mPicture.orientation;
    found = FindMaxiCodeOrientation(*mPicture.binary, mPicture.centre, eye.width, eye.height, mMirrorMode);
    // A negative angle means that no orientation was found, and SampleModules tests for it again
    // on a retry.
    if (found.angle < 0) return false;
    if (!IsRegularClusterHexagon(found)) {
        const int side = std::min(mPicture.binary->GetRows(), mPicture.binary->GetCols());
        mPicture.Warp(*GetClusterRectifyingTransform(found, side), side, side);
    } else if (found.angle != 0) {
        mPicture.Rotate(found.angle);
    }
    return true;
}

void MXSampler::CropToWhiteBorders(float radius, int largestSide) {
    const OVRef<OVMatrix>& binary = mPicture.binary;
    const auto detector = matrixcore::WhiteRectangleDetector::Create(binary, MathUtils::truncate(6 * radius),
                                                                     mPicture.centre.x, mPicture.centre.y);
    if (!detector) return;
    const int limit = std::min({largestSide, binary->GetCols() - 1, binary->GetRows() - 1});
    // Filled in by ExpandBorders and read only after it succeeds; without borders the picture
    // stays uncropped.
    int left, right, top, bottom;
    if (detector->ExpandBorders(&left, &right, &top, &bottom, hints_ ? &hints_->skip : nullptr, limit, false)) {
        mPicture.Crop({left, top, right - left, bottom - top});
    }
}

void MXSampler::FitBorders() {
    const MaxiCodeBorders borders =
        FitMaxiCodeBorders(*mPicture.grey, *mPicture.binary, mPicture.centre, mPicture.pitch);
    if (!borders.found) return;
    if (borders.transform) {
        mPicture.Warp(*borders.transform, mPicture.grey->GetCols(), mPicture.grey->GetRows());
    } else {
        mPicture.Crop(borders.crop);
    }
}

// Cuts the symbol anew from the image that its zone came from; corners still come out in the zone's image.
bool MXSampler::TakeWiderPicture(const MaxiCodeInfo& symbol) {
    const OVMatrix* source = symbol.transformImage;
    if (!source || source->empty() || source->type() != OVMatrix::k8U || !symbol.transform) return false;
    // Inverted below, it leads from the zone back to the source, the direction in which the quad
    // has to travel.
    const auto toSource = MakeOVRefOfObject<OVMatrix>(*symbol.transform);
    OVQuadPoints quad;
    if (!toSource->Invert() || !GetEnlargedSymbolQuad(mPicture, quad)) return false;

    quad = OVTransform::CalOperatePts(quad, toSource.get());
    const PointBounds<int> box(quad);
    // Cut to the source image: a box from -12 to 340 in 320 columns starts at 0 and becomes 319
    // wide.
    const int left = std::max(box.left, 0), top = std::max(box.top, 0);
    const int width = std::min(box.right, source->GetCols() - 1) - left,
              height = std::min(box.bottom, source->GetRows() - 1) - top;
    if (width <= 1 || height <= 1) return false;

    const auto grey = MakeOVRefOfObject<OVMatrix>(*source, OVRect_<int>(left, top, width, height));
    const auto binary = MakeOVRefOfObject<OVMatrix>();
    if (!OV_ImageProcess::BinarizeImage(*grey, *binary, 0, 0, 10)) return false;
    // Now leads from the zone's image to the new cut, as the picture's transform has to, so
    // MapToZone still ends in the zone.
    OVTransform::AddShiftToOperateMat(*toSource, left, top);
    // Replaced last, so a failure above leaves the old picture in place. Orientation and pitch
    // start empty and have to be found again.
    mPicture = {grey, binary, toSource, {symbol.originalCentre.x - left, symbol.originalCentre.y - top}, {}, {}};
    return true;
}

void CreateMaxiCodeSampler(OVRef<MXSampler>& out, OVRef<OVMatrix> greyImage, OVRef<OVMatrix> binaryImage,
                           OVRef<OVMatrix> image, OVRef<OVMatrix> secondImage, DecodeHints* hints) {
    out = MakeOVRefOfObject<MXSampler>(greyImage, binaryImage, image, secondImage, hints);
}

// The sampler works with the hints it was created with, not with those passed here.
int RunMaxiCodeSampler(OVRef<MXSampler> sampler, OVRef<LVXSamplerResult>& out, OVRef<OVMatrix>& moduleGrey,
                       LVX_CodeArea* codeArea, DecodeHints*, bool retry, bool refine) {
    if (!sampler || !codeArea) return MXSampler::kNothingFound;
    return sampler->SampleModules(out, moduleGrey, *codeArea, retry, refine);
}

}  // namespace orvane::lvx
