/*
 * Checks how a zone behaves when it is copied, reshaped and judged for perspective. The cases work
 * on hand-made quads, so each expected number can be worked out from the vertices.
 */
#include "pipeline/code_area.h"

#include <gtest/gtest.h>

namespace orvane::lvx {
namespace {

using Points = OVQuadPoints;

LVX_CodeArea AreaOf(const Points& vertices, uint32_t groups, int width = 1000, int height = 1000) {
    LVX_CodeArea area(width, height);
    area.SetVertices(vertices);
    area.formats.AddFormats(groups);
    return area;
}

TEST(CodeArea, CopiesStandAlone) {
    LVX_CodeArea area = AreaOf({{{10, 20}, {110, 20}, {110, 60}, {10, 60}}}, BFG_LINEAR);
    area.moduleSize = 2.5f;
    area.processedBy["task"] = true;
    EXPECT_EQ(area.ToText(), "(10,20) (110,20) (110,60) (10,60), 2.50, format 1");

    const OVRef<LVX_CodeArea> clone = area.Clone();
    EXPECT_EQ(clone->GetRefCount(), 1);
    EXPECT_TRUE(clone->IsProcessedBy("task"));
    EXPECT_FALSE(clone->IsProcessedBy("another"));
    EXPECT_EQ(clone->processedBy.size(), 1u);

    const OVRef<LVX_CodeArea> second = clone;
    // The contents are replaced in place while two references hold the object. The count must stay
    // 2 rather than take the temporary's, and the other holder must see the new format.
    AreaOf({{{1, 1}, {2, 1}, {2, 2}, {1, 2}}}, BFG_QR).AssignKeepRefCount(clone.get());
    EXPECT_EQ(clone->GetRefCount(), 2);
    EXPECT_TRUE(second->formats.IsFormat(BFG_QR));
}

TEST(CodeArea, LongestEdgeFollowsTheVertices) {
    // The first edge is a 3-4-5 triangle, 30 across and 40 down, so 50 long; the next is 10. The
    // second quad checks that no length from the old vertices survives.
    LVX_CodeArea area = AreaOf({{{0, 0}, {30, 40}, {30, 50}, {0, 10}}}, BFG_LINEAR);
    EXPECT_EQ(area.GetMaxEdgeLength(), 50);
    area.SetVertices({{{0, 0}, {20, 0}, {20, 5}, {0, 5}}});
    EXPECT_EQ(area.GetMaxEdgeLength(), 20);
}

TEST(CodeArea, MovedEdgesStayOnePixelInside) {
    LVX_CodeArea area = AreaOf({{{10, 10}, {90, 10}, {90, 40}, {10, 40}}}, BFG_QR, 100, 50);
    // The image is 100 wide: the right edge would go from 90 to 140 and stops at 98, the left from
    // 10 to -40 and stops at 1. The top edge moves freely from 10 to 15.
    area.TranslateEdge(1, QED_OUTWARD, 50);
    area.TranslateEdge(3, QED_OUTWARD, 50);
    area.TranslateEdge(0, QED_INWARD, 5);
    area.InitQuad();
    EXPECT_EQ(area.GetVertices(), (Points{{{1, 15}, {98, 15}, {98, 40}, {1, 40}}}));
    EXPECT_TRUE(area.IsInsideImage());
    area.SetVertices({{{0, 0}, {100, 0}, {99, 40}, {0, 40}}});
    EXPECT_FALSE(area.IsInsideImage());
}

TEST(CodeArea, PerspectiveIsWorthRectifying) {
    // The trapezoid has no right angle, its sides slanting by 30 over 100 rows. The third quad
    // keeps two right angles on its right side, which is enough to pass for DataMatrix but not for
    // a linear code.
    const Points square = {{{100, 100}, {200, 100}, {200, 200}, {100, 200}}};
    const Points trapezoid = {{{100, 100}, {200, 100}, {230, 200}, {70, 200}}};
    const Points oneSlantedSide = {{{100, 100}, {200, 100}, {200, 200}, {80, 200}}};
    struct Case {
        const char* name;
        const Points& vertices;
        uint32_t groups;
        bool distorted;
    };
    for (const Case& c : {
             Case{"upright DataMatrix", square, BFG_DATAMATRIX, false},
             Case{"tilted DataMatrix", trapezoid, BFG_DATAMATRIX, true},
             Case{"DataMatrix with two right angles", oneSlantedSide, BFG_DATAMATRIX, false},
             Case{"linear code with two right angles", oneSlantedSide, BFG_LINEAR, true},
             Case{"DataBar", trapezoid, BFG_DATABAR, false},
             Case{"MaxiCode", trapezoid, BFG_MAXICODE, false},
             Case{"postal code", trapezoid, BFG_POSTAL, false},
         }) {
        EXPECT_EQ(AreaOf(c.vertices, c.groups).CheckRectangular(), c.distorted) << c.name;
    }
}

}  // namespace
}  // namespace orvane::lvx
