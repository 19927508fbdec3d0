#include "main/lvx_barcodezoneformatdetection/edges/large_distance_adjuster.h"

#include <gtest/gtest.h>

#include "settings/mode_values.h"
#include "testing/binary_picture.h"

namespace orvane::lvx {
namespace {

using namespace orvane::testing;

constexpr int kWidth = 300, kHeight = 80;
constexpr int kBar = 4;

LVX_CodeArea MakeArea(int left, int right, uint32_t groups) {
    LVX_CodeArea area(kWidth, kHeight);
    area.SetVertices({{{left, 10}, {right, 10}, {right, 70}, {left, 70}}});
    area.formats.groups = groups;
    area.moduleSize = kBar;
    return area;
}

TEST(LargeDistanceAdjuster, ExtendsWhatHasNotBeenFound) {
    struct Case {
        const char* name;
        uint32_t groups;
        ReadingDirection direction;
        bool startFound, stopFound, reversed;
        std::vector<int> extended;
    };
    for (const Case& c : std::vector<Case>{
             {"ends of a linear code", BFG_LINEAR, RD_ALONG_FIRST_EDGE, false, false, false, {1, 3}},
             {"both ends of PDF417", BFG_PDF417, RD_ALONG_FIRST_EDGE, false, false, false, {1, 3}},
             {"its stop", BFG_PDF417, RD_ALONG_FIRST_EDGE, true, false, false, {1}},
             {"its start", BFG_PDF417, RD_ALONG_FIRST_EDGE, false, true, false, {3}},
             {"its stop, upside down", BFG_PDF417, RD_ALONG_FIRST_EDGE, true, false, true, {3}},
             {"its stop, read along the fourth edge", BFG_PDF417, RD_ALONG_SECOND_EDGE, true, false, false, {2}},
             {"its start, read along the fourth edge", BFG_PDF417, RD_ALONG_SECOND_EDGE, false, true, false, {0}},
             {"unsettled edges of DataMatrix", BFG_DATAMATRIX, RD_UNKNOWN, false, false, false, {1, 2}},
             {"all of a texture", BFG_AZTEC, RD_UNKNOWN, false, false, false, {0, 1, 2, 3}},
         }) {
        constexpr int kEdges[4] = {DMES_SOLID, DMES_UNEVEN, DMES_UNEVEN, DMES_ALTERNATING};
        LVX_CodeArea area = MakeArea(100, 200, c.groups);
        area.localizationMode = LM_STATISTICS;
        area.directionState = c.direction;
        area.pdf417.startFound = c.startFound;
        area.pdf417.stopFound = c.stopFound;
        area.pdf417.reversed = c.reversed;
        for (int i = 0; i < 4; ++i) area.edgeStates[i].status = kEdges[i];
        const OVMatrix blank(kHeight, kWidth, OVMatrix::k8U);
        CodeAreaEdgeSet edges(&area);
        LargeDisExtendBdAdjuster adjuster(&edges, &blank);
        adjuster.ClassifyEdges();
        EXPECT_EQ(adjuster.edgesToExtend, c.extended) << c.name;
        EXPECT_EQ(adjuster.edgesKept.size(), 4 - c.extended.size()) << c.name;
    }
}

// Zones that a neural network has helped to locate are looked at near the ends of their edges too.
TEST(LargeDistanceAdjuster, ReachesTheEndOfADamagedCode) {
    constexpr int kFoundEnd = 120, kLastBar = 236;
    cv::Mat ink = cv::Mat::zeros(kHeight, kWidth, CV_8U);
    for (int x = 60; x <= kLastBar; x += 2 * kBar) ink(cv::Rect(x, 10, kBar, 61)).setTo(255);
    ink(cv::Rect(kFoundEnd + 1, 20, kLastBar - kFoundEnd - 1, 41)).setTo(0);
    const OVRef<OVMatrix> image = BinaryImage(ink);
    for (bool isHandled : {false, true}) {
        LVX_CodeArea area = MakeArea(60, kFoundEnd, BFG_LINEAR);
        area.handled = isHandled;
        area.directionState = RD_ALONG_FIRST_EDGE;
        CodeAreaEdgeSet edges(&area);
        LargeDisExtendBdAdjuster adjuster(&edges, image.get());
        adjuster.InitExtension(false);
        adjuster.ClassifyEdges();
        const OVQuadEdges before = area.GetEdges();
        const int way = adjuster.ExtendEdge(1, before);
        EXPECT_NEAR(way, isHandled ? kLastBar + kBar - 1 - kFoundEnd : 0, 2) << isHandled;
    }
}

// After an extension that lost the code.
TEST(LargeDistanceAdjuster, TakesEdgesBackToTheLastBar) {
    constexpr int kFoundEnd = 120, kExtendedEnd = 250;
    struct Case {
        int barCount, expectedEnd;
    };
    for (const Case& c : {Case{0, kFoundEnd}, Case{18, 199}}) {
        cv::Mat ink = cv::Mat::zeros(kHeight, kWidth, CV_8U);
        for (int i = 0; i < c.barCount; ++i) ink(cv::Rect(60 + 2 * kBar * i, 10, kBar, 61)).setTo(255);
        const OVRef<OVMatrix> image = BinaryImage(ink);
        LVX_CodeArea area = MakeArea(60, kFoundEnd, BFG_LINEAR);
        CodeAreaEdgeSet edges(&area);
        LargeDisExtendBdAdjuster adjuster(&edges, image.get());
        adjuster.ClassifyEdges();
        area.TranslateEdge(1, QED_OUTWARD, kExtendedEnd - kFoundEnd);
        area.InitQuad();
        adjuster.TrimExtendedEdges();
        EXPECT_EQ(area.GetEdges()[1].GetStartPoint().x, c.expectedEnd);
        EXPECT_EQ(area.GetEdges()[1].GetEndPoint().x, c.expectedEnd);
    }
}

}  // namespace
}  // namespace orvane::lvx
