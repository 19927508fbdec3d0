/*
 * Checks that row preparation removes specks of noise but keeps bars that blur has thinned to one
 * pixel. Each case draws a symbol, damages its rows in the same way, and compares the element
 * count of the prepared rows with that of the undamaged symbol.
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

// Blur leaves a pixel of some thin bars, and noise adds specks of a pixel.
TEST(ScanRowPreparation, SpecksGoAndThinBarsStay) {
    struct Case {
        const char* name;
        uint64_t format;
        bool hasThinBar, hasSpecks;
    };
    for (const Case& c : std::vector<Case>{{"clean", BF_CODE_39, false, false},
                                           {"thin bar", BF_CODE_39, true, false},
                                           {"thin bar of another code", BF_ITF, true, false},
                                           {"specks", BF_CODE_39, false, true}}) {
        constexpr int kModulePixels = 4, kMarginModules = 10, kMargin = kModulePixels * kMarginModules;
        // A fixed seed gives the same picture on each run.
        std::mt19937 random(1);
        const testing::DrawnSymbol symbol = testing::DrawSymbol(testing::GetLinearCode(c.format).request);
        testing::Look look;
        look.modulePixels = kModulePixels;
        look.marginModules = kMarginModules;
        testing::LinearZone zone(testing::MakePicture(symbol, look, random));
        const int elements = static_cast<int>(testing::MeasureWidths(symbol, 1, 0, random).size());
        for (int y = 0; y < zone.binary->GetRows(); ++y) {
            uint8_t* row = zone.binary->ptr(y);
            // The first ink pixel stays and the next three are cleared, so a bar of 4 pixels
            // shrinks to 1.
            if (c.hasThinBar) std::fill_n(std::find(row, row + 2 * kMargin, 255) + 1, kModulePixels - 1, uint8_t(0));
            // Pixel 20 lies in the middle of the 40 pixel margin. Left in place, it would split
            // the margin and add two elements.
            if (c.hasSpecks) row[kMargin / 2] = 255;
        }

        LVXOnedDecoderBase decoder(&zone.area);
        decoder.mBinaryImage = OVRef<OVMatrix>(zone.binary.get());
        decoder.mBarcodeFormat = c.format;
        decoder.mFragmentDecoder = SelectFragmentDecoder(c.format);
        decoder.PlanScanRows();
        decoder.PrepareScanRows(false, true);
        const auto isWhole = [elements](const OVRef<LVXOnedRowDecoder>& row) {
            // The two extra elements are the margins on either side. Rows that were left without
            // elements are allowed.
            return row->mElements.size() < 2 || static_cast<int>(row->mElements.size()) == elements + 2;
        };
        // Without this, rows that are all empty would pass the check below.
        ASSERT_GT(decoder.mScanRows.front()->mElements.size(), 2u) << c.name;
        EXPECT_TRUE(std::all_of(decoder.mScanRows.begin(), decoder.mScanRows.end(), isWhole)) << c.name;
    }
}

}  // namespace
}  // namespace orvane::lvx
