/*
 * Checks the search for an alignment pattern on a drawn code whose pattern centre is known, and
 * the tracing of line quads on hand-made lines. DrawnCode supplies the grey image, and ImageLines
 * derives from it the binary image, the lines and the index that the search takes together.
 * Without those three the search is judged by the centre alone; with them the edge lines it names
 * are checked too. The drawing uses a fixed random seed, so a failure can be repeated.
 */
#include "localization/shapes/alignment_pattern_search.h"

#include <gtest/gtest.h>

#include <cmath>

#include "localization/shapes/contour_quads.h"
#include "platform/imaging/image_line_set.h"
#include "platform/imaging/line_image_region.h"
#include "platform/imaging/ov_threshold.h"
#include "testing/picture_matrix.h"
#include "testing/small_image.h"
#include "testing/symbol_picture.h"

namespace orvane::lvx {
namespace {

constexpr int kModule = 10;

// Version 2, whose only alignment pattern has its centre at module (18, 18).
struct DrawnCode {
    explicit DrawnCode(double blurModules) {
        testing::Look look;
        look.modulePixels = kModule;
        look.blurModules = blurModules;
        look.marginModules = 4;
        std::mt19937 random(2);
        const auto picture = MakePicture(testing::DrawSymbol({"58", "Hello, World", {"--vers=2"}}), look, random);
        grey = testing::ToMatrix(picture.image);
        // The centre lies half a module past the module's index, so module 18 at 10 pixels each
        // gives 185 pixels from the symbol's corner, not 180.
        const cv::Point2f toCentre(18.5f * kModule, 18.5f * kModule);
        centre = picture.corners[0] + toCentre;
    }
    OVRef<OVMatrix> grey;
    cv::Point2f centre;
};

TEST(AlignmentPatternSearch, FindsTheCentreNearTheExpectedPlace) {
    for (const double blur : {0.0, 0.3, 0.45}) {
        const DrawnCode code(blur);
        // The guess is off by 12 and 9 pixels while the answer must be within 2.5, so a search
        // that merely hands back the guess would fail.
        AlignmentPatternProbe probe{.expected = {int(code.centre.x) + 12, int(code.centre.y) - 9}};
        ExtractContoursAndLines(probe, kModule, *code.grey, nullptr, nullptr, nullptr, nullptr);
        ASSERT_TRUE(probe.IsFound()) << blur;
        EXPECT_NEAR(probe.centre.x, code.centre.x, 0.25 * kModule) << blur;
        EXPECT_NEAR(probe.centre.y, code.centre.y, 0.25 * kModule) << blur;
    }
}

// The same with lines that the caller has, and may use afterwards.
struct ImageLines {
    explicit ImageLines(const OVMatrix& grey)
        : binary(MakeOVRefOfObject<OVMatrix>()), index(grey.GetRows(), grey.GetCols(), 5) {
        OVThreshold::AdaptiveThshold(grey, *binary, 21, 21, 10);
        const auto contours = MakeOVRefOfObject<ContourptsAndHierarchySet>(binary);
        OVLineImgRegion region(contours, MakeOVRefOfObject<OVImgLineSet>(contours), 4, INT_MAX);
        region.FindAllContourLines(true, nullptr, 6);
        lines = region.GetLineSet();
        // The lines are oriented before the index is filled, so both describe the same lines. As
        // edgeLines are positions in this vector, reordering it later would make them name other
        // lines.
        OrientAlongAxes(lines);
        PutLinesToSpatialIndex(index, lines, false);
    }
    OVRef<OVMatrix> binary;
    OVSpatialIndexOfLines index;
    std::vector<OV_ContourLine> lines;
};

TEST(AlignmentPatternSearch, NamesTheLinesAroundTheCentre) {
    const DrawnCode code(0.1);
    const ImageLines image(*code.grey);
    AlignmentPatternProbe probe{.expected = {int(code.centre.x), int(code.centre.y)}};
    ExtractContoursAndLines(probe, kModule, *code.grey, image.binary.get(), nullptr, &image.index, &image.lines);
    ASSERT_TRUE(probe.hasEdgeLines);
    // Used twice over: entries 0 to 3 are compared by y and 4 to 7 by x, so entry 6 should lie 5
    // pixels right of the centre. Neighbouring lines are 10 pixels apart, so a tolerance of 3
    // cannot take one for another.
    constexpr float kOffsets[4] = {-1.5f, -0.5f, 0.5f, 1.5f};
    for (size_t i = 0; i < 8; ++i) {
        ASSERT_GE(probe.edgeLines[i], 0) << i;
        const OVPoint_<int> middle = image.lines[size_t(probe.edgeLines[i])].GetMidPoint();
        const float offset = i < 4 ? float(middle.y) - code.centre.y : float(middle.x) - code.centre.x;
        EXPECT_NEAR(offset, kOffsets[i % 4] * kModule, 0.3 * kModule) << i;
    }
}

TEST(AlignmentPatternSearch, LooksOnlyWithinTheImage) {
    const DrawnCode code(0.1);
    const ImageLines image(*code.grey);
    // One place close to the image corner, one with a negative x and one far beyond the right
    // edge.
    for (const OVPoint_<int> expected : {OVPoint_<int>(3, 3), OVPoint_<int>(-50, 10), OVPoint_<int>(100000, 5)}) {
        AlignmentPatternProbe probe{.expected = expected};
        ExtractContoursAndLines(probe, 8, *code.grey, image.binary.get(), nullptr, &image.index, &image.lines);
        EXPECT_FALSE(probe.IsFound()) << expected.x;
    }
}

OV_ContourLine LineBetween(OVPoint_<int> from, OVPoint_<int> to) {
    OV_ContourLine result;
    result.SetVertices(from, to);
    return result;
}

TEST(ContourQuads, CloseAfterFourCornersOnly) {
    const auto line = LineBetween;
    // A square whose top is in two pieces, and an open shape of three sides.
    const std::vector<OV_ContourLine> lines = {
        line({0, 0}, {20, 0}), line({22, 0}, {40, 0}),   line({41, 1}, {41, 40}),   line({1, 41}, {40, 41}),
        line({0, 1}, {0, 40}), line({100, 0}, {140, 0}), line({141, 1}, {141, 40}), line({101, 41}, {140, 41})};
    // With a largest gap of 3 the two top pieces, 2 pixels apart, join into one side, which is why
    // the quad has five lines.
    const std::vector<LineQuad> quads = TraceLineQuads(lines, {0, 1, 2, 3, 4, 5, 6, 7}, 3);
    ASSERT_EQ(quads.size(), 1u);
    EXPECT_EQ(quads[0].lines.size(), 5u);
    EXPECT_EQ(quads[0].FindLine(QS_RIGHT), 2);
    EXPECT_EQ(quads[0].FindLine(QS_BOTTOM), 3);
    EXPECT_EQ(quads[0].FindLine(QS_LEFT), 4);
    // The corner is the lower end of the right side, not (41, 41), where the right and bottom
    // sides would cross if drawn on.
    EXPECT_EQ(quads[0].corners[2].x, 41);
    EXPECT_EQ(quads[0].corners[2].y, 40);
}

TEST(ContourQuads, ALastSideThatNearlyMeetsTheFirstClosesWhenAsked) {
    const std::vector<OV_ContourLine> lines = {LineBetween({0, 0}, {40, 0}), LineBetween({41, 1}, {41, 40}),
                                               LineBetween({1, 41}, {40, 41}), LineBetween({0, 7}, {0, 40})};
    // The left side ends 7 pixels from the first corner, more than the gap of 3. When asked, three
    // gaps are allowed there: 9 pixels are enough, but the 6 that a gap of 2 gives are not.
    EXPECT_TRUE(TraceLineQuads(lines, {0, 1, 2, 3}, 3).empty());
    EXPECT_TRUE(TraceLineQuads(lines, {0, 1, 2, 3}, 2, true).empty());  // more than three gaps off
    const std::vector<LineQuad> quads = TraceLineQuads(lines, {0, 1, 2, 3}, 3, true);
    ASSERT_EQ(quads.size(), 1u);
    EXPECT_EQ(quads[0].corners[0], OVPoint_<int>(0, 0));
    EXPECT_EQ(quads[0].FindLine(QS_LEFT), 3);
}

}  // namespace
}  // namespace orvane::lvx
