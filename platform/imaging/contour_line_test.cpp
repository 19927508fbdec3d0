/*
 * Checks the lines found along contours, the joining of such lines and the spatial index that
 * holds them. Small images are drawn or rendered as symbols, then run through contours, line set
 * and region in that order. The line set keeps the lines of the image, while the region has a line
 * set of its own that merging and swapping change. Expected values come from the drawn geometry,
 * so a change to a size in a test means working out its limits anew.
 */
#include "platform/imaging/contour_line.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <climits>
#include <cmath>
#include <limits>
#include <random>

#include "platform/imaging/image_line_set.h"
#include "platform/imaging/line_image_region.h"
#include "testing/binary_picture.h"
#include "testing/processor_time.h"
#include "testing/small_image.h"
#include "testing/symbol_picture.h"

namespace orvane {
namespace {
using Point = OVPoint_<int>;

// The members build on each other, and C++ initialises them in the order of declaration: the set
// needs the contours, the region needs both.
struct ImageLines {
    OVRef<OVContourImgBase> contours;
    OVRef<OVImgLineSet> set;
    OVRef<OVLineImgRegion> region;

    explicit ImageLines(const OVRef<OVMatrix>& binary)
        : contours(MakeOVRefOfObject<ContourptsAndHierarchySet>(binary)),
          set(MakeOVRefOfObject<OVImgLineSet>(contours)),
          region(MakeOVRefOfObject<OVLineImgRegion>(contours, set, 4, INT_MAX)) {
        region->FindAllContourLines(true, nullptr, 6);
    }
    // The image's lines, not those of the region; merged lines are read from region->GetLineSet()
    // instead.
    const std::vector<OV_ContourLine>& lines() const { return set->GetLinesVec(); }
};

struct DrawnLines {
    testing::SymbolPicture picture;
    ImageLines found;
};

DrawnLines DrawLinesOf(const char* symbology, const char* data, double modulePixels, double degrees) {
    // A fixed seed gives the same picture on each run.
    std::mt19937 random(1);
    testing::Look look;
    look.modulePixels = modulePixels;
    look.degrees = degrees;
    const testing::SymbolPicture picture =
        testing::MakePicture(testing::DrawSymbol({symbology, data, {}}), look, random);
    return {picture, ImageLines(testing::Binarize(picture.image))};
}

bool IsClean(const OV_ContourLine& line) {  // a printed edge, as the locators judge it
    // Whole-number division: lines below 128 pixels get a limit of 1, one of 200 pixels gets 3.
    // The means must stay under it, while the greatest deviations may reach it.
    const int limit = std::max(1, line.GetPixelLength() / 64);
    const auto& d = line.deviation;
    return d.meanPositive < limit && d.meanNegative < limit && d.maxPositive <= limit && d.maxNegative <= limit;
}

// A dark square of `side` pixels with a light one inside, as in a QR finder pattern.
OVRef<OVMatrix> MakeRing(int at, int side, int wall) {
    const OVRef<OVMatrix> image = MakeOVRefOfObject<OVMatrix>(100, 100, OVMatrix::k8U);
    testing::FillRect(*image, at, at, side, side, 255);
    // The light square is smaller by a wall at both sides: 42 pixels with walls of 6 leave 30.
    testing::FillRect(*image, at + wall, at + wall, side - 2 * wall, side - 2 * wall, 0);
    return image;
}

// Upright, in uneven pixel steps, and on the diagonal.
constexpr double kTurns[] = {0, 17, 45};

TEST(ContourLines, InkLiesOnTheLeft) {
    for (double degrees : kTurns) {
        const DrawnLines drawn = DrawLinesOf("58", "Ink lies on the left of every line", 4, degrees);
        int checked = 0;
        for (const OV_ContourLine& line : drawn.found.lines()) {
            // Short lines are skipped, as their direction hangs on a few pixels.
            if (line.GetRealLength() < 8) continue;
            OV_LineSegmentEnhanced shifted = line;
            // Two pixels are half a module of this picture, so the shifted midpoint should still
            // be on the ink beside the edge.
            shifted.TranslateBasedOnDirection(LSTD_LEFT, 2);
            const Point p = shifted.GetMidPoint();
            EXPECT_EQ(drawn.found.set->GetBinaryImage()->ptr(p.y)[p.x], 255) << degrees << " at " << p.x << "," << p.y;
            ++checked;
        }
        // Keeps the test from passing because hardly a line was long enough to be looked at.
        EXPECT_GT(checked, 60) << degrees;
    }
}

TEST(ContourLines, RingHasFourLinesInsideAndOutside) {
    const ImageLines found(MakeRing(20, 42, 6));
    ASSERT_EQ(found.lines().size(), 8u);
    int ofHole = 0;
    for (const OV_ContourLine& line : found.lines()) {
        // The status is 1 for a line of a hole and 0 for an outer one, so the sum counts the
        // hole's lines.
        ofHole += line.GetStatus();
        EXPECT_TRUE(IsClean(line));
        // The square is 42 pixels wide and its hole 30; the limits leave a little for pixels lost
        // at the corners.
        EXPECT_GE(line.GetPixelLength(), line.GetStatus() ? 28 : 39);
        EXPECT_NEAR(line.GetPointCount(), line.GetPixelLength(), 1);
        int start, end;
        line.GetStartEndIndexsOfContour(start, end);
        const ContourPoints contour = found.contours->GetContourSet()[line.GetStartContourId()];
        // The stored indices must lead back to exactly the line's own end points.
        EXPECT_EQ(contour[start], line.GetStartPoint());
        EXPECT_EQ(contour[end], line.GetEndPoint());
    }
    EXPECT_EQ(ofHole, 4);
}

// Ten contour points from each end of a side lead round the corner to one neighbour, not round the square.
TEST(ContourLines, ChainsLeadFromSideToSide) {
    const ImageLines found(MakeRing(20, 42, 6));
    for (int line = 0; line < 8; ++line) {
        const OV_ContourLine& side = found.lines()[line];
        for (int end : {0, 1}) {
            const OV_ContourLine::ChainPlace& place = side.GetChainPlace(end);
            const ContourChain& chain = (*found.set->GetContourChains())[place.chain];
            std::vector<int> met;
            // Each place in a chain names the line that ends there and the one that starts there,
            // or a negative number for none. Walking backwards meets another line at its end,
            // walking forwards at its start.
            for (int step = 0, at = place.position; step < 10; ++step, at += place.direction) {
                // Adding the size first wraps a position that has gone below 0: -3 in a chain of
                // 160 becomes 157.
                const auto [ending, starting] = chain[(at + chain.size()) % chain.size()];
                const int other = place.direction < 0 ? ending : starting;
                if (other >= 0 && other != line) met.push_back(other);
            }
            ASSERT_EQ(met.size(), 1u) << line << end;
            // Neighbouring sides of a square are at right angles; taken modulo 180, the sense of
            // the lines does not matter.
            EXPECT_EQ(found.lines()[met[0]].GetAngle(180), (side.GetAngle(180) + 90) % 180);
        }
    }
}

TEST(ContourLines, ReversedLineKeepsItsSides) {
    ImageLines found(MakeRing(20, 42, 6));
    OV_ContourLine& line = found.region->GetLineSet()[0];
    // A value planted on one side only, to see that it changes over. Reversing a line turns its
    // left into its right, so the positive deviation must become the negative one.
    line.deviation.maxPositive = 7;
    const OV_ContourLine before = line;
    found.region->SwapLineVertices(0);
    EXPECT_EQ(line.GetStartPoint(), before.GetEndPoint());
    EXPECT_EQ(line.GetChainPlace(0).position, before.GetChainPlace(1).position);
    EXPECT_EQ(line.deviation.maxNegative, 7);
    EXPECT_EQ(found.lines()[0].GetStartPoint(), before.GetStartPoint()) << "the image's own lines stay";
}

TEST(ContourLines, BarsHaveTwoCleanEdges) {
    for (double degrees : kTurns) {
        const DrawnLines drawn = DrawLinesOf("20", "TWO EDGES 12", 2, degrees);
        std::vector<OV_ContourLine> edges;
        for (const OV_ContourLine& line : drawn.found.lines()) {
            // Leaves out lines too short to be the long edge of a bar.
            if (line.GetRealLength() > 50) edges.push_back(line);
        }
        const size_t bars =
            std::count_if(drawn.found.contours->GetContourSet().begin(), drawn.found.contours->GetContourSet().end(),
                          [](ContourPoints contour) { return contour.size() > 100; });
        EXPECT_GT(bars, 20u);
        EXPECT_EQ(edges.size(), 2 * bars) << degrees;
        EXPECT_GE(std::count_if(edges.begin(), edges.end(), IsClean), 0.9 * edges.size()) << degrees;
        // The two edges of a bar run in opposite senses, as the ink is on the left of both. Half
        // of all edges must therefore go against whichever comes first.
        const int direction = edges[0].GetAngle(360);
        const auto against = std::count_if(edges.begin(), edges.end(), [&](const OV_ContourLine& line) {
            const int turn = std::abs(line.GetAngle(360) - direction);
            // The upper bound handles the jump at 360: angles of 359 and 1 differ by 358 but point
            // nearly the same way.
            return turn > 90 && turn < 270;
        });
        EXPECT_EQ(against, static_cast<long>(bars)) << degrees;
    }
}

// The share of a symbol's side that the longest line along it covers.
double GetLongestShare(const std::vector<OV_ContourLine>& lines, const cv::Point2f& from, const cv::Point2f& to) {
    const OV_LineSegmentEnhanced side({int(from.x), int(from.y)}, {int(to.x), int(to.y)});
    double longest = 0;
    for (const OV_ContourLine& line : lines) {
        // The distance has a sign for the side of the line, hence the absolute value. Both ends
        // must be near, which rules out lines that merely cross.
        const bool isNear = std::abs(side.CalcDistanceToPoint(line.GetStartPoint())) < 4 &&
                            std::abs(side.CalcDistanceToPoint(line.GetEndPoint())) < 4;
        if (isNear) longest = std::max<double>(longest, line.GetRealLength());
    }
    return longest / side.GetRealLength();
}

TEST(JoinedLines, SolidSidesBecomeOneLineAndTimingSidesDoNot) {
    for (double degrees : kTurns) {
        for (double modulePixels : {4.0, 7.0}) {
            const DrawnLines drawn = DrawLinesOf("71", "SOLID AND DOTTED SIDES", modulePixels, degrees);
            drawn.found.region->MergeLines(drawn.found.set->GetLinesVec(), -1, 6, nullptr);
            const std::vector<OV_ContourLine>& lines = drawn.found.region->GetLineSet();
            const testing::Corners& c = drawn.picture.corners;
            // Corners 0, 3 and 2 bound the two solid sides, corners 0, 1 and 2 the dotted ones.
            EXPECT_GT(GetLongestShare(lines, c[0], c[3]), 0.9) << degrees << " " << modulePixels;
            EXPECT_GT(GetLongestShare(lines, c[3], c[2]), 0.9) << degrees << " " << modulePixels;
            EXPECT_LT(GetLongestShare(lines, c[0], c[1]), 0.2) << degrees << " " << modulePixels;
            EXPECT_LT(GetLongestShare(lines, c[1], c[2]), 0.2) << degrees << " " << modulePixels;
        }
    }
}

TEST(JoinedLines, PiecesOfABrokenBarContinueEachOther) {
    const OVRef<OVMatrix> image = MakeOVRefOfObject<OVMatrix>(100, 100, OVMatrix::k8U);
    // The pieces cover rows 10 to 39 and 43 to 82, with three light rows between them. Neither has
    // an edge over 40 pixels, so a line of more than 70 must span both.
    testing::FillRect(*image, 40, 10, 6, 30, 255);
    testing::FillRect(*image, 40, 43, 6, 40, 255);
    const ImageLines found(image);
    found.region->MergeLines(found.set->GetLinesVec(), -1, 6, nullptr);
    const std::vector<OV_ContourLine>& lines = found.region->GetLineSet();
    const OV_ContourLine& edge = lines[0];
    EXPECT_GT(edge.GetPixelLength(), 70);
    ASSERT_EQ(edge.GetContainedLineInfos().size(), 2u);
    EXPECT_NE(edge.GetStartContourId(), edge.GetEndContourId());
    for (const OV_ContourLine::ContainedLineInfo& part : edge.GetContainedLineInfos()) {
        // A part names its line by the index in the vector that was merged, here the image's own
        // lines.
        EXPECT_EQ(found.lines()[part.line].GetStartContourId(), part.contourId);
    }
    // The left and the right edge of the bar.
    EXPECT_EQ(std::count_if(lines.begin(), lines.end(), [](const auto& line) { return line.GetPixelLength() > 70; }),
              2);
}

TEST(SlowContourLines, NoisyPageCostsLittle) {
    std::mt19937 random(testing::TestSeed(41));
    testing::PageDrawer page(4000, 3000);
    page.AddTextBlock({100, 100, 3800, 2800}, 40, random);
    const OVRef<OVMatrix> binary = testing::Binarize(page.Finish(0, 0, 0, random));
    // Flips up to 1 percent of the 12 million pixels, which leaves a great many tiny contours.
    for (int i = 0; i < 120000; ++i) {
        unsigned char& pixel = binary->ptr(static_cast<int>(random() % 3000))[random() % 4000];
        pixel = 255 - pixel;
    }
    const auto contours = MakeOVRefOfObject<ContourptsAndHierarchySet>(binary);
    // Called ahead of the timed loop, so its cost is not counted.
    contours->GetContourSet();
    constexpr double kMostSeconds = 0.3;
    constexpr int kTrials = 3;  // what else runs on the machine only adds
    double least = std::numeric_limits<double>::max();
    // Stops at the first trial within the limit; a new set each time makes the search start
    // afresh.
    for (int i = 0; i < kTrials && least > kMostSeconds; ++i) {
        const auto set = MakeOVRefOfObject<OVImgLineSet>(contours);
        const testing::ProcessorTime time;
        OVLineImgRegion(contours, set, 4, INT_MAX).FindAllContourLines(true, nullptr, 6);
        least = std::min(least, time.GetSeconds());
        // Guards against a fast result that comes from finding next to nothing.
        EXPECT_GT(set->GetLinesVec().size(), 10000u);
    }
    EXPECT_LT(least, kMostSeconds);
}

TEST(LineIndex, CodesTellWhereTheVerticesLie) {
    OVSpatialIndexOfLines index(100, 100, 4);
    OV_ContourLine line;
    line.SetVertices({3, 3}, {40, 3});
    PutLinesToSpatialIndex(index, {line}, true);
    // At level 0 the cells are 16 pixels wide, so x = 3 is in column 0 and x = 40 in column 2. The
    // high half of the code is for the start vertex and the low half for the end; 0 means that the
    // vertex is not in this cell.
    for (const auto& [column, code] : {std::pair{0, 0xF0}, {1, 0x00}, {2, 0x0F}}) {
        ASSERT_EQ(index.GetCell(0, 0, column).size(), 1u) << column;
        EXPECT_EQ(index.GetCell(0, 0, column)[0].code, code) << column;
    }
    // Cells of 32 pixels: the line reaches from column 0 into column 1.
    EXPECT_EQ(index.GetCell(1, 0, 0).size(), 1u);
    EXPECT_EQ(index.GetCell(1, 0, 1).size(), 1u);
    EXPECT_TRUE(index.GetCell(2, 0, 0).empty()) << "the line is shorter than a cell of 64 pixels";
    EXPECT_TRUE(index.GetCell(0, 3, 0).empty());

    // Both vertices lie in the cell from 16 to 31, each within a pixel of two of its borders.
    line.SetVertices({16, 30}, {31, 17});
    OVSpatialIndexOfLines corner(100, 100, 4);
    PutLinesToSpatialIndex(corner, {line}, false);
    ASSERT_EQ(corner.GetCell(0, 1, 1).size(), 1u);
    EXPECT_EQ(corner.GetCell(0, 1, 1)[0].code, 0x96) << "left and bottom, right and top";
    std::vector<Point> cells;
    // 9 stands for left and bottom, as in the code above: the cells to the left, below and
    // diagonally between them.
    OVSpatialIndexOfLines::CalcBoundaryNearbyBlockIndexs(9, {1, 1}, cells, 7, 7);
    EXPECT_EQ(cells, (std::vector<Point>{{0, 1}, {1, 2}, {0, 2}}));
    cells.clear();
    // The leftmost column and the last of 7 rows have no neighbours on those sides.
    OVSpatialIndexOfLines::CalcBoundaryNearbyBlockIndexs(9, {0, 6}, cells, 7, 7);
    EXPECT_TRUE(cells.empty());
}

}  // namespace
}  // namespace orvane
