#pragma once

#include <vector>

#include "pdf417/codeword_candidates.h"
#include "pdf417/deblur/row_line_grid.h"
#include "pipeline/decode_hints.h"

namespace matrixcore::pdf417 {

// What the readings of a grid need beside it.
struct GridReadingRequest {
    const std::vector<int>& boundaries;  // of the intervals, pixels
    const RowLineGrid& grid;
    orvane::lvx::DecodeHints* hints;
    int candidateHint;        // at least 1: votes that all rows together should have
    const ValueVotes* known;  // of earlier attempts, for doubtful codewords; may be null
};

struct GridReadingResult {
    OVRef<DecoderResult> decoded;  // empty when nothing decodes
    CodewordReadings readings;
    CodewordVector codewords;
    int bottomY = -1;  // lower end of the symbol in the picture
};

// Reads a symbol codeword by codeword. What the row indicators tell is kept in the measures.
GridReadingResult ReadGridCodewords(SymbolMeasures& symbol, const SymbolPicture& picture,
                                    const GridReadingRequest& request);
GridReadingResult ReadMicroGridCodewords(SymbolMeasures& symbol, const SymbolPicture& picture,
                                         const GridReadingRequest& request);

}  // namespace matrixcore::pdf417
