#include "localization/shapes/zone_locator_base.h"

#include <gtest/gtest.h>

namespace orvane::lvx {
namespace {

using Locator = LVXBarcodeZoneLocatorBase;
using Clusters = std::vector<std::pair<int, int>>;

std::vector<GroupMember> MembersWithGaps(const std::vector<float>& gaps) {
    std::vector<GroupMember> members(gaps.size() + 1);
    for (size_t i = 0; i < members.size(); ++i) {
        members[i].index = 100 + static_cast<int>(i);
        members[i].offset = i < gaps.size() ? gaps[i] : FLT_MAX;
    }
    return members;
}

TEST(BarClusters, BreakAtWideGaps) {
    struct Case {
        const char* name;
        std::vector<float> gaps;
        bool blockMembers;
        Clusters clusters;
        int clusterOfThird;
    };
    for (const Case& c : {
             Case{"wide gap", {1, 1, 1, 9, 1, 1, 1, 1, 1, 1, 1}, true, {{4, 11}, {0, 3}}, 1},
             Case{"narrow gap is bridged", {1, 1, 1, 6, 1, 1, 1, 1, 1, 1, 1}, true, {{0, 11}}, 0},
             Case{"four lines are no code", {1, 1, 1, 6, 1, 1, 1, 1, 1, 1, 1}, false, {{4, 11}}, -1},
             Case{"codes on both sides", {1, 1, 9, 1, 1, 1, 1, 9, 1, 1, 6, 1, 1}, true, {{3, 7}, {0, 2}, {8, 13}}, 1},
             Case{"no gap", {1, 1, 1, 1}, true, {{0, 4}}, 0},
         }) {
        Clusters clusters;
        EXPECT_EQ(Locator::LocatorGroupLines(MembersWithGaps(c.gaps), clusters, 102, 4, c.blockMembers),
                  c.clusterOfThird)
            << c.name;
        EXPECT_EQ(clusters, c.clusters) << c.name;
    }
}

// Upright bars, ten pixels apart, all starting at the top.
std::vector<CodeConnBlock> BarsOfHeights(const std::vector<int>& heights) {
    std::vector<CodeConnBlock> blocks(heights.size());
    for (size_t i = 0; i < heights.size(); ++i) {
        const int x = static_cast<int>(i) * 10;
        blocks[i].vertices = {{{x, 0}, {x + 4, 0}, {x + 4, heights[i]}, {x, heights[i]}}};
        blocks[i].longSide = heights[i];
    }
    return blocks;
}

TEST(BarGroupAxis, LeavesOutBarsOfAnotherHeight) {
    struct Case {
        const char* name;
        std::vector<int> heights;
        OVPoint_<int> start, end;
    };
    for (const Case& c : {
             Case{"nearly equal ends", {100, 60, 60, 60, 60, 105}, {4, 50}, {54, 52}},
             Case{"one long bar in front", {90, 60, 60, 60, 60, 60, 60, 60, 60}, {14, 30}, {84, 30}},
             Case{"two bars", {100, 140}, {4, 50}, {14, 70}},
             Case{"no common height: an inner bar like the other end",
                  {200, 60, 100, 30, 140, 170, 100},
                  {24, 50},
                  {64, 50}},
         }) {
        const std::vector<CodeConnBlock> blocks = BarsOfHeights(c.heights);
        std::vector<GroupMember> members(blocks.size());
        for (size_t i = 0; i < members.size(); ++i) members[i].index = static_cast<int>(i);
        const OVPoint_<int> left(-100, 0);
        const auto sideOf = [&](size_t i) {
            return OV_LineSegmentEnhanced(blocks[i].vertices[1], blocks[i].vertices[2]);
        };
        OV_LineSegment axis;
        const int last = static_cast<int>(blocks.size()) - 1;
        Locator::LocatorBuildQuadLines(axis, sideOf(0), sideOf(last), {members, 0, last, nullptr, &blocks, left});
        EXPECT_EQ(axis.GetVertex(0), c.start) << c.name;
        EXPECT_EQ(axis.GetVertex(1), c.end) << c.name;
    }
}

TEST(EndLines, MoveOntoTheShorterSideAndRunOppositeWays) {
    const OV_LineSegmentEnhanced tall({0, 0}, {0, 100}), low({200, 20}, {200, 80}), middle({0, 50}, {200, 52});
    OV_LineSegmentEnhanced top({0, 0}, {200, 0}), bottom({200, 100}, {0, 100});
    Locator::LocatorRotateLines(tall, top, bottom, tall, low, middle);
    EXPECT_EQ(top.GetAngle(180), middle.GetAngle(180));
    EXPECT_EQ(bottom.GetAngle(180), middle.GetAngle(180));
    EXPECT_EQ((top.GetAngle(360) - bottom.GetAngle(360) + 360) % 360, 180);
    EXPECT_NEAR(top.CalcDistanceToPoint({200, 20}), 0, 1);
    EXPECT_NEAR(bottom.CalcDistanceToPoint({200, 80}), 0, 1);
}

TEST(StackedCodePatterns, AreToldByTheirBars) {
    struct Case {
        const char* name;
        int start, stop, microStart, microStop;
        uint32_t groups, judged;
        int confidence;
        bool startFound, stopFound;
    };
    constexpr uint32_t kBoth = BFG_PDF417 | BFG_MICRO_PDF417;
    for (const Case& c : {
             Case{"PDF417", 4, 5, 0, 0, BFG_PDF417, BFG_PDF417, 100, true, true},
             Case{"PDF417 with a bar too many", 4, 6, 0, 0, BFG_PDF417, BFG_PDF417, 90, true, true},
             Case{"start of PDF417", 5, 0, 0, 0, BFG_PDF417, BFG_PDF417, 70, true, false},
             Case{"stop of PDF417", 0, 5, 0, 0, BFG_PDF417, BFG_PDF417, 80, false, true},
             Case{"MicroPDF417", 3, 4, 3, 1, BFG_MICRO_PDF417, BFG_MICRO_PDF417, 100, true, true},
             Case{"undecided", 4, 0, 1, 1, kBoth, BFG_MICRO_PDF417, 65, false, false},
         }) {
        LVX_CodeArea area(100, 100);
        Locator::LocatorLineDistances({c.start, c.microStart}, {c.stop, c.microStop}, area);
        EXPECT_TRUE(area.formats.IsFormat(c.groups)) << c.name;
        EXPECT_EQ(area.formats.GetConfidence(c.judged), c.confidence) << c.name;
        EXPECT_EQ(area.pdf417.startFound, c.startFound) << c.name;
        EXPECT_EQ(area.pdf417.stopFound, c.stopFound) << c.name;
    }
}

TEST(StackedCodePatterns, GiveTheModuleWidth) {
    CodeConnBlock start, stop;
    start.vertices = {{{0, 0}, {28, 0}, {28, 90}, {0, 90}}};
    stop.vertices = {{{100, 0}, {118, 0}, {118, 90}, {100, 90}}};
    const OV_LineSegmentEnhanced startLine({28, 0}, {28, 90}), stopLine({100, 0}, {100, 90});
    LVX_CodeArea area(200, 100);
    Locator::LocatorLineDistances({4, 0, &start, &startLine}, {5, 0, &stop, &stopLine}, area);
    EXPECT_FLOAT_EQ(area.pdf417.minCodewordWidth, 1);
    EXPECT_FLOAT_EQ(area.pdf417.maxCodewordWidth, 2);

    start.vertices = {{{13, 0}, {28, 0}, {28, 90}, {13, 90}}};
    LVX_CodeArea undecided(200, 100);
    Locator::LocatorLineDistances({3, 0, &start, &startLine}, {4, 0, &stop, &stopLine}, undecided);
    EXPECT_NEAR(undecided.moduleSize, (15 / 9. + 18 / 11.) / 2, 0.01);
}

}  // namespace
}  // namespace orvane::lvx
