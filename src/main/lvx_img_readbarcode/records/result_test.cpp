/*
 * Checks how two confidence scores are combined into one, and that a result owns the format
 * details it is given, also after being copied.
 */
#include "main/lvx_img_readbarcode/records/result.h"

#include <gtest/gtest.h>

#include "settings/barcode_format.h"

namespace matrixcore {
namespace {

TEST(CombineConfidence, WeighsTheFirstScoreMoreAboveItsReference) {
    struct Case {
        const char* name;
        float a, b, weight, reference;
        int combined;
    };
    // Up to the reference the weight holds: 35 * 0.6 + 50 * 0.4 = 41. Above it the expected value
    // fits a weight that grows with the score: 0.6 * 100 / 70 = 0.857, hence 86.
    for (const Case& c : {
             Case{"both full", 100, 100, 0.6f, 70, 100},
             Case{"weight capped at one", 140, 100, 0.6f, 70, 100},
             Case{"below the reference", 35, 50, 0.6f, 70, 41},
             Case{"at the reference", 70, 0, 0.6f, 70, 42},
             Case{"above the reference", 100, 0, 0.6f, 70, 86},
         }) {
        EXPECT_EQ(CombineConfidence(c.a, c.b, c.weight, c.reference), c.combined) << c.name;
    }
}

TEST(Result, KeepsItsOwnCopyOfTheDetails) {
    Result result("", nullptr, nullptr, {}, orvane::BF_QR_CODE, ResultSize{1});
    {
        // Goes out of scope before the copy is made, so the bytes compared below can't be borrowed
        // from it.
        orvane::lvx::CQRCodeDetails details(25, 25, orvane::lvx::ECL_M, 2);
        details.bytes = new unsigned char[3]{1, 2, 3};
        details.bytesLength = 3;
        result.setFormatDetails(orvane::BF_MICRO_QR, details);
        // Details set for a format other than the result's own are ignored.
        EXPECT_EQ(result.qrDetails.version, -1);
        result.setFormatDetails(orvane::BF_QR_CODE, details);
    }
    const Result copy(result);
    EXPECT_EQ(copy.qrDetails.version, 2);
    ASSERT_EQ(copy.qrDetails.bytesLength, 3);
    EXPECT_NE(copy.qrDetails.bytes, result.qrDetails.bytes);
    EXPECT_EQ(copy.qrDetails.bytes[2], 3);
}

}  // namespace
}  // namespace matrixcore
