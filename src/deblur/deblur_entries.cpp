/*
 * Runs one of three samplers for matrix codes over a zone of a grey image and hands back its
 * result. The entries only pack their arguments; RunSampler does the run and replaces what out
 * held before.
 */
#include "deblur/deblur_entries.h"

#include "deblur/deblur_datamatrix.h"
#include "deblur/deblur_micro_qr.h"
#include "deblur/deblur_qr.h"

namespace orvane::lvx {
namespace {

void RunSampler(OVRef<matrixcore::Result>& out, Deblur2DBase&& sampler) {
    sampler.Run();
    out = sampler.GetResult();
}

}  // namespace

void RunDeblurQRCode(OVRef<matrixcore::Result>& out, const OVMatrix* greyImage, const PixelRect& rect, float moduleSize,
                     bool model1, DecodeHints* hints, OVContourImg* contourImage, bool gridOption) {
    RunSampler(out, DeblurQRCode({greyImage, rect, moduleSize, hints, contourImage}, model1, gridOption));
}

void RunDeblurMicroQRCode(OVRef<matrixcore::Result>& out, const OVMatrix* greyImage, const PixelRect& rect,
                          float moduleSize, DecodeHints* hints, OVContourImg* contourImage) {
    RunSampler(out, DeblurMicroQRCode({greyImage, rect, moduleSize, hints, contourImage}));
}

void RunDeblurDataMatrix(OVRef<matrixcore::Result>& out, const OVMatrix* greyImage, const PixelRect& rect,
                         float moduleSize, bool ecc000, const int sizeHint[2], DecodeHints* hints,
                         OVContourImg* contourImage) {
    // The hint's second number goes first: {18, 8} becomes {8, 18}. Both are read unasked, so the
    // pointer must lead to two numbers.
    const ModuleCounts rowsAndColumns = {sizeHint[1], sizeHint[0]};
    RunSampler(out, DeblurDataMatrix({greyImage, rect, moduleSize, hints, contourImage}, ecc000, rowsAndColumns));
}

}  // namespace orvane::lvx
