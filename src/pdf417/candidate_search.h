#pragma once

#include <functional>
#include <vector>

#include "main/lvx_img_readbarcode/modulus_correction.h"
#include "main/lvx_img_readbarcode/records/decoder_result.h"
#include "main/lvx_img_readbarcode/records/pdf417_decode_info.h"

namespace orvane::lvx {
struct DecodeHints;
}

namespace matrixcore::pdf417 {

// A codeword with several values.
struct CodewordCandidate {
    size_t codeword;
    std::vector<int> values;  // best first
    int priority;             // votes of the second
};

// What is doubtful in the codewords of a symbol.
struct CodewordDoubts {
    // The codeword takes its best value.
    void Add(size_t codeword, const std::vector<RankedValue>& ranked, CodewordVector& codewords);
    void SortCandidates();  // the most doubtful first

    std::vector<int> erasures;
    std::vector<CodewordCandidate> candidates;
};

struct CorrectionRequest {
    int checkWords = 0;
    CorrectionReserve reserve = CR_NONE;
    std::function<OVRef<DecoderResult>(CodewordVector& corrected)> decode;  // null when they hold no text
    const orvane::lvx::DecodeHints* hints = nullptr;                        // tells when to stop; none: never
};

// Corrects and decodes the codewords as they are, then with other values in the place of doubtful ones: one at a time,
// then beside sets that are held fixed. Null when nothing decodes; otherwise the codewords are the corrected ones.
OVRef<DecoderResult> SearchCandidates(const CorrectionRequest& request, const CodewordDoubts& doubts,
                                      CodewordVector& codewords);

}  // namespace matrixcore::pdf417
