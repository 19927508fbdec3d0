#include "deblur/eanupc/eanupc_layout.h"

#include <gtest/gtest.h>

#include "settings/barcode_format.h"

namespace orvane::lvx {
namespace {

TEST(EanUpcLayout, ModulesLieInTheirSectionsWithTheirColours) {
    struct Case {
        uint64_t format;
        int module, section, colour;
    };
    for (const Case& c :
         {Case{BF_EAN_13, 0, 0, 1}, Case{BF_EAN_13, 3, 1, 0}, Case{BF_EAN_13, 5, 1, -1}, Case{BF_EAN_13, 44, 6, 1},
          Case{BF_EAN_13, 45, 7, 0}, Case{BF_EAN_13, 50, 8, 1}, Case{BF_EAN_13, 91, 13, 0}, Case{BF_EAN_13, 94, 14, 1},
          Case{BF_EAN_8, 30, 4, 1}, Case{BF_EAN_8, 35, 5, 0}, Case{BF_EAN_8, 36, 6, 1}, Case{BF_EAN_8, 66, 10, 1}}) {
        EXPECT_EQ(EanUpcSectionOfModule(c.module, c.format), c.section) << c.format << " " << c.module;
        EXPECT_EQ(ExpectedModuleColour(c.module, c.format), c.colour) << c.format << " " << c.module;
    }
}

TEST(EanUpcLayout, SectionsCoverTheSymbolWithoutGaps) {
    for (uint64_t format : {BF_EAN_13, BF_EAN_8}) {
        int next = 0;
        for (int section = 0; section < EanUpcSectionCount(format); ++section) {
            const ModuleRange range = EanUpcSectionModuleRange(section, format);
            EXPECT_EQ(range.first, next);
            EXPECT_EQ(EanUpcSectionOfModule(range.first, format), section);
            EXPECT_EQ(EanUpcSectionOfModule(range.last, format), section);
            next = range.last + 1;
        }
        EXPECT_EQ(next, ModuleCountOfFormat(format));
    }
}

}  // namespace
}  // namespace orvane::lvx
