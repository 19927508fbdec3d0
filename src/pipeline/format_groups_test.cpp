/*
 * Checks the index of a group, the way from formats to groups and back, and the stored
 * confidences, by small tables of masks and values.
 */
#include "pipeline/format_groups.h"

#include <gtest/gtest.h>

#include "settings/barcode_format.h"

namespace orvane::lvx {
namespace {

TEST(FormatGroups, LowestBitWithAnIndexNamesTheGroup) {
    // 0x28 has bits 3 and 5 set and gives 3; 0xC00 has bits 10 and 11 set and gives 10. The last
    // three masks match no table entry.
    for (const auto& [groups, index] : std::initializer_list<std::pair<uint32_t, int>>{
             {BFG_LINEAR, 0}, {0xC00, 10}, {0x28, 3}, {0x600, 9}, {BFG_LINEAR_UNDECIDED, -1}, {0x1000, -1}, {0, -1}}) {
        EXPECT_EQ(BarcodeFormatContainer::GetFormatIndex(groups), index) << groups;
    }
}

TEST(FormatGroups, PublicFormatsAndGroupsFollowEachOther) {
    struct Case {
        const char* name;
        uint64_t formats;
        uint32_t groups;
        uint64_t formatsOfGroups;
    };
    // 0x9 is bit 0 for linear and bit 3 for QR. BF_CODE_128 alone sets the linear bit, yet the way
    // back gives all of BF_ONED.
    for (const Case& c : {
             Case{"two groups", BF_QR_CODE | BF_CODE_128, 0x9, BF_QR_CODE | BF_ONED},
             Case{"no group", BF_PATCHCODE | BF_MATRIX_25, 0, 0},
             Case{"beyond 32 bits", BF_DOTCODE | BF_KIX, 0xA00, BF_DOTCODE | BF_POSTALCODE},
             Case{"linear and DataBar", BF_CODE_11 | BF_GS1_DATABAR_LIMITED, 0x21, 0x33FFFF},
         }) {
        // The container starts with a group that no case expects, so a bit left over from before
        // would show.
        BarcodeFormatContainer container(BFG_AZTEC);
        EXPECT_EQ(PublicFormatsToGroupMask(c.formats, container), c.groups) << c.name;
        EXPECT_TRUE(container.IsFormat(c.groups)) << c.name;
        // All bits are set beforehand, so the case without a group proves that 0 is written.
        uint64_t formats = ~uint64_t(0);
        GroupMaskToPublicFormats(container, &formats);
        EXPECT_EQ(formats, c.formatsOfGroups) << c.name;
    }
}

TEST(FormatGroups, UndecidedLinearHasNoConfidence) {
    BarcodeFormatContainer container;
    container.SetConfidence(BFG_LINEAR_UNDECIDED, 90);
    container.SetConfidence(BFG_DOTCODE, 80);
    EXPECT_EQ(container.GetConfidence(BFG_LINEAR_UNDECIDED), 0);
    EXPECT_EQ(container.GetConfidence(BFG_DOTCODE), 80);
    // The 90 mustn't land at index 0 either, which belongs to BFG_LINEAR.
    EXPECT_EQ(container.confidences[0], 0);
}

}  // namespace
}  // namespace orvane::lvx
