/*
 * Pins down the layout arithmetic for EAN-13, EAN-8 and UPC-E in both directions. One test looks
 * up section and forced colour of chosen modules; the other walks the sections from left to right
 * and checks that ranges and lookup agree.
 */
#include "deblur/eanupc/eanupc_layout.h"

#include <gtest/gtest.h>

#include "settings/barcode_format.h"

namespace orvane::lvx {
namespace {

TEST(EanUpcLayout, ModulesLieInTheirSectionsWithTheirColours) {
    struct Case {
        EanUpcLayout layout;
        int module, section, colour;
    };
    // In EAN-13, 44, 45 and 50 are the last module of the left digits, the first of the middle
    // guard and the first of the right digits; 5 lies inside a digit, where no colour is forced.
    for (const Case& c :
         {Case{BF_EAN_13, 0, 0, 1}, Case{BF_EAN_13, 3, 1, 0}, Case{BF_EAN_13, 5, 1, -1}, Case{BF_EAN_13, 44, 6, 1},
          Case{BF_EAN_13, 45, 7, 0}, Case{BF_EAN_13, 50, 8, 1}, Case{BF_EAN_13, 91, 13, 0}, Case{BF_EAN_13, 94, 14, 1},
          Case{BF_EAN_8, 30, 4, 1}, Case{BF_EAN_8, 35, 5, 0}, Case{BF_EAN_8, 36, 6, 1}, Case{BF_EAN_8, 66, 10, 1},
          Case{BF_UPC_E, 2, 0, -1}, Case{BF_UPC_E, 45, 7, -1}, Case{{BF_UPC_E, true}, 5, 0, -1},
          Case{{BF_UPC_E, true}, 47, 6, -1}, Case{{BF_UPC_E, true}, 48, 7, -1}}) {
        EXPECT_EQ(EanUpcSectionOfModule(c.module, c.layout), c.section) << c.layout.format << " " << c.module;
        EXPECT_EQ(ExpectedModuleColour(c.module, c.layout), c.colour) << c.layout.format << " " << c.module;
    }
}

TEST(EanUpcLayout, SectionsCoverTheSymbolWithoutGaps) {
    for (const EanUpcLayout& layout : {EanUpcLayout(BF_EAN_13), {BF_EAN_8}, {BF_UPC_E}, {BF_UPC_E, true}}) {
        // The first module not covered yet; a gap or an overlap makes the next range begin
        // elsewhere.
        int next = 0;
        for (int section = 0; section < EanUpcSectionCount(layout.format); ++section) {
            const ModuleRange range = EanUpcSectionModuleRange(section, layout);
            EXPECT_EQ(range.first, next);
            EXPECT_EQ(EanUpcSectionOfModule(range.first, layout), section);
            EXPECT_EQ(EanUpcSectionOfModule(range.last, layout), section);
            next = range.last + 1;
        }
        EXPECT_EQ(next, ModuleCountOfFormat(layout.format));
    }
}

}  // namespace
}  // namespace orvane::lvx
