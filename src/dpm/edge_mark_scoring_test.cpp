/*
 * Checks the scoring by marks from both ends. The first test draws dotted symbols at several
 * angles, starts the edges outside them and expects LocateEdges to bring each onto the border
 * marks. The second puts single lines across drawn shapes and checks the lenient test for a row
 * apart from the strict one.
 */
#include <gtest/gtest.h>

#include <opencv2/imgproc.hpp>

#include "dpm/code_area_standardizer.h"
#include "platform/base/ovquad.h"
#include "testing/dot_picture.h"
#include "testing/picture_matrix.h"

namespace orvane::lvx {
namespace {

using namespace testing;

// The row of marks nearest to the border, wherever the edges were before.
TEST(EdgeMarkScoring, EdgesMoveOntoTheOuterMarks) {
    std::mt19937 random(TestSeed(5));
    for (const double degrees : {0.0, 7.0, 90.0, 37.0}) {
        SCOPED_TRACE(degrees);
        const Look look{.modulePixels = 12, .degrees = degrees, .dark = 40, .light = 200};
        const DotPicture picture = MakeDotPicture(DrawSymbol({"71", "MARKS ALONE 42", {"--vers=5"}}), look, {}, random);
        const DotZone zone(picture, {}, 0, random);
        CodeAreaStandardizer standardizer(zone.binary, zone.grey, nullptr, zone.area);
        standardizer.darkMarks = false;
        standardizer.dotScale = float(zone.area->refinedBounds.peakMarkWidth);
        // Must precede LocateEdges, which fails for an edge without a positive module size.
        standardizer.InitEdgeModuleSizes();
        OV_Quad outside(zone.area->GetVertices());
        outside.ExpandQuad(10);
        std::vector<EdgeRecord> edges(4);
        for (int i = 0; i < 4; ++i) edges[i].line = outside.GetEdges()[i];
        // The measures can stay empty, since scoring by marks makes no use of contrast or module
        // counts.
        ASSERT_TRUE(standardizer.LocateEdges(edges, outside.GetCentralPoint(), {}, kAllEdges, EdgeScoring::kMarks));
        for (int i = 0; i < 4; ++i) {
            const OV_LineSegmentEnhanced& line = edges[i].line;
            const int inward = line.CalcPointPositionStatus(outside.GetCentralPoint());
            int onLine = 0;
            for (const OVPoint_<int>& mark : zone.area->refinedBounds.marks) {
                const double modulesOff = std::abs(line.CalcDistanceToPoint(mark)) / look.modulePixels;
                // For modules of 12 pixels, a mark counts as on the line when less than 3.6 pixels
                // away. The others must lie on the inner side, so an edge that went too far in
                // fails.
                onLine += modulesOff < 0.3;
                EXPECT_TRUE(modulesOff < 0.3 || line.CalcPointPositionStatus(mark) == inward) << i;
            }
            EXPECT_EQ(onLine, i < 2 ? 9 : 18) << i;  // the upper and the right side alternate
        }
    }
}

TEST(EdgeMarkScoring, ScratchesAndSpecksAreNoRow) {
    cv::Mat picture(100, 200, CV_8U, cv::Scalar(255));
    // Ten dots, each about 9 pixels wide, 18 apart.
    for (int x = 10; x < 190; x += 18) cv::circle(picture, {x, 20}, 4, 0, cv::FILLED);
    cv::line(picture, {10, 50}, {190, 50}, 0);
    cv::circle(picture, {100, 80}, 5, 0, cv::FILLED);
    cv::rectangle(picture, {20, 95}, {22, 97}, 0, cv::FILLED);
    cv::rectangle(picture, {170, 95}, {172, 97}, 0, cv::FILLED);
    const OVRef<OVMatrix> binary = ToMatrix(picture);
    // The two answers differ on purpose. The scratch, the one mark of 11 pixels and the two specks
    // of 3 each are enough to stop an edge that moves inward, but only the dots have the five long
    // runs of a row. The end of a mark is a single run below 11 pixels, so it fails both.
    const struct {
        const char* name;
        int y;
        bool isOnRow, isRowOfMarks;
    } cases[] = {{"marks", 20, true, true},     {"paper", 35, false, false},     {"scratch", 50, true, false},
                 {"one mark", 80, true, false}, {"two specks", 96, true, false}, {"end of a mark", 75, false, false}};
    const auto area = MakeOVRefOfObject<LVX_CodeArea>(picture.cols, picture.rows);
    CodeAreaStandardizer standardizer(binary, binary, nullptr, area);
    for (const auto& [name, y, isOnRow, isRowOfMarks] : cases) {
        EdgeRecord edge;
        edge.line = {OVPoint_<int>(5, y), OVPoint_<int>(195, y)};
        EXPECT_EQ(standardizer.IsEdgeOnMarkRow(edge.line), isOnRow) << name;
        // The verdict rests on the runs alone, so no marks are passed and the module size has no
        // effect on it.
        EXPECT_EQ(standardizer.ScoreEdgeCandidateByMarks(edge, {}, 18), isRowOfMarks) << name;
    }
}

}  // namespace
}  // namespace orvane::lvx
