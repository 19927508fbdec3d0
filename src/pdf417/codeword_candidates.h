#pragma once

#include <array>
#include <vector>

#include "main/lvx_img_readbarcode/records/decoder_result.h"
#include "main/lvx_img_readbarcode/records/pdf417_decode_info.h"
#include "pdf417/pdf417_types.h"
#include "pdf417/vote_matrix.h"

namespace matrixcore::pdf417 {

using MeasuredWidths = std::vector<std::array<int, 8>>;  // elements of a codeword; -1 where it wasn't read

// A symbol whose codewords were read many times over.
struct CandidateRequest {
    OVRef<OVMatrix> image;  // binary, that they were read from; may be empty
    int rows = 0, dataColumns = 0, ecLevel = 0;
    orvane::lvx::DecodeHints* hints = nullptr;
    int candidateHint = -1;                          // at least 1: votes that all rows together should have
    DetectionResult* detection = nullptr;            // the votes come from it, or else
    VoteMatrix* votes = nullptr;                     // from here
    bool composite = false;                          // the two-dimensional part of a composite code
    const MeasuredWidths* measuredWidths = nullptr;  // by codeword
    std::vector<int>* emptyCounts = nullptr;         // receives codewords without a value, by column
};

// What the codewords of the request were read as, for later attempts.
struct CodewordReadings {
    OVRef<ValueVotes> valueVotes;
    OVRef<ReadPositions> readPositions;
};

// Decodes the best-voted values, and where they fail tries others in their place. Null when nothing decodes. The
// codewords keep what they hold where nothing was read; afterwards they are the corrected ones.
OVRef<DecoderResult> DecodeCodewordCandidates(const CandidateRequest& request, CodewordReadings& readings,
                                              CodewordVector& codewords);

// The same for a symbol that was scanned. When it doesn't decode, the decode information tells whether it seems to
// stand upside down.
OVRef<DecoderResult> DecodePDF417CodewordMatrix(const OVRef<OVMatrix>& image, const PointSet& points,
                                                DetectionResult& detection, CodewordVector& codewords,
                                                PDF417DecodeInfo& decodeInfo, orvane::lvx::DecodeHints* hints);

}  // namespace matrixcore::pdf417
