/*
 * Checks three geometry helpers on symbols drawn into synthetic pictures. DrawZone renders a
 * symbol at kModule pixels per module and yields both the binary picture and the outline known
 * from the drawing. The tests pass a shortened, cut or turned version of that outline to a helper
 * and compare the answer with the known outline or with the borders of the picture.
 */
#include "main/lvx_main/entry/component_geometry.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "testing/linear_zone.h"

namespace orvane::lvx {
namespace {

constexpr int kModule = 4;

testing::LinearZone DrawZone(const testing::SymbolRequest& request, int height, double marginModules) {
    // The fixed seed gives each zone the same random sequence on every run, so a failure can be
    // repeated.
    std::mt19937 random(1);
    return testing::LinearZone(testing::MakePicture(testing::DrawSymbol(request, height),
                                                    {.modulePixels = kModule, .marginModules = marginModules}, random));
}

// Keeps each x and replaces only the y: vertices 0 and 1 are the upper edge, 2 and 3 the lower
// one, so v has to start at a top corner and go round.
OVQuadPoints BetweenRows(const OVQuadPoints& v, int top, int bottom) {
    return {OVPoint_<int>(v[0].x, top), {v[1].x, top}, {v[2].x, bottom}, {v[3].x, bottom}};
}

TEST(ComponentGeometry, LinearEdgesFollowTheBars) {
    for (double margin : {6.0, 0.0}) {  // or to the end of the image
        const testing::LinearZone zone = DrawZone({"20", "Linear part", {}}, 30, margin);
        const OVQuadPoints& truth = zone.area.GetVertices();
        // Both edges start 12 pixels, or three modules, inside the symbol, so they have to move
        // outwards to come within 2 pixels of the truth.
        OVQuadPoints code = BetweenRows(truth, truth[0].y + 12, truth[3].y - 12);
        RefineLinearEdgesByPattern(code, kModule, zone.area, *zone.binary);
        EXPECT_NEAR(code[0].y, truth[0].y, 2) << margin;
        EXPECT_NEAR(code[3].y, truth[3].y, 2) << margin;
    }
}

TEST(ComponentGeometry, ComponentsStandAboveGoodsCodes) {
    const testing::LinearZone composite = DrawZone({"130", "[21]1234", {"--primary=331234567890"}}, 0, 6);
    const testing::LinearZone alone = DrawZone({"13", "331234567890", {"--guarddescent=0"}}, 40, 6);
    // The bars are the lower part of the composite symbol, with the guards below them.
    const OVQuadPoints& whole = composite.area.GetVertices();
    // Forty pixels above the lower edge, clear of the guards, so this row is a sample of the plain
    // bars.
    const int bottom = whole[3].y - 10 * kModule;
    // Climbs while the row above equals the sample pixel by pixel; the first row that differs
    // marks the upper end of the bars.
    int top = bottom;
    const auto isSameRow = [&](int y) {
        const uint8_t *row = composite.binary->ptr(y), *lowest = composite.binary->ptr(bottom);
        return std::equal(row, row + composite.binary->GetCols(), lowest);
    };
    while (top > 0 && isSameRow(top - 1)) --top;
    const auto found = FindCompositeAboveEanUpc(*composite.binary, BetweenRows(whole, top, bottom), kModule);
    ASSERT_TRUE(found);
    EXPECT_NEAR((*found)[0].y, whole[0].y, 2 * kModule);
    EXPECT_LT((*found)[3].y, top);
    EXPECT_FALSE(FindCompositeAboveEanUpc(*alone.binary, alone.area.GetVertices(), kModule));
}

TEST(ComponentGeometry, WidenedSidesStayInTheImage) {
    const testing::LinearZone zone = DrawZone({"20", "Linear part", {}}, 30, 2);
    for (int first = 0; first < 4; ++first) {
        // Each of the four vertices takes its turn as the first, so the helper can't count on a
        // particular side coming first.
        const OV_Quad turned(OV_Quad(zone.area.GetVertices()), first);
        OVQuadPoints quad = turned.GetVertices();
        WidenComponentQuad(quad, *zone.binary, kModule, kGapBesideComponent);
        for (const OVPoint_<int>& corner : quad) {
            EXPECT_GE(std::min(corner.x, corner.y), 0) << first;
            // The upper limits are inclusive: a corner may lie at GetCols(), one past the last
            // pixel column.
            EXPECT_LE(corner.x, zone.binary->GetCols()) << first;
            EXPECT_LE(corner.y, zone.binary->GetRows()) << first;
        }
    }
}

}  // namespace
}  // namespace orvane::lvx
