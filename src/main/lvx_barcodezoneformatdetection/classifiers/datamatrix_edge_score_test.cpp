/*
 * Checks the edge scores, the store of line scores and the search for pattern ends on a drawn
 * symbol whose geometry is known to the pixel. Each test draws the symbol and lays an area exactly
 * on its border, then moves lines or the area by known amounts and compares the outcome with the
 * drawing.
 */
#include "main/lvx_barcodezoneformatdetection/classifiers/datamatrix_edge_score.h"

#include <gtest/gtest.h>

#include "testing/binary_picture.h"

namespace orvane::lvx {
namespace {

using namespace orvane::testing;

constexpr int kModule = 5, kModules = 12, kMargin = 30;

OVRef<OVMatrix> DrawDataMatrix() { return DrawExactly(DrawSymbol({"71", "123456", {"--vers=2"}}), kModule, kMargin); }

// In the order of its detection: timing, timing, solid, solid.
LVX_CodeArea MakeArea(const OVMatrix& image) {
    // The last pixel is inclusive: 12 modules of 5 pixels after a margin of 30 cover 30 to 89.
    constexpr int kFirst = kMargin, kLast = kMargin + kModule * kModules - 1;
    LVX_CodeArea area(image.GetCols(), image.GetRows());
    area.SetVertices({{{kFirst, kFirst}, {kLast, kFirst}, {kLast, kLast}, {kFirst, kLast}}});
    area.formats.groups = BFG_DATAMATRIX;
    area.moduleSize = kModule;
    return area;
}

TEST(DataMatrixEdgeScore, TellsPatternsFromData) {
    const OVRef<OVMatrix> image = DrawDataMatrix();
    const LVX_CodeArea area = MakeArea(*image);
    constexpr uint32_t kSides[] = {0, 3, 1, 2};
    DataMatrixLineScores known;
    for (int edge = 0; edge < 4; ++edge) {
        // All probes of the test share `known`, so a line stored for one may serve the next.
        const auto probeInside = [&](int modules) {
            const OV_LineSegmentEnhanced line = area.GetTranslatedEdge(edge, QED_INWARD, modules * kModule);
            BdProbeLineWithNeighbour probe(line, kSides[edge], 2, image.get(), true);
            CalcDataMatrixEdgeScore(probe, edge, kModule, known);
            return probe;
        };
        const BdProbeLineWithNeighbour border = probeInside(0);
        EXPECT_GT(border.dataMatrixScore, 90) << edge;
        // Lines through data have no fixed score, so they are just compared with the border.
        EXPECT_LT(probeInside(3).dataMatrixScore, border.dataMatrixScore) << edge;
        const float moduleSize = IsDataMatrixTimingEdge(edge) ? kModule : -1;  // solid edges have none to measure
        EXPECT_NEAR(border.dataMatrixModuleSize, moduleSize, 0.5) << edge;
    }
}

TEST(DataMatrixEdgeScore, LinesThatAreMetAgainKeepTheirScores) {
    const OVRef<OVMatrix> image = DrawDataMatrix();
    const LVX_CodeArea area = MakeArea(*image);
    constexpr uint32_t kSides[] = {0, 3, 1, 2};
    DataMatrixLineScores known;
    for (int edge = 0; edge < 4; ++edge) {
        for (int step = 0; step < 60; ++step) {
            // Twelve shifts for each of five tilts: step 25 is 1 pixel inward with the end moved
            // by 2. Neighbouring probes thus share lines, while the small store has to drop old
            // ones.
            const int inward = step % 12, turned = step / 12;
            const OV_LineSegmentEnhanced line = area.GetTranslatedEdge(edge, QED_INWARD, inward);
            const OVPoint_<int> end = line.GetEndPoint();
            BdProbeLineWithNeighbour probe({line.GetStartPoint(), {end.x + turned, end.y + turned}}, kSides[edge], 2,
                                           image.get(), true);
            // Copied before the first call, because a probe that has a score isn't rated again.
            BdProbeLineWithNeighbour fresh = probe;
            // An empty store for each probe forces a new calculation to compare with.
            DataMatrixLineScores none;
            CalcDataMatrixEdgeScore(probe, edge, kModule, known);
            CalcDataMatrixEdgeScore(fresh, edge, kModule, none);
            EXPECT_EQ(probe.dataMatrixScore, fresh.dataMatrixScore) << edge << " " << inward << " " << turned;
            EXPECT_EQ(probe.dataMatrixModuleSize, fresh.dataMatrixModuleSize) << edge << " " << inward << " " << turned;
        }
    }
}

TEST(DataMatrixEdgeScore, FindsWherePatternsEnd) {
    const OVRef<OVMatrix> image = DrawDataMatrix();
    const LVX_CodeArea area = MakeArea(*image);
    constexpr int kFirst = kMargin + 2, kLast = kMargin + kModule * kModules - 1;
    // Runs upward and 12 pixels past the symbol. That paper is longer than a module, so the end
    // must be found without lengthening the line.
    const OV_LineSegmentEnhanced left({kFirst, kLast}, {kFirst, kMargin - 12});  // the code lies to its right
    EXPECT_NEAR(FindDataMatrixSolidEdgeEnd(left, kModule, *image, 3).y, kMargin, 1);
    // Stops 18 pixels early, at 71; five added pixels lead to 76, still within the pattern.
    const OV_LineSegmentEnhanced top({kMargin, kMargin + 2}, {kLast - 18, kMargin + 2});
    EXPECT_LE(FindDataMatrixTimingEnd(top, kModule, *image).x, kLast);

    // An edge that lies on the pattern stays there.
    EXPECT_LT(std::abs(FindDataMatrixTimingOffset(area, *image, 0, 100).offset), kModule);

    // From three modules inside.
    LVX_CodeArea shrunk(area);
    // The edge now lies at 45 and the timing row covers 30 to 34, so offsets from 11 to 15 hit it.
    shrunk.SetVertices({{{kMargin, kMargin + 15}, {kLast, kMargin + 15}, {kLast, kLast}, {kMargin, kLast}}});
    const DataMatrixTimingOffset timing = FindDataMatrixTimingOffset(shrunk, *image, 0, 100);
    EXPECT_GE(timing.offset, 10);
    EXPECT_LE(timing.offset, 15);
    EXPECT_NEAR(timing.moduleSize, kModule, 1);
}

}  // namespace
}  // namespace orvane::lvx
