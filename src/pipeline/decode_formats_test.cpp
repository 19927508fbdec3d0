#include "pipeline/decode_formats.h"

#include <gtest/gtest.h>

#include <climits>

#include "settings/barcode_format.h"
#include "settings/format_specification.h"
#include "settings/mode_values.h"

namespace orvane::lvx {
namespace {

OVRef<LVX_CodeArea> ZoneOf(uint32_t groups, int width, int height, int angle, float moduleSize) {
    auto area = MakeOVRefOfObject<LVX_CodeArea>(2000, 2000);
    area->SetVertices({{{0, 0}, {width, 0}, {width, height}, {0, height}}});
    area->formats.AddFormats(groups);
    area->angle = angle;
    area->moduleSize = moduleSize;
    return area;
}

LVX_BarcodeFormatSpecification SpecificationFor(uint64_t formats) {
    LVX_BarcodeFormatSpecification specification;
    specification.barcodeFormatIds.SetBarcodeFormats(formats);
    return specification;
}

TEST(SelectDecodeFormats, GroupsAndRequestDecideTogether) {
    struct Case {
        const char* name;
        uint32_t groups;
        uint64_t requested, selected;
    };
    const uint64_t kNotCode39Extended = BF_ALL & ~uint64_t(BF_CODE_39_EXTENDED);
    for (const Case& c : {
             Case{"linear or DataBar", BFG_LINEAR | BFG_DATABAR, BF_ONED | BF_GS1_DATABAR | BF_QR_CODE,
                  BF_ONED | BF_GS1_DATABAR},
             Case{"rarer ones in a zone that may be DataBar", BFG_LINEAR | BFG_DATABAR,
                  BF_CODE_32 | BF_MATRIX_25 | BF_TELEPEN | BF_PHARMACODE_ONE_TRACK,
                  BF_CODE_32 | BF_MATRIX_25 | BF_TELEPEN | BF_PHARMACODE_ONE_TRACK},
             Case{"linear", BFG_LINEAR, BF_CODE_128 | BF_TELEPEN | BF_QR_CODE, BF_CODE_128 | BF_TELEPEN},
             Case{"formats only a request names", BFG_LINEAR, BF_PHARMACODE_ONE_TRACK | BF_NONSTANDARD_BARCODE,
                  BF_PHARMACODE_ONE_TRACK | BF_NONSTANDARD_BARCODE},
             Case{"no own patterns where it may be DataBar", BFG_LINEAR | BFG_DATABAR,
                  BF_CODE_39 | BF_NONSTANDARD_BARCODE, BF_CODE_39},
             Case{"surest group of several", BFG_QR | BFG_MICRO_QR, BF_ALL, BF_MICRO_QR},
             Case{"composites widen the request", BFG_PDF417, BF_GS1_COMPOSITE, BF_PDF417},
             Case{"but not by the other Code 39", BFG_LINEAR, BF_GS1_COMPOSITE | BF_CODE_39,
                  (BF_ONED & kNotCode39Extended) | BF_GS1_DATABAR_LIMITED},
             Case{"undecided", BFG_LINEAR_UNDECIDED, BF_ALL, 0},
         }) {
        uint64_t formats = 1;
        EXPECT_EQ(SelectDecodeFormats(ZoneOf(c.groups, 100, 100, 0, 4), {}, &formats, c.requested), c.selected != 0)
            << c.name;
        EXPECT_EQ(formats, c.selected) << c.name;
    }
}

TEST(SelectDecodeFormats, SpecificationsRuleOutAnglesAndSizes) {
    LVX_BarcodeFormatSpecification angles = SpecificationFor(BF_QR_CODE);
    angles.barcodeAngleRangeArray.emplace_back(0, 10, std::pair{0, 360});
    LVX_BarcodeFormatSpecification widths = SpecificationFor(BF_QR_CODE);
    widths.barcodeWidthRangeArray.emplace_back(100, 200, std::pair{0, INT_MAX});
    LVX_BarcodeFormatSpecification ratios = SpecificationFor(BF_QR_CODE);
    ratios.widthToHeightRatioBounds = {{0.8f, 1.25f}};
    LVX_BarcodeFormatSpecification unrelated = SpecificationFor(BF_AZTEC);
    unrelated.barcodeAngleRangeArray.emplace_back(90, 90, std::pair{0, 360});
    struct Case {
        const char* name;
        LVX_BarcodeFormatSpecification* specification;
        int width, height, angle;
        bool selected;
    };
    for (const Case& c : {
             Case{"angle within the tolerance", &angles, 100, 100, 13, true},
             Case{"angle beyond it", &angles, 100, 100, 14, false},
             Case{"angle within it on the other side of 0", &angles, 100, 100, 357, true},
             Case{"angle beyond it there", &angles, 100, 100, 356, false},
             Case{"width within five modules", &widths, 60, 60, 0, true},
             Case{"width beyond them", &widths, 49, 49, 0, false},
             Case{"square enough", &ratios, 125, 100, 0, true},
             Case{"too wide", &ratios, 126, 100, 0, false},
             Case{"another format's limits", &unrelated, 100, 100, 0, true},
         }) {
        uint64_t formats = 0;
        EXPECT_EQ(
            SelectDecodeFormats(ZoneOf(BFG_QR, c.width, c.height, c.angle, 10), {c.specification}, &formats, BF_ALL),
            c.selected)
            << c.name;
    }

    uint64_t formats = 0;
    unrelated.barcodeFormatIds.SetBarcodeFormats(BF_CODE_128);
    EXPECT_TRUE(SelectDecodeFormats(ZoneOf(BFG_POSTAL, 100, 20, 0, 2), {&unrelated}, &formats, BF_ALL));
    EXPECT_EQ(formats, BF_POSTALCODE | BF_PHARMACODE_TWO_TRACK);
}

}  // namespace
}  // namespace orvane::lvx
