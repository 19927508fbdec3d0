/*
 * Turns the decoder's findings into a confidence and the QR details of a result. The score of the
 * error correction level, lowered for large symbols, is combined with a score of the decoded
 * codewords. The details are then filled completely before they are handed to the result.
 */
#include "main/lvx_img_readbarcode/qr/qr_result.h"

#include <algorithm>
#include <string>

#include "main/lvx_img_readbarcode/matrix_result.h"
#include "main/lvx_main/entry/public/barcode_details.h"
#include "settings/barcode_format.h"

namespace matrixcore::qrcode {

using orvane::lvx::CQRCodeDetails;
using orvane::lvx::QRCodeErrorCorrectionLevel;

namespace {

struct LevelScore {
    QRCodeErrorCorrectionLevel level;
    int score;
    int largeSymbol;  // codewords from which the score falls
};

LevelScore ScoreOfLevel(const std::string& name) {
    if (name == "L") return {orvane::lvx::ECL_L, 70, 2500};
    if (name == "M") return {orvane::lvx::ECL_M, 80, 2500};
    if (name == "Q") return {orvane::lvx::ECL_Q, 90, 3500};
    return {orvane::lvx::ECL_H, 100, 3500};
}

// The score falls in proportion beyond the limit: level L with 3706 codewords gives 2501 / 3706 *
// 70, cut to 47. At exactly 2500 it is still 70.
int ReduceForLargeSymbol(const LevelScore& level, int codewords) {
    if (codewords <= level.largeSymbol) return level.score;
    return int(std::min(float(level.largeSymbol + 1) / float(codewords), 1.0f) * float(level.score));
}

}  // namespace

void CompleteQRResult(Result& result, const DecoderResult& decoded, int columns, bool model1, int samplingConfidence) {
    const LevelScore level = ScoreOfLevel(decoded.getECLevel());
    const int levelScore = ReduceForLargeSymbol(level, decoded.getErrorCapacity());
    result.setConfidence(CombineLevelAndCodewordScore(levelScore, ScoreDecodedCodewords(decoded, samplingConfidence)));

    constexpr int kStructuredAppendMode = 3;
    const int sequence = decoded.getStructuredAppendSequence();
    // Bits 8 to 11 hold the mode; the two lower groups of four bits count only in mode 3. A
    // sequence of 0x312 gives mode 3 and passes on 1 and 2 + 1 = 3.
    const int mode = (sequence >> 8) & 15;
    const bool appended = mode == kStructuredAppendMode;
    CQRCodeDetails details(columns, columns, level.level, (columns - 17) / 4, model1 ? 1 : 2, mode,
                           appended ? (sequence >> 4) & 15 : -1, appended ? (sequence & 15) + 1 : -1,
                           appended ? decoded.getStructuredAppendParity() : 0);
    details.extraValue = decoded.dataMask;
    if (decoded.codewords && decoded.codewords->size() > 0) {
        details.bytesLength = int(decoded.codewords->size());
        details.bytes = new unsigned char[decoded.codewords->size()];
        std::copy_n(decoded.codewords->data(), decoded.codewords->size(), details.bytes);
    }
    result.setFormatDetails(orvane::BF_QR_CODE, details);
}

}  // namespace matrixcore::qrcode
