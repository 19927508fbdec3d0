#pragma once

#include <cstdint>
#include <vector>

#include "main/lvx_img_readbarcode/records/decoder_result.h"
#include "main/lvx_img_readbarcode/records/result.h"
#include "main/lvx_img_readbarcode/records/result_point.h"

namespace matrixcore {

// The one way from a decoder's findings to a result, for every matrix code: text, bytes, character-set
// segments and the mirrored flag go along.
OVRef<Result> MakeMatrixResult(const DecoderResult& decoded, const std::vector<OVRef<ResultPoint>>& corners,
                               uint64_t format, int moduleSize, int width, int height, int orientation,
                               OVRef<OVArray<unsigned char>> extraBytes = {});

// Share of the codewords that needed no correction, scaled by the sampling confidence; 0 without codewords.
int ScoreDecodedCodewords(const DecoderResult& decoded, int samplingConfidence);

// Confidence of a result from the score of its error-correction level and that of its codewords.
int CombineLevelAndCodewordScore(int levelScore, int codewordScore);

}  // namespace matrixcore
