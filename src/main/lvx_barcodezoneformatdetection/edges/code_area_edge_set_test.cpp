/*
 * Checks how the sides of a quad are told from its position in the image, and how far an area is
 * turned for each format. The first test compares side codes for upright and rotated quads. The
 * second runs a table of cases: each prepares an area with finders, solid edges or a reading
 * direction, normalizes it once, and checks that vertices, snapshot, side codes and edge states
 * have all turned by the same amount.
 */
#include "main/lvx_barcodezoneformatdetection/edges/code_area_edge_set.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>

namespace orvane::lvx {
namespace {

using SideCodes = std::array<uint32_t, 4>;

SideCodes SidesOf(const OVQuadPoints& vertices) {
    SideCodes sides;
    FindReferenceVertex(OV_Quad(vertices).GetEdges(), sides.data());
    return sides;
}

TEST(EdgeSides, FollowTheImage) {
    EXPECT_EQ(SidesOf({{{10, 10}, {50, 10}, {50, 30}, {10, 30}}}), (SideCodes{0, 3, 1, 2}));
    EXPECT_EQ(SidesOf({{{50, 10}, {50, 30}, {10, 30}, {10, 10}}}), (SideCodes{3, 1, 2, 0})) << "from the top right";
    EXPECT_EQ(SidesOf({{{10, 20}, {50, 10}, {55, 30}, {15, 40}}}), (SideCodes{0, 3, 1, 2})) << "turned to the left";
    EXPECT_EQ(SidesOf({{{15, 10}, {55, 20}, {50, 40}, {10, 30}}}), (SideCodes{0, 3, 1, 2})) << "turned to the right";
    // At the topmost vertex (30, 10) the edge to (45, 40) has a steepness of 2 and the one from
    // (5, 20) has 0.4, so the flatter edge 3 is the top.
    EXPECT_EQ(SidesOf({{{30, 10}, {45, 40}, {20, 50}, {5, 20}}}), (SideCodes{3, 1, 2, 0})) << "nearly upright";
}

TEST(VertexOrder, IsWhatTheFormatsDecodersExpect) {
    struct Case {
        const char* name;
        uint32_t group;
        std::function<void(LVX_CodeArea&)> prepare;
        int turn;
    };
    // Corners that aren't listed keep their initial score, and the cases count on that being below
    // 0, which means missing.
    const auto presentFinders = [](std::vector<int> corners) {
        return [=](LVX_CodeArea& area) {
            area.formats.confirmedGroups = BFG_QR;
            for (int corner : corners) area.finderPatterns[corner].score = 90;
        };
    };
    const auto solidEdges = [](std::vector<int> edges) {
        return [=](LVX_CodeArea& area) {
            for (int edge : edges) area.edgeStates[edge].status = DMES_SOLID;
        };
    };
    const auto direction = [](ReadingDirection state, bool isReversed) {
        return [=](LVX_CodeArea& area) {
            area.directionState = state;
            area.pdf417.reversed = isReversed;
        };
    };
    // The turn is the old index of the vertex that comes first afterwards. The unconfirmed QR area
    // has its first missing finder at 1 and would turn by 3 if its scores were used.
    for (const Case& c : std::vector<Case>{
             {"QR without the last finder", BFG_QR, presentFinders({0, 1, 2}), 1},
             {"QR without the second finder", BFG_QR, presentFinders({0, 2, 3}), 3},
             {"QR with four finders", BFG_QR, presentFinders({0, 1, 2, 3}), 2},
             {"QR not confirmed", BFG_QR, [](LVX_CodeArea& area) { area.finderPatterns[0].score = 90; }, 0},
             {"linear along edge 1", BFG_LINEAR, direction(RD_ALONG_SECOND_EDGE, false), 1},
             {"linear along edge 0", BFG_LINEAR, direction(RD_ALONG_FIRST_EDGE, false), 0},
             {"PDF417 along edge 1", BFG_PDF417, direction(RD_ALONG_SECOND_EDGE, false), 1},
             {"PDF417 against edge 1", BFG_PDF417, direction(RD_ALONG_SECOND_EDGE, true), 3},
             {"PDF417 against edge 0", BFG_PDF417, direction(RD_ALONG_FIRST_EDGE, true), 2},
             {"DataMatrix, solid 0 and 3", BFG_DATAMATRIX, solidEdges({0, 3}), 1},
             {"DataMatrix, solid 0 and 1", BFG_DATAMATRIX, solidEdges({0, 1}), 2},
             {"DataMatrix, solid 1 and 2", BFG_DATAMATRIX, solidEdges({1, 2}), 3},
             {"DataMatrix, three solid edges", BFG_DATAMATRIX, solidEdges({1, 2, 3}), 0},
         }) {
        LVX_CodeArea area(200, 200);
        // The sides are parallel to the axes, so each quarter turn adds exactly 90 to the expected
        // angle.
        const OVQuadPoints vertices = {{{20, 20}, {120, 20}, {120, 100}, {20, 100}}};
        area.SetVertices(vertices);
        area.formats.groups = c.group;
        c.prepare(area);
        // Marks each edge state with its old index, so that the value found in slot 0 later tells
        // how far the states were turned.
        for (int i = 0; i < 4; ++i) area.edgeStates[i].moduleSize = static_cast<float>(i);
        area.edgeBounds[0].status = 1;

        CodeAreaEdgeSet set(&area);
        set.NormalizeVertexOrder();
        EXPECT_EQ(area.GetVertices()[0], vertices[c.turn]) << c.name;
        EXPECT_EQ(set.snapshotEdges, area.GetEdges()) << c.name;
        // The top edge was edge 0 and moves back by the turn: after a turn of 1 it is edge 3.
        EXPECT_EQ(set.sideCodes[(4 - c.turn) % 4], 0u) << c.name;
        EXPECT_EQ(area.edgeStates[0].moduleSize, c.turn) << c.name;
        EXPECT_EQ(area.edgeBounds[0].status, 1) << c.name << ": these stay";
        // Some cases without a turn return before the angle is set, so it is checked only after a
        // real turn.
        EXPECT_TRUE(c.turn == 0 || area.angle == c.turn * 90) << c.name;
    }
}

}  // namespace
}  // namespace orvane::lvx
