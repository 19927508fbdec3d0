/*
 * Reads a Micro QR symbol by sampling a list of candidates and decoding them in order until one
 * succeeds. Sampling fills the whole list first, and the candidates are logged before decoding
 * begins, so the log also has those that are never tried. The first candidate that decodes
 * supplies the text, corners, confidence and module matrix of the result.
 */
#include "decode/readers/micro_qr_reader.h"

#include "decode/readers/multi_format_reader.h"
#include "main/lvx_img_readbarcode/matrix_result.h"
#include "main/lvx_img_readbarcode/qr/micro_qr_decoder.h"
#include "main/lvx_img_readbarcode/qr/micro_qr_sampler.h"
#include "platform/base/mathutils.h"
#include "settings/barcode_format.h"

namespace orvane::lvx {

void MicroQRCodeReader::decode(OVRef<matrixcore::Result>& out, OVRef<OVMatrix> binaryImage, OVRef<OVMatrix> grayImage,
                               OVRef<OVMatrix>& moduleSamples) {
    out.Reset();
    if (!binaryImage || binaryImage->empty()) return;

    std::vector<OVRef<LVXSamplerResult>> candidates;
    SampleMicroQRCode(candidates, binaryImage, grayImage, moduleSamples, codeArea, hints);
    for (size_t i = 0; i < candidates.size(); i++) {
        LogSampledModules(candidates[i]->GetBitMatrix(), "MICRO_QR_SAMPLE_IMAGE_%d.png", int(i));
    }
    for (const OVRef<LVXSamplerResult>& candidate : candidates) {
        // The skip flag is looked at before each candidate, so a request to stop takes effect
        // between two decodings and leaves the result empty.
        if (hints->skip || DecodeCandidate(out, *candidate)) return;
    }
}

bool MicroQRCodeReader::DecodeCandidate(OVRef<matrixcore::Result>& out, const LVXSamplerResult& candidate) const {
    const matrixcore::qrcode::Decoder decoder(mirrorMode, false);
    const OVRef<matrixcore::DecoderResult> decoded =
        matrixcore::qrcode::DecodeMicroQR(decoder, candidate.GetBitMatrix());
    // A failed candidate leaves the result untouched, which lets the caller go on with the next
    // one.
    if (!decoded) return false;

    LVXSamplerResult::Points corners = candidate.GetCornerPoints();
    // The corners have to be corrected for mirroring before the result is built from them.
    matrixcore::qrcode::ApplyMirroredCorrection(decoded->isMirroredSymbol(), corners);
    out = matrixcore::MakeMatrixResult(*decoded, corners, BF_MICRO_QR, MathUtils::round(candidate.GetModuleSize()),
                                       candidate.GetWidth(), candidate.GetHeight(), codeArea->GetAngle());
    out->setConfidence(matrixcore::CombineLevelAndCodewordScore(
        matrixcore::qrcode::ScoreOfMicroQRLevel(decoded->getECLevel()),
        matrixcore::ScoreDecodedCodewords(*decoded, candidate.GetConfidence())));
    out->setModuleMatrix(candidate.GetBitMatrix());
    return true;
}

}  // namespace orvane::lvx
