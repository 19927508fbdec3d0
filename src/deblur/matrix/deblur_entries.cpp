#include "deblur/matrix/deblur_entries.h"

#include "deblur/matrix/deblur_aztec.h"
#include "deblur/matrix/deblur_datamatrix.h"
#include "deblur/matrix/deblur_micro_qr.h"
#include "deblur/matrix/deblur_qr.h"
#include "platform/base/mathutils.h"

namespace orvane::lvx {
namespace {

void RunSampler(OVRef<matrixcore::Result>& out, Deblur2DBase&& sampler) {
    sampler.Run();
    out = sampler.GetResult();
}

// The bull's-eye of a full-range symbol, from the nine modules in its middle.
OVQuadPoints WidenToFullRange(const OVQuadPoints& corners) {
    const float factor = float(AztecKind(true).GetBullsEyeSide()) / float(AztecKind(false).GetBullsEyeSide());
    OVPoint_<float> middle;
    for (const OVPoint_<int>& corner : corners) {
        middle = {middle.x + float(corner.x) / 4, middle.y + float(corner.y) / 4};
    }
    OVQuadPoints widened;
    for (size_t i = 0; i < 4; ++i) {
        widened[i] = {MathUtils::round(middle.x + (float(corners[i].x) - middle.x) * factor),
                      MathUtils::round(middle.y + (float(corners[i].y) - middle.y) * factor)};
    }
    return widened;
}

}  // namespace

void RunDeblurQRCode(OVRef<matrixcore::Result>& out, const OVMatrix* greyImage, const PixelRect& rect, float moduleSize,
                     bool model1, DecodeHints* hints, OVContourImg* contourImage, bool gridOption) {
    const DeblurRequest request = {greyImage, rect, moduleSize, hints, contourImage};
    for (const auto sides : {Deblur2DBase::Sides::kRefined, Deblur2DBase::Sides::kAsLocated}) {
        RunSampler(out, DeblurQRCode(request, model1, gridOption, sides));
        if (out || IsTimeUp(contourImage)) return;
    }
}

void RunDeblurMicroQRCode(OVRef<matrixcore::Result>& out, const OVMatrix* greyImage, const PixelRect& rect,
                          float moduleSize, DecodeHints* hints, OVContourImg* contourImage) {
    RunSampler(out, DeblurMicroQRCode({greyImage, rect, moduleSize, hints, contourImage}));
}

void RunDeblurDataMatrix(OVRef<matrixcore::Result>& out, const OVMatrix* greyImage, const PixelRect& rect,
                         float moduleSize, bool ecc000, const int sizeHint[2], DecodeHints* hints,
                         OVContourImg* contourImage) {
    const ModuleCounts rowsAndColumns = {sizeHint[1], sizeHint[0]};
    RunSampler(out, DeblurDataMatrix({greyImage, rect, moduleSize, hints, contourImage}, ecc000, rowsAndColumns));
}

void RunDeblurAztecCode(OVRef<matrixcore::Result>& out, const OVMatrix* greyImage, const PixelRect& rect,
                        const OVQuadPoints& corners, bool fullRange, DecodeHints* hints, OVContourImg* contourImage) {
    constexpr int kUndecided = 2;
    const DeblurRequest request = {greyImage, rect, 0, hints, contourImage};
    RunSampler(out, DeblurAztecCode(request, corners, fullRange));
    const bool mayBeEither = hints && hints->unitCodeArea && hints->unitCodeArea->aztec.compact == kUndecided;
    if (!out && mayBeEither && !fullRange) RunSampler(out, DeblurAztecCode(request, WidenToFullRange(corners), true));
}

}  // namespace orvane::lvx
