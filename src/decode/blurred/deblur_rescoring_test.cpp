#include "decode/blurred/deblur_rescoring.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "testing/linear_codes.h"

namespace orvane::lvx {
namespace {

struct Measured {
    explicit Measured(uint64_t format) : result("", nullptr, nullptr, {}, format, matrixcore::ResultSize{4}) {
        std::mt19937 random(1);
        result.moduleWidths =
            testing::MeasureWidths(testing::DrawSymbol(testing::GetLinearCode(format).request), 1, 0, random);
        int position = 0;
        for (int width : result.moduleWidths) {
            OneDDeblurElement& element = elements.emplace_back();
            element.start = position;
            element.end = position += 4 * width;
            element.centrePos = (element.start + element.end) / 2.0;
            element.extremumValue = 50 + 40 * width;
        }
        elements.emplace_back();  // the sentinel
        result.setConfidence(77);
    }
    int Score() const {
        return RescoreDeblurResult(elements, result, 0, static_cast<int>(result.moduleWidths.size()) - 1);
    }

    std::vector<OneDDeblurElement> elements;
    matrixcore::Result result;
};

TEST(DeblurRescoring, DisplacedElementsLowerTheConfidence) {
    for (uint64_t format : {BF_CODE_39, BF_CODE_128, BF_CODE_93, BF_CODABAR, BF_ITF, BF_EAN_13, BF_EAN_8, BF_UPC_E}) {
        Measured measured(format);
        const int clean = measured.Score();
        EXPECT_GE(clean, 85) << format;
        const size_t middle = measured.result.moduleWidths.size() / 2;
        for (size_t i = middle; i < middle + 12; i += 3) {
            measured.elements[i].start += 7;
            measured.elements[i].end += 7;
        }
        EXPECT_LT(measured.Score(), clean - 20) << format;
    }
}

// The decoders call every wide element three modules wide.
TEST(DeblurRescoring, WideElementsMayBeTwoModulesWide) {
    for (uint64_t format : {BF_CODE_39, BF_CODABAR, BF_ITF}) {
        Measured measured(format);
        for (int& width : measured.result.moduleWidths) width = width > 1 ? 3 : 1;
        EXPECT_GE(measured.Score(), 85) << format;
    }
}

TEST(DeblurRescoring, AResultReadBackwardsScoresAlike) {
    Measured measured(BF_CODE_39);
    const int clean = measured.Score();
    std::reverse(measured.elements.begin(), measured.elements.end() - 1);
    measured.result.setMirrored(true);
    EXPECT_EQ(measured.Score(), clean);
}

TEST(DeblurRescoring, WhatCannotBeScoredKeepsItsConfidence) {
    Measured short39(BF_CODE_39), other(BF_CODE_11);
    EXPECT_EQ(other.Score(), 77);
    short39.result.moduleWidths.resize(19);  // start and stop character only
    EXPECT_EQ(short39.Score(), 77);
    EXPECT_EQ(RescoreDeblurResult({}, short39.result, 0, 18), 77);
}

}  // namespace
}  // namespace orvane::lvx
