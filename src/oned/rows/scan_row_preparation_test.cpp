/*
 * Checks that preparing the rows removes elements far thinner than a module and leaves the others.
 * Each case draws a Code 39 symbol with 4 pixels per module, thins its second bar or puts a speck
 * into the margin of the binary image, and compares the number of elements after PrepareScanRows.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <vector>

#include "oned/oned_decoder_base.h"
#include "testing/linear_codes.h"
#include "testing/linear_zone.h"

namespace orvane::lvx {
namespace {

// Noise adds specks of a pixel. Blur may leave as much of a thin bar, which goes with them.
TEST(ScanRowPreparation, WhatIsMuchThinnerThanAModuleGoes) {
    struct Case {
        const char* name;
        int thinBarPixels;
        bool hasSpecks;
        // A bar that goes joins the paper on both sides, so three elements become one and the loss
        // is 2.
        int expectedLoss;  // elements
    };
    for (const Case& c : std::vector<Case>{{"clean", 4, false, 0},
                                           {"thin bar", 2, false, 0},
                                           {"trace of a bar", 1, false, 2},
                                           {"specks", 4, true, 0}}) {
        constexpr int kModulePixels = 4, kMarginModules = 10, kMargin = kModulePixels * kMarginModules;
        std::mt19937 random(1);
        const testing::DrawnSymbol symbol = testing::DrawSymbol(testing::GetLinearCode(BF_CODE_39).request);
        testing::Look look;
        look.modulePixels = kModulePixels;
        look.marginModules = kMarginModules;
        testing::LinearZone zone(testing::MakePicture(symbol, look, random));
        const int elements = static_cast<int>(testing::MeasureWidths(symbol, 1, 0, random).size());
        for (int y = 0; y < zone.binary->GetRows(); ++y) {
            uint8_t* row = zone.binary->ptr(y);
            // Finds ink, then paper, then ink again, each search starting where the last one
            // stopped.
            uint8_t* const secondBar = std::find(
                std::find(std::find(row, row + 2 * kMargin, 255), row + 2 * kMargin, 0), row + 2 * kMargin, 255);
            std::fill_n(secondBar + c.thinBarPixels, kModulePixels - c.thinBarPixels, uint8_t(0));
            // The speck splits the margin in two; once it is merged away the count is as before,
            // hence no loss.
            if (c.hasSpecks) row[kMargin / 2] = 255;
        }

        LVXOnedDecoderBase decoder(&zone.area);
        decoder.mSource.image = OVRef<OVMatrix>(zone.binary.get());
        decoder.mBarcodeFormat = BF_CODE_39;
        decoder.mFragmentDecoder = SelectFragmentDecoder(BF_CODE_39);
        decoder.PlanScanRows();
        decoder.PrepareScanRows(false, true);
        // Rows aren't trimmed here, so both margins count as elements too. Rows with fewer than
        // two elements are let pass, which is why the first row is checked on its own.
        const auto isWhole = [expected = elements + 2 - c.expectedLoss](const OVRef<LVXOnedRowDecoder>& row) {
            return row->mElements.size() < 2 || static_cast<int>(row->mElements.size()) == expected;
        };
        ASSERT_GT(decoder.mScanRows.front()->mElements.size(), 2u) << c.name;
        EXPECT_TRUE(std::all_of(decoder.mScanRows.begin(), decoder.mScanRows.end(), isWhole)) << c.name;
    }
}

}  // namespace
}  // namespace orvane::lvx
