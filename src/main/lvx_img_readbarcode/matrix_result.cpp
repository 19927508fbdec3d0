/*
 * Builds results for matrix codes from a decoder's findings and works out the scores that feed
 * their confidence. The functions share no state; a codeword score can be passed on to be combined
 * with a level score.
 */
#include "main/lvx_img_readbarcode/matrix_result.h"

#include <utility>

namespace matrixcore {

namespace {

constexpr float kLevelWeight = 0.6f;
constexpr float kLevelReference = 70;

}  // namespace

OVRef<Result> MakeMatrixResult(const DecoderResult& decoded, const std::vector<OVRef<ResultPoint>>& corners,
                               uint64_t format, int moduleSize, int width, int height, int orientation,
                               OVRef<OVArray<unsigned char>> extraBytes) {
    auto result =
        orvane::MakeOVRefOfObject<Result>(decoded.getText(), decoded.getRawBytes(), std::move(extraBytes), corners,
                                          format, ResultSize{moduleSize, width, height, orientation});
    // The constructor does not take these, so they are copied over afterwards; a new field of this
    // kind needs its own line here.
    result->eciSegments = decoded.eciSegments;
    result->charsetRuns = decoded.charsetRuns;
    result->setMirroredSymbol(decoded.isMirroredSymbol());
    return result;
}

int ScoreDecodedCodewords(const DecoderResult& decoded, int samplingConfidence) {
    const int codewords = decoded.getErrorCapacity();
    if (codewords <= 0) return 0;
    // Multiplies before dividing, as whole numbers would lose the share: 40 codewords with 4
    // corrected at confidence 90 give 36 * 90 / 40 = 81.
    return (codewords - decoded.getErrorsCorrected()) * samplingConfidence / codewords;
}

int CombineLevelAndCodewordScore(int levelScore, int codewordScore) {
    return CombineConfidence(float(levelScore), float(codewordScore), kLevelWeight, kLevelReference);
}

}  // namespace matrixcore
