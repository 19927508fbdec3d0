#pragma once

#include "pdf417/codeword_candidates.h"

namespace matrixcore::pdf417 {

// How far a decoded symbol can be trusted, 10 to 100: by the widths of its bars, the votes for its codewords, and how
// much had to be corrected.
float CalcSymbolConfidence(const CandidateRequest& request, const VoteMatrix& votes, const CodewordVector& codewords,
                           const DecoderResult& result);

}  // namespace matrixcore::pdf417
