/*
 * Checks the confidence and the details that a result gets for a symbol of 177 columns. Both tests
 * build their result through one helper, which first makes the matrix result and then completes
 * it, so the values checked come from the two steps together.
 */
#include "main/lvx_img_readbarcode/qr/qr_result.h"

#include <gtest/gtest.h>

#include "main/lvx_img_readbarcode/matrix_result.h"
#include "settings/barcode_format.h"

namespace matrixcore::qrcode {
namespace {

OVRef<Result> ResultOf(const char* level, int codewords, int corrected, int samplingConfidence) {
    // Neither of the last two arguments yields mode 3 when read as a sequence: -1 gives 15 and
    // 0x4FF gives 4. So the symbol counts as not appended, and page is -1 and parity 0.
    DecoderResult decoded({}, "text", {}, level, -1, 0x4FF);
    decoded.setErrorCapacity(codewords);
    decoded.setErrorsCorrected(corrected);
    decoded.eciSegments = {{26, 0, 4}};
    decoded.charsetRuns = {{20, 0, 4}};
    const OVRef<Result> result = MakeMatrixResult(decoded, {}, orvane::BF_QR_CODE, 4, 100, 100, 0);
    CompleteQRResult(*result, decoded, 177, false, samplingConfidence);
    return result;
}

TEST(QRResult, ConfidenceByLevelSizeAndErrors) {
    struct Case {
        const char* level;
        int codewords, corrected, samplingConfidence, confidence;
    };
    // Apart from the level, the rows vary codewords, corrected errors or sampling confidence one
    // at a time against the first two. The last row covers a symbol without codewords.
    for (const Case& c : std::vector<Case>{{"L", 26, 0, 100, 82},
                                           {"H", 26, 0, 100, 100},
                                           {"L", 3706, 0, 100, 68},  // scored 47 instead of 70
                                           {"H", 3706, 0, 100, 95},  // 94 instead of 100
                                           {"L", 26, 13, 100, 62},
                                           {"L", 26, 0, 50, 62},
                                           {"L", 0, 0, 100, 42}}) {
        EXPECT_EQ(ResultOf(c.level, c.codewords, c.corrected, c.samplingConfidence)->confidence, c.confidence)
            << c.level << " " << c.codewords << " " << c.corrected << " " << c.samplingConfidence;
    }
}

TEST(QRResult, CharacterSetsTravelAlong) {
    const OVRef<Result> result = ResultOf("M", 100, 0, 100);
    ASSERT_EQ(result->eciSegments.size(), 1u);
    EXPECT_EQ(result->eciSegments[0].eci, 26);
    ASSERT_EQ(result->charsetRuns.size(), 1u);
    EXPECT_EQ(result->qrDetails.version, 40);
    EXPECT_EQ(result->qrDetails.page, -1);
    EXPECT_EQ(result->qrDetails.parityData, 0);
}

}  // namespace
}  // namespace matrixcore::qrcode
