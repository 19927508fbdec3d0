/*
 * Checks the quad on small shapes whose results can be worked out by hand, in both windings and in
 * flat, crossed and single-point forms. One test compares the covered cells of random slivers with
 * the pixels of their own edges. The last two tests cover the conversion of locations between
 * coordinate systems and the rotated rectangle around four points.
 */
#include "platform/base/ovquad.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "platform/base/ovrotatedrect.h"

namespace orvane {
namespace {

using Point = OVPoint_<int>;
using Points = std::vector<Point>;

const OVQuadPoints kSquare = {Point(10, 10), Point(20, 10), Point(20, 20), Point(10, 20)};
// The same corners the other way round, so a rule for outward that relied on the winding alone
// would shrink this one.
const OVQuadPoints kAnticlockwiseSquare = {Point(10, 10), Point(10, 20), Point(20, 20), Point(20, 10)};

// Vertices 0 and 2 are the same corners in both windings, so one check serves both squares.
void ExpectBox(const OV_Quad& quad, int left, int top, int right, int bottom, const char* name) {
    EXPECT_EQ(quad.GetVertices()[0], Point(left, top)) << name;
    EXPECT_EQ(quad.GetVertices()[2], Point(right, bottom)) << name;
}

TEST(Quad, EdgesMoveOutwardInBothWindings) {
    for (const OVQuadPoints& points : {kSquare, kAnticlockwiseSquare}) {
        OV_Quad even(points), uneven(points);
        even.ExpandQuad(2);
        ExpectBox(even, 8, 8, 22, 22, "even");
        uneven.ExpandQuad(3, 1);
        ExpectBox(uneven, 7, 9, 23, 21, "uneven");
    }
    OV_Quad reversed(kSquare);
    // The edges now run against the vertex order while their lines stay the same, so the inward
    // side has to come from the centre of the vertices.
    for (OV_LineSegmentEnhanced& edge : reversed.GetEdges()) edge.SwapVertices();
    reversed.ExpandQuad(2);
    ExpectBox(reversed, 8, 8, 22, 22, "reversed edges");
}

TEST(Quad, VerticesFollowMovedEdgesOnlyWhenAsked) {
    OV_Quad quad(kSquare);
    // Edge 1 is the right side and moves from x = 20 to x = 25, which shows in the vertices after
    // InitQuad.
    quad.TranslateEdge(1, QED_OUTWARD, 5);
    ExpectBox(quad, 10, 10, 20, 20, "before");
    quad.InitQuad();
    ExpectBox(quad, 10, 10, 25, 20, "after");

    const OV_Quad slanted(Point(0, 0), Point(100, 0), Point(120, 60), Point(20, 60));
    EXPECT_EQ(slanted.GetTranslatedEdge(0, QED_INWARD, 30), OV_LineSegmentEnhanced(Point(10, 30), Point(110, 30)));
}

TEST(Quad, ParallelNeighboursLeaveTheVertexAndAreNotValid) {
    OV_Quad quad(kSquare);
    // Edge 1 now lies level at y = 15, parallel to edges 0 and 2. Vertex 1 has no crossing to move
    // to and stays at (20,10).
    quad.GetEdges()[1].SetVertices(Point(0, 15), Point(9, 15));
    quad.InitQuad();
    EXPECT_FALSE(quad.IsValid());
    EXPECT_EQ(quad.GetVertices()[1], Point(20, 10));
    quad.SetVertices(kSquare);
    EXPECT_TRUE(quad.IsValid());
}

TEST(Quad, MovedEdgesReachAnOverride) {
    // Counts how often the intersections are asked for. Construction from vertices does not need
    // them, so the single call comes from ExpandQuad.
    struct Clamped : OV_Quad {
        using OV_Quad::OV_Quad;
        void CalcIntersectionsOfEdges() override { ++calls; }
        int calls = 0;
    };
    Clamped quad(kSquare);
    quad.ExpandQuad(2);
    EXPECT_EQ(quad.calls, 1);
}

TEST(Quad, SidesOfABorder) {
    const OV_Quad square(Point(0, 0), Point(10, 0), Point(10, 10), Point(0, 10));
    // Its sides run back over one another, so there is border but no interior.
    const OV_Quad flat(Point(0, 0), Point(10, 0), Point(10, 0), Point(0, 0));
    // A bow tie with one lobe at the left and one at the right: (2,5) lies in the left lobe, (5,2)
    // in the gap above the crossing.
    const OV_Quad crossed(Point(0, 0), Point(10, 10), Point(10, 0), Point(0, 10));
    struct Case {
        const OV_Quad& quad;
        int tolerance;
        Point point;
        int relation;
    };
    // The relations are 4 for inside, 5 for outside and 6 for border. Point (-1,-1) passes the
    // widened box, but the corner is about 1.41 away, which is more than the tolerance of 1.
    for (const Case& c : std::vector<Case>{
             {square, 1, {5, 1}, 4},
             {square, 1, {5, 0}, 6},
             {square, 1, {5, -1}, 6},
             {square, 1, {5, -2}, 5},
             {square, 0, {5, 1}, 4},
             {square, 0, {5, 0}, 6},
             {square, 0, {5, -1}, 5},
             {square, 1, {-1, -1}, 5},
             {flat, 1, {5, 0}, 6},
             {flat, 1, {5, 2}, 5},
             {crossed, 1, {2, 5}, 4},
             {crossed, 1, {5, 2}, 5},
         }) {
        EXPECT_EQ(c.quad.CalcPointPositionRelation(c.point, c.tolerance), c.relation)
            << c.point.x << ',' << c.point.y << " tolerance " << c.tolerance;
    }
}

TEST(Quad, ShapeAndOrder) {
    const OVQuadPoints crossed = {Point(0, 0), Point(10, 10), Point(10, 0), Point(0, 10)};
    OV_Quad quad(crossed);
    EXPECT_FALSE(quad.IsConvex());
    quad.SetVerticesToClockWise();
    EXPECT_EQ(quad.GetVertices(), (OVQuadPoints{Point(0, 0), Point(10, 0), Point(10, 10), Point(0, 10)}));
    EXPECT_TRUE(quad.IsConvex());
    EXPECT_TRUE(quad.IsClockwise());
    // The start index applies to the sorted order, so 2 picks the corner opposite (0,0).
    quad.SetVerticesToClockWise(2);
    EXPECT_EQ(quad.GetVertices()[0], Point(10, 10));

    EXPECT_TRUE(OV_Quad(Point(0, 0), Point(5, 0), Point(10, 0), Point(0, 10)).IsConvex());
    // (3,3) lies within the triangle of the other three corners, so the quad has a notch there.
    EXPECT_FALSE(OV_Quad(Point(0, 0), Point(10, 0), Point(3, 3), Point(0, 10)).IsConvex());
    EXPECT_FALSE(OV_Quad().IsConvex());
    EXPECT_EQ(OV_Quad(Point(10, 0), Point(10, 10), Point(0, 10), Point(0, 0)).GetOrientationAngle(360), 90);
    EXPECT_EQ(OV_Quad(Point(0, 0), Point(10, 0), Point(20, 10), Point(10, 10)).GetInteriorAngles(),
              (std::array<int, 4>{45, 135, 45, 135}));

    const OV_Quad wide(Point(0, 0), Point(100, 0), Point(100, 50), Point(0, 50));
    EXPECT_EQ(wide.CalcPointFromRelativeCoord(0.25, 0.5), Point(25, 25));
    EXPECT_EQ(wide.CalcPointFromRelativeCoord(1.1, -0.2), Point(110, -10));
    EXPECT_FLOAT_EQ(wide.GetOrientationLength(), 100);
    EXPECT_FLOAT_EQ(wide.GetVerticalLength(), 50);
    EXPECT_FLOAT_EQ(wide.GetArea(), 5000);
}

TEST(Quad, CoveredCells) {
    const auto cellsOf = [](const OV_Quad& quad, int mode, int exponent, int width, int height) {
        Points cells;
        const int hasCells = quad.GetAllPixels(cells, mode, exponent, width, height);
        EXPECT_EQ(hasCells, cells.empty() ? 0 : 1);
        return cells;
    };
    const OV_Quad square(Point(0, 0), Point(10, 0), Point(10, 10), Point(0, 10));
    // Border points count, which makes 11 * 11.
    EXPECT_EQ(cellsOf(square, PIXELATE_INSIDE, 0, -1, -1).size(), 121u);
    // Columns 0 to 4 and rows 0 to 2 remain.
    EXPECT_EQ(cellsOf(square, PIXELATE_INSIDE, 0, 5, 3).size(), 15u);
    EXPECT_EQ(cellsOf(square, PIXELATE_COVERED, 4, -1, -1), (Points{{0, 0}}));
    // Pixel 15 belongs to cell 0 and pixel 16 to cell 1 in both directions, so two pixels a side
    // touch four cells.
    EXPECT_EQ(cellsOf(OV_Quad(Point(15, 15), Point(16, 15), Point(16, 16), Point(15, 16)), 1, 4, -1, -1),
              (Points{{0, 0}, {1, 0}, {0, 1}, {1, 1}}));
    // A quad shrunk to one point still covers the cell that holds it.
    EXPECT_EQ(cellsOf(OV_Quad(Point(20, 5), Point(20, 5), Point(20, 5), Point(20, 5)), 1, 4, -1, -1), (Points{{1, 0}}));
    // Size 0 leaves nothing, whereas -1 sets no limit.
    EXPECT_TRUE(cellsOf(square, PIXELATE_COVERED, 4, 0, 0).empty());
}

TEST(Quad, NoSideLeavesTheListedCells) {
    constexpr int kImageSide = 300;
    // The fixed seed repeats the same quads on each run.
    std::mt19937 random(5);
    // Corners may fall up to 40 pixels outside the image, so clipping is exercised too. The small
    // shifts keep two opposite sides nearly on top of each other, where a cell is easily missed.
    std::uniform_int_distribution<int> place(-40, kImageSide + 40), shift(-3, 3);
    for (int round = 0; round < 300; ++round) {
        const Point a(place(random), place(random)), b(place(random), place(random));
        const OV_Quad thin(a, b, Point(b.x + shift(random), b.y + shift(random)), Point(a.x, a.y + shift(random)));
        Points cells, pixels;
        thin.GetAllPixels(cells, PIXELATE_COVERED, 4, kImageSide, kImageSide);
        for (const OV_LineSegmentEnhanced& edge : thin.GetEdges()) {
            edge.Pixelate(pixels);
            for (const Point& p : pixels) {
                // The list is clipped to the image, so pixels beyond it are not expected there.
                if (p.x < 0 || p.y < 0 || p.x >= kImageSide || p.y >= kImageSide) continue;
                ASSERT_NE(std::find(cells.begin(), cells.end(), Point(p.x >> 4, p.y >> 4)), cells.end())
                    << thin.toString() << " misses " << p.x << ',' << p.y;
            }
        }
    }
}

TEST(Quad, ConvertsBetweenCoordinates) {
    // The first matrix doubles x and y. The second has two equal rows and therefore no inverse; it
    // maps every point onto the line x = y.
    const double twice[9] = {2, 0, 0, 0, 2, 0, 0, 0, 1}, flat[9] = {1, 1, 0, 1, 1, 0, 0, 0, 1};
    CQuadrilateral location;
    location.points = kSquare;
    OVQuadPoints out{};
    // The second matrix is applied and the first one undone: 10 becomes 20 here and 5 below. A
    // null matrix leaves the coordinates as they are.
    ASSERT_TRUE(ConvertQuadrilateralWithDiffCoordinates(location, nullptr, twice, out));
    EXPECT_EQ(out, (OVQuadPoints{Point(20, 20), Point(40, 20), Point(40, 40), Point(20, 40)}));
    ASSERT_TRUE(ConvertQuadrilateralWithDiffCoordinates(location, twice, nullptr, out));
    EXPECT_EQ(out, (OVQuadPoints{Point(5, 5), Point(10, 5), Point(10, 10), Point(5, 10)}));

    const OVQuadPoints before = out;
    EXPECT_FALSE(ConvertQuadrilateralWithDiffCoordinates(location, flat, nullptr, out));
    EXPECT_FALSE(ConvertQuadrilateralWithDiffCoordinates(location, nullptr, flat, out));
    // Swapping two neighbouring corners crosses the sides. That is refused even without a matrix,
    // and a refusal leaves the output untouched.
    std::swap(location.points[1], location.points[2]);
    EXPECT_FALSE(ConvertQuadrilateralWithDiffCoordinates(location, nullptr, nullptr, out));
    EXPECT_EQ(out, before);
    EXPECT_EQ(ConvertQuadrilateralToClockWisePoints(location), kSquare);
}

TEST(RotatedRect, SurroundsPointsAtItsAngle) {
    const OVQuadPoints points = {Point(0, 0), Point(10, 0), Point(10, 4), Point(0, 4)};
    // Width is measured along the angle, so at 90 degrees the 10 by 4 box becomes 4 wide and 10
    // high around the same centre.
    const OVRotatedRect level(points, 0), turned(points, 90);
    EXPECT_NEAR(level.width, 10, 1e-4);
    EXPECT_NEAR(level.height, 4, 1e-4);
    EXPECT_NEAR(turned.width, 4, 1e-4);
    EXPECT_NEAR(turned.height, 10, 1e-4);
    EXPECT_NEAR(turned.centreX, 5, 1e-4);
    EXPECT_NEAR(turned.centreY, 2, 1e-4);
}

}  // namespace
}  // namespace orvane
