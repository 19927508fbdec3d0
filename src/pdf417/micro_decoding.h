#pragma once

#include "main/lvx_img_readbarcode/records/decoder_result.h"
#include "main/lvx_img_readbarcode/records/pdf417_decode_info.h"
#include "pdf417/pdf417_types.h"
#include "pdf417/vote_matrix.h"

namespace matrixcore::pdf417 {

// A MicroPDF417 symbol, or a composite component CC-A, whose codewords were read many times over.
struct MicroPDF417Request {
    int rows = 0, innerColumns = 0, checkWords = 0;
    DetectionResult* detection = nullptr;  // the votes come from it, or else
    VoteMatrix* votes = nullptr;           // from here, with a column on either side of the inner ones
    bool composite = false;                // the two-dimensional part of a composite code
    orvane::lvx::DecodeHints* hints = nullptr;
};

// Decodes the best-voted values, and where they fail tries others in their place. Null when nothing decodes; otherwise
// the codewords are the corrected ones. `valueVotes` receives what was read, for later attempts.
OVRef<DecoderResult> DecodeMicroPDF417CodewordCandidates(const MicroPDF417Request& request,
                                                         OVRef<ValueVotes>& valueVotes, CodewordVector& codewords);

// The same for a symbol that was scanned.
OVRef<DecoderResult> DecodeMicroPDF417Codewords(DetectionResult& detection, CodewordVector& codewords,
                                                PDF417DecodeInfo& decodeInfo, orvane::lvx::DecodeHints* hints);
void DecodeMicroPDF417CodewordsSlot(OVRef<DecoderResult>& out, OVRef<DetectionResult> detection,
                                    OVRef<PDF417DecodeInfo>& decodeInfo, orvane::lvx::DecodeHints* hints);

}  // namespace matrixcore::pdf417
