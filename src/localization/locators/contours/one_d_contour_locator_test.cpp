#include "localization/locators/contours/one_d_contour_locator.h"

#include <gtest/gtest.h>

#include <climits>
#include <set>
#include <string>

#include "settings/barcode_format.h"

namespace orvane::lvx {
namespace {

constexpr int kWidth = 1200, kHeight = 200;

CodeConnBlock MakeBar(int x, bool isMarked) {
    constexpr int kTop = 40, kLength = 120, kThickness = 6;
    CodeConnBlock bar;
    bar.vertices = {{{x, kTop}, {x + kThickness - 1, kTop}, {x + kThickness - 1, kTop + kLength}, {x, kTop + kLength}}};
    bar.centre = {x + kThickness / 2, kTop + kLength / 2};
    bar.longSide = kLength;
    bar.shortSide = kThickness;
    if (isMarked) bar.sideIndex = 3;
    return bar;
}

// How many bars each code has that a row is taken apart into. 'X': a bar with a marked side, ' ': paper, 'o': a bar
// that the row lacks.
std::multiset<size_t> CountBarsOfCodes(const std::string& row) {
    constexpr int kPitch = 12, kMargin = 20;
    OVContourImg contours(MakeOVRefOfObject<OVMatrix>(kHeight, kWidth, OVMatrix::k8U), INT_MAX, nullptr, 1);
    LVX_CodeArea zone(kWidth, kHeight);
    for (size_t i = 0; i < row.size(); ++i) {
        if (row[i] == ' ') continue;
        if (row[i] != 'o') zone.sourceBlocks.push_back(static_cast<int>(contours.linearPdf417Blocks.size()));
        contours.linearPdf417Blocks.push_back(MakeBar(kMargin + kPitch * static_cast<int>(i), row[i] == 'X'));
    }
    std::multiset<size_t> counts;
    for (const auto& code : LVX1DContourLocator(&contours, BF_ALL).SplitAtWideGaps(zone)) {
        counts.insert(code->sourceBlocks.size());
    }
    return counts;
}

TEST(OneDContourLocator, LeavesAddOnsWithTheirCodes) {
    struct Case {
        const char *name, *row;
        std::multiset<size_t> expected;
    };
    for (const Case& c : std::vector<Case>{
             {"two digits", "||||||||||||||||||||||  |||||||   ||||||||||||||||||||||", {29, 22}},
             {"blurred", "||||||||||||||||||||||  |||||X|   ||||||||||||||||||||||", {29, 22}},
             {"behind guard bars that are longer than its own",
              "||||||||||||||||||||||oo  |||||||   ||||||||||||||||||||",
              {29, 20}},
             {"nearer to the next codes",
              "||||||||||||||||||||||  ||||||| ||||||||||||||||||||||  ||||||| ||||||||||||||||||||||  |||||||",
              {29, 29, 29}},
             {"as many bars between the wide spaces of a code",
              "|||||||  ||| |||||||    ||||||||||||||||||||||",
              {17, 22}},
             {"PDF417 with as many blocks as five digits",
              "||||XXXX|||||  ||||XXXXXXX|||||   ||||XXXX|||||",
              {13, 13, 16}},
         }) {
        EXPECT_EQ(CountBarsOfCodes(c.row), c.expected) << c.name;
    }
}

}  // namespace
}  // namespace orvane::lvx
