/*
 * Draws synthetic ink whose border is known to the pixel, lays a zone or a free line over it, runs
 * an adjuster and checks where the edge ends up. The checkerboard serves the edge searches,
 * starting inside the code, on its frame or off the image. The rows of bars with chosen widths
 * serve the measurement of the module size between two opposite edges. The adjusters move the
 * edges held by the edge set, so a test reads its results there or from the zone.
 */
#include "main/lvx_barcodezoneformatdetection/edges/small_step_adjuster.h"

#include <gtest/gtest.h>

#include <opencv2/imgproc.hpp>

#include "main/lvx_barcodezoneformatdetection/edges/large_distance_adjuster.h"
#include "settings/mode_values.h"
#include "testing/binary_picture.h"

namespace orvane::lvx {
namespace {

using namespace orvane::testing;

// The code covers pixels 50 to 149 both ways, which leaves 50 blank pixels on each side to
// overshoot into.
constexpr int kSize = 200;
const cv::Rect kCode(50, 50, 100, 100);

OVRef<OVMatrix> DrawCheckerboard(int cell, bool hasFrame) {
    cv::Mat ink = cv::Mat::zeros(kSize, kSize, CV_8U);
    for (int y = 0; y < kCode.height; ++y) {
        for (int x = 0; x < kCode.width; ++x) {
            ink.at<uchar>(kCode.y + y, kCode.x + x) = (x / cell + y / cell) % 2 == 0 ? 255 : 0;
        }
    }
    // The frame is centred on the outline: with cells of 5 it inks about two pixels beyond the
    // code.
    if (hasFrame) cv::rectangle(ink, kCode, 255, cell);
    return BinaryImage(ink);
}

LVX_CodeArea MakeArea(const cv::Rect& rect) {
    LVX_CodeArea area(kSize, kSize);
    // Corners are inclusive and run clockwise from the top left: a rect at 80 of width 40 ends at
    // 119, so edge 0 is the top and edge 1 the right side.
    const int right = rect.x + rect.width - 1, bottom = rect.y + rect.height - 1;
    area.SetVertices({{{rect.x, rect.y}, {right, rect.y}, {right, bottom}, {rect.x, bottom}}});
    area.formats.groups = BFG_AZTEC;
    return area;
}

TEST(SmallStepAdjuster, WalksOutToTheBorder) {
    const OVRef<OVMatrix> image = DrawCheckerboard(5, false);
    // A size of -1 stands for an unknown module; the search has to reach the border without it
    // too.
    for (float moduleSize : {-1.0f, 5.0f}) {
        LVX_CodeArea area = MakeArea({80, 80, 40, 40});  // six modules inside on each side
        area.moduleSize = moduleSize;
        CodeAreaEdgeSet edges(&area);
        SmallStepBoundAdjuster adjuster(&edges, image.get());
        // From 80 out to 50 and from 119 out to 149 are both 30 pixels.
        for (int i = 0; i < 4; ++i) EXPECT_NEAR(adjuster.AdjustEdge(i, 4, 4), 30, 1) << i;
        area.InitQuad();
        EXPECT_NEAR(area.GetVertices()[0].x, kCode.x, 1);
        EXPECT_NEAR(area.GetVertices()[2].y, kCode.y + kCode.height - 1, 1);
        EXPECT_GT(area.edgeBounds[0].score, 0);
        EXPECT_GT(area.edgeBounds[0].confidence, 0.9f);
    }
}

TEST(SmallStepAdjuster, StopsAtTheGivenDistance) {
    const OVRef<OVMatrix> image = DrawCheckerboard(5, false);
    LVX_CodeArea area = MakeArea({80, 80, 40, 40});
    area.moduleSize = 5;
    CodeAreaEdgeSet edges(&area);
    SmallStepBoundAdjuster adjuster(&edges, image.get());
    // The border is 30 pixels away, so the limit of 10 has to end the search; one step of 2 may
    // pass it before it is noticed, hence 12.
    const int moved = adjuster.SearchBoundLine(area.GetEdges()[0], 0, 2, 10);
    EXPECT_LE(moved, 12);
}

TEST(SmallStepAdjuster, AFreeLineNeedsNoZone) {
    const OVRef<OVMatrix> image = DrawCheckerboard(5, true);
    const OV_LineSegmentEnhanced line({55, 58}, {145, 58});
    CodeAreaEdgeSet edges(line, 0);
    SmallStepBoundAdjuster adjuster(&edges, image.get());
    adjuster.SearchBoundLine(line, 0, 2);
    EXPECT_NEAR(edges.GetEdges()[0].GetStartPoint().y, kCode.y - 2, 2);  // half of the frame lies outside
    EXPECT_EQ(edges.edgeBounds[0].status, 1);
}

// Neither the solid edge of a DataMatrix nor the stop pattern of a PDF417 code asks for more than the line.
TEST(SmallStepAdjuster, AFreeLineMayHaveAFormat) {
    const OVRef<OVMatrix> image = DrawCheckerboard(5, true);
    const OV_LineSegmentEnhanced line({50, 52}, {150, 52});
    for (uint32_t group : {BFG_DATAMATRIX, BFG_PDF417}) {
        // The search moves the line held by the set, so each format needs a fresh one.
        CodeAreaEdgeSet edges(line, 0);
        edges.formats.groups = group;
        LargeDisExtendBdAdjuster adjuster(&edges, image.get());
        adjuster.InitExtension(false);
        adjuster.SearchBoundLine(line, 0, 2);
        EXPECT_NEAR(edges.GetEdges()[0].GetStartPoint().y, kCode.y, 3) << group;
    }
}

TEST(SmallStepAdjuster, EdgesOutsideOfTheImageStay) {
    const OVRef<OVMatrix> image = DrawCheckerboard(5, false);
    struct Case {
        OVPoint_<int> start, end;
        uint32_t side;
    };
    // In turn a line left of the image, one beyond its lower right corner and one without length.
    for (const Case& c : {Case{{-20, 10}, {-5, 10}, 0}, Case{{kSize + 5, kSize + 5}, {kSize + 50, kSize + 5}, 1},
                          Case{{3, 3}, {3, 3}, 2}}) {
        const OV_LineSegmentEnhanced line(c.start, c.end);
        CodeAreaEdgeSet edges(line, c.side);
        SmallStepBoundAdjuster adjuster(&edges, image.get());
        // A distance of 0 could also mean a border found on the spot, so the edge and its status
        // are checked as well.
        EXPECT_EQ(adjuster.SearchBoundLine(line, 0, 3), 0);
        EXPECT_EQ(edges.GetEdges()[0], static_cast<const OV_LineSegment&>(line));
        EXPECT_EQ(edges.edgeBounds[0].status, 0);
    }
}

TEST(LinearModuleSize, IsAHighQuantileOfTheRuns) {
    struct Case {
        const char* name;
        std::vector<int> widths;  // of bars and spaces in turn, the first a bar
        float expected;
        int mode;
    };
    // Without the last run, 9, 5, 4, 3 gives the second widest, 5, while 9, 6, 4 gives the
    // narrowest, 4. A single colour leaves no run to measure.
    for (const Case& c : std::vector<Case>{
             // The last run of each line is cut off by the edge: it never counts.
             {"three lines with four runs", {9, 5, 4, 3, 2}, 5, LM_LINES},
             {"three lines with three runs", {9, 6, 4, 2}, 4, LM_LINES},
             {"the same found as a texture", {9, 6, 4, 2}, 0, LM_STATISTICS},
             {"one colour", {30}, -1, LM_LINES},
             {"one colour found as a texture", {30}, 0, LM_STATISTICS},
         }) {
        int width = 0;
        cv::Mat ink = cv::Mat::zeros(40, 60, CV_8U);
        for (size_t i = 0; i < c.widths.size(); ++i) {
            if (i % 2 == 0) ink(cv::Rect(10 + width, 0, c.widths[i], 40)).setTo(255);
            width += c.widths[i];
        }
        const OVRef<OVMatrix> image = BinaryImage(ink);
        LVX_CodeArea area(60, 40);
        // The bars begin at x = 10, so this is the last pixel of the last run: widths adding up to
        // 23 end at 32.
        const int right = 9 + width;
        area.SetVertices({{{10, 5}, {right, 5}, {right, 35}, {10, 35}}});
        area.localizationMode = c.mode;
        CodeAreaEdgeSet edges(&area);
        EXPECT_EQ(BdAdjusterBase(&edges, image.get()).CalcSimilar1DModuleSize(1, 3), c.expected) << c.name;
    }
}

TEST(LinearModuleSize, EdgesFarOutsideOfTheImageAreNotMeasured) {
    const OVRef<OVMatrix> image = DrawCheckerboard(5, false);
    // It fits an int, but twice its value does not.
    constexpr int kFar = 1 << 30;
    for (int x : {kFar, -kFar}) {
        LVX_CodeArea area = MakeArea({60, 60, 80, 80});
        area.GetEdges()[1] = {{x, 60}, {x + 1, 140}};
        CodeAreaEdgeSet edges(&area);
        // Both 0 and -1 say that nothing was measured.
        EXPECT_LE(BdAdjusterBase(&edges, image.get()).CalcSimilar1DModuleSize(1, 3), 0);
    }
}

}  // namespace
}  // namespace orvane::lvx
