/*
 * Checks AnalyzeStackedColumns on drawn groups of edges. Edges turns a list of gaps into vertical
 * lines of a line set and into group members that refer to them by index, and Analyze passes both
 * on with a seed of the wanted length. The two kinds of edges alternate unless a test changes the
 * members itself.
 */
#include "localization/locators/scans/stacked_columns.h"

#include <gtest/gtest.h>

#include <cfloat>

namespace orvane::lvx {
namespace {

struct Edges {
    explicit Edges(const std::vector<float>& gaps)
        : lineSet(MakeOVRefOfObject<OVContourImgBase>(MakeOVRefOfObject<OVMatrix>(200, 400, OVMatrix::k8U, 0, false))) {
        for (size_t i = 0; i <= gaps.size(); ++i) {
            OV_ContourLine line;
            line.SetVertices({static_cast<int>(span), 0}, {static_cast<int>(span), 199});
            lineSet.GetLinesVec().push_back(line);
            // Two gaps make three members: {40, 40} gives edges at 0, 40 and 80 and a span of 80.
            // The last edge has no neighbour, so its gap is FLT_MAX.
            members.push_back({static_cast<int>(i), i < gaps.size() ? gaps[i] : FLT_MAX, i % 2 == 0, false, -1});
            if (i < gaps.size()) span += gaps[i];
        }
    }
    StackedColumns Analyze(int seedLength) {
        const LVXBarcodeZoneLocatorBase locator(nullptr, &lineSet);
        return AnalyzeStackedColumns(locator, members, span, OV_LineSegmentEnhanced({0, 0}, {0, seedLength}));
    }

    OVImgLineSet lineSet;
    std::vector<GroupMember> members;  // edges of both kinds take turns
    float span = 0;
};

TEST(StackedColumns, AreLongEdgesAtEqualWideDistances) {
    struct Case {
        const char* name;
        std::vector<float> gaps;
        int seedLength;
        bool isFound;
    };
    for (const Case& c : std::vector<Case>{
             {"two stretches", {40, 40}, 100, false},
             {"edges of both kinds", {40, 40, 40, 40, 40}, 100, false},
         }) {
        EXPECT_EQ(Edges(c.gaps).Analyze(c.seedLength).isFound, c.isFound) << c.name;
    }
    // Narrow stretches are dropped before the wide ones among them are looked at.
    const std::vector<float> many{1, 1, 1, 1, 1, 1, 1, 1, 21, 17, 21, 17, 21, 1, 1, 1, 1, 1, 1, 1, 1};
    // The 21 gaps make 22 members, so an index within the group stays below 22.
    EXPECT_LT(Edges(many).Analyze(200).last, int(many.size()) + 1);

    // These gaps were refused above with mixed kinds; with one kind for the six edges they are
    // found.
    Edges columns({40, 40, 40, 40, 40});
    for (GroupMember& member : columns.members) member.sameDirection = true;
    const StackedColumns found = columns.Analyze(100);
    EXPECT_TRUE(found.isFound);
    EXPECT_FALSE(found.isReversed);
    EXPECT_EQ(found.first, 0);
    EXPECT_EQ(found.last, 5);
    EXPECT_FLOAT_EQ(found.widest, 40);
}

}  // namespace
}  // namespace orvane::lvx
