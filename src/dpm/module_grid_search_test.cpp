/*
 * Checks the search for module grids on drawn symbols whose column and row counts are known, and
 * the helpers that turn gaps between dots into lines on small hand-made input. The symbol test
 * draws a picture of dots, fills a decode context from it by hand and compares the strips and
 * pitches found. The other tests need no drawn picture.
 */
#include "dpm/module_grid_search.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "dpm/dot_grid_helpers.h"
#include "testing/dot_picture.h"

namespace orvane::lvx {
namespace {

using namespace testing;

struct Symbol {
    const char* symbology;
    const char* size;
    int columns, rows;
    bool hasTimingBorder;  // what the gaps between dots are measured by
};
const Symbol kSymbols[] = {
    {"71", "--vers=2", 12, 12, true},  {"71", "--vers=9", 26, 26, true},  {"71", "--vers=25", 18, 8, true},
    {"58", "--vers=1", 21, 21, false}, {"58", "--vers=2", 25, 25, false},
};

// Draws the symbol anew on each call, and random moves on with it, so adding or reordering cases
// changes the pictures of those that follow.
void ExpectGrid(const Symbol& symbol, const Look& look, const DotLook& dots, bool usesDotGrid, std::mt19937& random) {
    const DotPicture picture =
        MakeDotPicture(DrawSymbol({symbol.symbology, "12345", {symbol.size}}), look, dots, random);
    const DotZone zone(picture, dots, 0, random);
    CodeAreaStandardizer standardizer(zone.binary, zone.grey, nullptr, zone.area);
    standardizer.dotScale = float(zone.area->refinedBounds.peakMarkWidth);
    standardizer.edges.resize(4);
    // The edges and the dot scale are set before the module sizes are worked out, and the sizes
    // before the search, which takes its first pitches from them.
    for (int i = 0; i < 4; ++i) standardizer.edges[i].line = zone.area->GetEdges()[i];
    standardizer.InitEdgeModuleSizes();
    // The same format is given for all symbols, also for those without a timing border.
    DPMDecodeContext context(standardizer, BFG_DATAMATRIX);
    context.code.quad.SetVertices(zone.area->GetVertices());
    context.code.boundingBox = GetPointsExtent(zone.area->GetVertices());
    context.code.dots = zone.area->refinedBounds.marks;
    context.outerBounds = {2, zone.grey->GetCols() - 2, 2, zone.grey->GetRows() - 2};

    bool keepsDotGrid = usesDotGrid;
    SearchModuleGrid(context, keepsDotGrid);
    // With usesDotGrid set, a silent fall back to the grey projections counts as a failure, even
    // if the counts come out right.
    EXPECT_EQ(keepsDotGrid, usesDotGrid);
    EXPECT_EQ(int(context.strips[0].size()), symbol.columns);
    EXPECT_EQ(int(context.strips[1].size()), symbol.rows);
    // Stored pitches are whole pixels, so one pixel of difference is allowed.
    EXPECT_NEAR(context.pitches[0][0], look.modulePixels, 1);
    EXPECT_NEAR(context.pitches[1][0], look.modulePixels, 1);
}

TEST(ModuleGridSearch, CountsColumnsAndRows) {
    std::mt19937 random(TestSeed(21));
    for (const Symbol& symbol : kSymbols) {
        // Five symbols, two pitches and two diameters make 20 cases; the three symbols with a
        // timing border run twice, which gives 32 searches.
        for (const double pixels : {6.0, 11.0}) {
            for (const double diameter : {0.6, 0.9}) {
                SCOPED_TRACE(::testing::Message() << symbol.symbology << ", " << symbol.columns << " columns, "
                                                  << pixels << " pixels, dots of " << diameter);
                Look look;
                look.modulePixels = pixels;
                DotLook dots;
                dots.diameter = diameter;
                dots.textureLevels = 12;
                dots.missingShare = 0.02;
                ExpectGrid(symbol, look, dots, false, random);
                if (symbol.hasTimingBorder) ExpectGrid(symbol, look, dots, true, random);
            }
        }
    }
}

// Lines of rows at these heights, over a code of 200 x 200.
const PointsExtent kCode{0, 200, 0, 200};
const OVMatrix kImage(220, 220, OVMatrix::k8U);

TEST(GapLines, AreCompletedOnlyWithinAGrid) {
    struct Case {
        const char* name;
        GridLines lines;
        float pitch;
        bool extends, isGrid;
        // Lines expected afterwards; looked at only when isGrid is true.
        size_t count;
    };
    const auto row = [](int start, int end) { return LineAcross(1, start, end, kCode); };
    // From 10 to 40 at a pitch of 10 there are three steps, so two lines are added to make 4.
    // Extended over the code from 0 to 200, the same pitch gives 21. The refused cases have starts
    // that coincide, lines that cross, a pitch of zero and a line above the picture.
    for (const Case& c : std::vector<Case>{
             {"two missing", {row(10, 10), row(40, 40)}, 10, false, true, 4},
             {"up to the borders", {row(90, 90), row(100, 100)}, 10, true, true, 21},
             {"rounded to no step at all", {row(10, 14), row(10, 164)}, 9, false, false, 0},
             {"crossing", {row(10, 40), row(40, 10)}, 10, false, false, 0},
             {"no pitch", {row(10, 10), row(40, 40)}, 0, true, false, 0},
             {"outside the picture", {row(-30, -30), row(10, 10)}, 10, true, false, 0},
         }) {
        GridLines lines = c.lines;
        EXPECT_EQ(CompleteGapLines(kImage, lines, 1, kCode, c.pitch, c.extends), c.isGrid) << c.name;
        if (c.isGrid) {
            EXPECT_EQ(lines.size(), c.count) << c.name;
        }
    }
}

TEST(GapLines, LeaveStrayPointsOut) {
    std::vector<OVPoint_<int>> points;
    for (int x = 10; x < 200; x += 10) points.emplace_back(x, 50);
    // Shares its x with a point at height 50 but lies 2 pixels lower; the other 19 points are in
    // line.
    points.emplace_back(100, 52);
    const GridLines lines = FitGapLines(kImage, {50, 90}, points, 1, kCode, 9);
    ASSERT_EQ(lines.size(), 1u);  // nothing near 90
    // The line spans the whole code, although the points reach only from 10 to 190.
    EXPECT_EQ(lines[0].GetStartPoint(), OVPoint_<int>(0, 50));
    EXPECT_EQ(lines[0].GetEndPoint(), OVPoint_<int>(200, 50));
}

TEST(BoundaryPositions, LieAroundTheCentres) {
    // Inner boundaries are halves between centres, cut to whole pixels: 20 and 31 give 25. The
    // outer two lie 5 beyond the first and last centre. Three centres are too few.
    EXPECT_EQ(CentresToBoundaries({10, 20, 31, 40}), (std::vector<int>{5, 15, 25, 35, 45}));
    EXPECT_TRUE(CentresToBoundaries({10, 20, 30}).empty());
}

}  // namespace
}  // namespace orvane::lvx
