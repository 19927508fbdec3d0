/*
 * Reads a QR code from one zone in two stages: a sampler proposes candidates, then these are
 * sampled and decoded in turn until one succeeds. DecodeCandidate turns the first that decodes
 * into a result with corners, sizes, confidence and module matrix. codeArea and hints have to be
 * set before decode, which dereferences both.
 */
#include "decode/readers/qr_reader.h"

#include "decode/readers/multi_format_reader.h"
#include "main/lvx_img_readbarcode/matrix_result.h"
#include "main/lvx_img_readbarcode/qr/qr_decoder.h"
#include "main/lvx_img_readbarcode/qr/qr_grid_sampling.h"
#include "main/lvx_img_readbarcode/qr/qr_result.h"
#include "main/lvx_img_readbarcode/qr/qr_sampler.h"
#include "platform/base/mathutils.h"
#include "settings/barcode_format.h"

namespace orvane::lvx {

void QRCodeReader::decode(OVRef<matrixcore::Result>& out, OVRef<OVMatrix> binaryImage, OVRef<OVMatrix> grayImage,
                          OVRef<OVMatrix>& moduleSamples) {
    // Emptied before the first return, so that a result from an earlier call can't pass for a new
    // one.
    out.Reset();
    if (!binaryImage || binaryImage->empty()) return;

    LVXQRModuleSampler sampler(binaryImage, grayImage, hints, codeArea->qrModel1Enabled);
    std::vector<OVRef<LVXSamplerResult>> candidates;
    RunQRModuleSampling(sampler, candidates, *codeArea, false, partitionMask);

    for (size_t i = 0; i < candidates.size(); i++) {
        OVRef<LVXSamplerResult> candidate = candidates[i];
        SampleQRCandidate(sampler, candidate, moduleSamples, false);
        // A candidate that is null after sampling is passed over, and the next one still gets its
        // turn.
        if (!candidate) continue;
        LogSampledModules(candidate->GetBitMatrix(), "QR_SAMPLE_IMAGE_%d.png", int(i));
        // skip is looked at again for each candidate, after sampling and before decoding; once it
        // is set, out stays empty.
        if (hints->skip || DecodeCandidate(out, *candidate)) return;
    }
}

bool QRCodeReader::DecodeCandidate(OVRef<matrixcore::Result>& out, const LVXSamplerResult& candidate) const {
    matrixcore::qrcode::Decoder decoder(mirrorMode, codeArea->qrModel1Enabled);
    const OVRef<matrixcore::DecoderResult> decoded = decoder.decode(candidate.GetBitMatrix(), false);
    if (!decoded) return false;

    LVXSamplerResult::Points corners = candidate.GetCornerPoints();
    // The corners have to be corrected before MakeMatrixResult takes them.
    matrixcore::qrcode::ApplyMirroredCorrection(decoded->isMirroredSymbol(), corners);
    out = matrixcore::MakeMatrixResult(*decoded, corners, BF_QR_CODE, MathUtils::round(candidate.GetModuleSize()),
                                       candidate.GetWidth(), candidate.GetHeight(), codeArea->GetAngle());
    matrixcore::qrcode::CompleteQRResult(*out, *decoded, candidate.GetModuleColumns(), decoder.model1,
                                         candidate.GetConfidence());
    out->setModuleMatrix(candidate.GetBitMatrix());
    return true;
}

}  // namespace orvane::lvx
