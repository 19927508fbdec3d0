/*
 * Checks the turning of short edges on a drawn Code 128 whose zone is skewed by known amounts, and
 * on a zone without height. Since the bars are drawn upright, the two ends of each turned side
 * should have nearly the same x.
 */
#include "decode/modes/short_edge_straightening.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "testing/linear_codes.h"
#include "testing/linear_zone.h"
#include "testing/qr_zone.h"

namespace orvane::lvx {
namespace {

TEST(ShortEdgeStraightening, EdgesAreTurnedAlongTheBars) {
    std::mt19937 random(testing::TestSeed(6));
    testing::Look look;
    look.blurModules = 0.4;
    look.marginModules = 14;
    const auto picture =
        testing::MakePicture(testing::DrawSymbol(testing::GetLinearCode(BF_CODE_128).request), look, random);
    for (int tilt : {0, 5, -5, 12, -12}) {
        testing::LinearZone zone(picture);
        OVQuadPoints vertices = zone.area.GetVertices();
        // Top corners go one way and bottom corners the other, so a tilt of 12 sets the ends 24
        // pixels apart.
        for (int i : {0, 1}) vertices[i].x += tilt;
        for (int i : {2, 3}) vertices[i].x -= tilt;
        zone.area.SetVertices(vertices);
        EXPECT_EQ(StraightenShortEdges(*testing::ToOVMatrix(picture.image), zone.area, 1), tilt != 0) << tilt;
        const OVQuadPoints& found = zone.area.GetVertices();
        EXPECT_LE(std::abs(found[0].x - found[3].x), 5) << tilt;
        EXPECT_LE(std::abs(found[1].x - found[2].x), 5) << tilt;
    }
}

TEST(ShortEdgeStraightening, FlatZonesStayAsTheyAre) {
    LVX_CodeArea area(400, 100);
    // Top and bottom edges coincide, so the short edges have no length and no direction to
    // improve.
    area.SetVertices({{{10, 50}, {390, 50}, {390, 50}, {10, 50}}});
    EXPECT_FALSE(StraightenShortEdges(OVMatrix(100, 400, OVMatrix::k8U), area, 1));
}

}  // namespace
}  // namespace orvane::lvx
