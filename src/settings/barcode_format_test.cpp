/*
 * Checks the names of barcode formats: single formats against the framework's template names, and
 * a few combinations by hand.
 */
#include "settings/barcode_format.h"

#include <gtest/gtest.h>

#include <string>

#include "platform/imaging/parameters/barcode_format_setting.h"

namespace orvane {
namespace {

// Templates name a format by the framework's table, results by the module's own.
TEST(BarcodeFormat, NamesAgreeWithThoseOfTemplates) {
    int singleFormats = 0;
    for (int i = 0; i < PARAEXPORT_BARCODE_FORMAT_COUNT; ++i) {
        const uint64_t format = PARAEXPORT_iOVBarcodeFormats[i];
        // Clearing the lowest set bit leaves something only in a combination: 6 & 5 is 4 and is
        // skipped, 4 & 3 is 0 and is compared.
        if (format & (format - 1)) continue;
        ++singleFormats;
        EXPECT_EQ(PARAEXPORT_sOVBarcodeFormats[i],
                  "BF_" + std::string(GetBarcodeFormatName(static_cast<BarcodeFormat>(format))));
    }
    // Without this count the test would also pass if the loop skipped everything.
    EXPECT_EQ(singleFormats, 45);
}

TEST(BarcodeFormat, OnlyNamedCombinationsHaveAName) {
    EXPECT_STREQ(GetBarcodeFormatName(BF_ONED), "ONED");
    EXPECT_STREQ(GetBarcodeFormatName(BF_ALL), "All Supported Code");
    EXPECT_STREQ(GetBarcodeFormatName(static_cast<BarcodeFormat>(BF_QR_CODE | BF_AZTEC)), "Unknown");
    EXPECT_STREQ(GetBarcodeFormatName(static_cast<BarcodeFormat>(1ull << 60)), "Unknown");
}

}  // namespace
}  // namespace orvane
