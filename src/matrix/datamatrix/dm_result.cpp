/*
 * Turns what the DataMatrix decoder reports into the level, details and confidence that a result
 * carries. The confidence joins two scores: one for the size and error correction of the symbol,
 * one for how well it was read. Symbols of ECC 000 to 140 take the sampling confidence unchanged
 * as the second score, others one worked out from the decoded codewords.
 */
#include "matrix/datamatrix/dm_result.h"

#include <algorithm>
#include <string>

#include "main/lvx_img_readbarcode/matrix_result.h"
#include "matrix/datamatrix/dm_version.h"

namespace matrixcore::datamatrix {
namespace {

orvane::lvx::CDataMatrixDetails MakeDetails(const DecoderResult& decoded, int columns, int rows) {
    const auto* version = dynamic_cast<const DMVersion*>(decoded.getExtraData().get());
    if (!version) return {rows, columns, rows - 1, columns - 1, 1};
    return {rows, columns, version->getDataRegionSizeRows(), version->getDataRegionSizeColumns(),
            version->getDataRegionCount()};
}

// Larger symbols are sampled less surely, and weaker protection leaves more errors unseen.
int ScoreSymbol(int averageSide, int ecc000To140Level) {
    // Without an old level, a mean side of 10 modules scores 100 and one of 144 scores 70.
    if (ecc000To140Level < 0) return int(100 - float(averageSide - 10) / 134 * 30);
    constexpr int kScores[5] = {20, 70, 80, 90, 100};
    // Level 4 with a mean side of 52 gives 100 - 20 = 80.
    return int(float(kScores[std::min(ecc000To140Level, 4)]) - float(averageSide - 7) / 45 * 20);
}

}  // namespace

void CompleteDataMatrixResult(Result& result, const DecoderResult& decoded, int columns, int rows, bool isEcc000To140,
                              int samplingConfidence) {
    constexpr int kEcc200 = 5;  // behind the levels 0 to 4 of the older symbols
    const std::string level = decoded.getECLevel();
    const int oldLevel = isEcc000To140 && !level.empty() ? level[0] - '0' : -1;
    result.dataMatrixDetails = MakeDetails(decoded, columns, rows);
    result.setErrorCorrectionLevel(isEcc000To140 ? oldLevel : kEcc200);
    const int modulesScore = isEcc000To140 ? samplingConfidence : ScoreDecodedCodewords(decoded, samplingConfidence);
    result.setConfidence(CombineLevelAndCodewordScore(ScoreSymbol((columns + rows) / 2, oldLevel), modulesScore));
}

}  // namespace matrixcore::datamatrix
