/*
 * Runs a sampler of blurred matrix codes and hands its result to the caller. Each entry packs its
 * arguments into a DeblurRequest and builds a sampler from it, which RunSampler runs. The QR and
 * Aztec entries repeat this with other settings until a result appears or the time limit is
 * reached; the Micro QR and DataMatrix entries make one attempt.
 */
#include "deblur/matrix/deblur_entries.h"

#include "deblur/matrix/deblur_aztec.h"
#include "deblur/matrix/deblur_datamatrix.h"
#include "deblur/matrix/deblur_micro_qr.h"
#include "deblur/matrix/deblur_qr.h"

namespace orvane::lvx {
namespace {

// Assigns out even when the attempt failed, so a result left from an earlier call never survives.
void RunSampler(OVRef<matrixcore::Result>& out, Deblur2DBase&& sampler) {
    sampler.Run();
    out = sampler.GetResult();
}

}  // namespace

void RunDeblurQRCode(OVRef<matrixcore::Result>& out, const OVMatrix* greyImage, const PixelRect& rect, float moduleSize,
                     bool model1, DecodeHints* hints, OVContourImg* contourImage, bool gridOption) {
    const DeblurRequest request = {greyImage, rect, moduleSize, hints, contourImage};
    // Run changes the sampler's image, scale and rectangle, so each attempt starts from a new one.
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
    // ModuleCounts takes rows first: a hint of {48, 16} becomes {16, 48}.
    const ModuleCounts rowsAndColumns = {sizeHint[1], sizeHint[0]};
    RunSampler(out, DeblurDataMatrix({greyImage, rect, moduleSize, hints, contourImage}, ecc000, rowsAndColumns));
}

void RunDeblurAztecCode(OVRef<matrixcore::Result>& out, const OVMatrix* greyImage, const PixelRect& rect,
                        const OVQuadPoints& corners, bool fullRange, DecodeHints* hints, OVContourImg* contourImage) {
    using Grid = DeblurAztecCode::Grid;
    // No module size is known here. ScaleToWorkingModuleSize refuses 0, so one must be set before
    // it is called.
    const DeblurRequest request = {greyImage, rect, 0, hints, contourImage};
    for (const Grid grid : {Grid::kSeenLines, Grid::kBetweenSides, Grid::kFitted}) {
        RunSampler(out, DeblurAztecCode(request, corners, fullRange, grid));
        if (out || IsTimeUp(contourImage)) return;
    }
}

}  // namespace orvane::lvx
