/*
 * Checks three measurements used to judge and move the edges of a zone: the ink share of a line,
 * the gap between a DataBar finder pattern and the end of the zone, and the mirroring of edges
 * about an Aztec bull's-eye. Tables of cases run over a small picture or a hand-filled area, with
 * expected values worked out in pixels.
 */
#include "main/lvx_barcodezoneformatdetection/edges/format_feature_bounds.h"

#include <gtest/gtest.h>

#include "main/lvx_barcodezoneformatdetection/edges/bound_judge.h"
#include "testing/binary_picture.h"

namespace orvane::lvx {
namespace {

using namespace orvane::testing;

TEST(LineBandRatio, IsThatOfTheInkiestLine) {
    const OVRef<OVMatrix> image = BinaryImage({"..........", "####......", "..........", "..........", "##########"});
    struct Case {
        int y;
        bool isBand;
        int step;
        float ratio, firstHalf;
    };
    // Row 1 has 4 dark pixels of 10, hence 0.4, and 0.8 for its first half. A bare line on the
    // empty row 2 leaves the halves at -1. With step 2 its band reaches the full row 4. In the
    // last case the neighbour above row 0 is outside the image and is passed over.
    for (const Case& c : {Case{1, false, 1, 0.4f, 0.8f}, Case{2, false, 1, 0, -1}, Case{2, true, 1, 0.4f, 0.8f},
                          Case{2, true, 2, 1, 1.2f}, Case{0, true, 1, 0.4f, 0.8f}}) {
        float halves[2] = {-1, -1};
        EXPECT_FLOAT_EQ(CalcLineBandRatio(*image, {{0, c.y}, {9, c.y}}, c.isBand, c.step, halves), c.ratio);
        EXPECT_FLOAT_EQ(halves[0], c.firstHalf) << c.y << ", " << c.step;
    }
}

// Finder patterns lie 20 modules from the ends of a GS1 DataBar symbol.
TEST(DataBarClearance, ComparesTheEndsWithTheFinderPatterns) {
    constexpr float kModule = 2;
    struct Case {
        int right;  // edge of the zone; the pattern ends at 100
        bool hasLayout;
        int status, distance;
    };
    using Clearance = DataBarEdgeClearance;
    // At 2 pixels a module, 20 modules are 40 pixels, so an edge at 140 fits. Without a layout the
    // distance is still reported, but not judged.
    for (const Case& c : {Case{90, true, Clearance::kTooNear, -10}, Case{120, true, Clearance::kTooNear, 20},
                          Case{140, true, Clearance::kFitting, 40}, Case{160, true, Clearance::kTooFar, 60},
                          Case{160, false, Clearance::kNotMeasured, 60}}) {
        LVX_CodeArea area(300, 100);
        area.SetVertices({{{10, 10}, {c.right, 10}, {c.right, 60}, {10, 60}}});
        area.moduleSize = kModule;
        area.dataBar.rowCount = 1;
        area.dataBar.rows[0].finderCount = 1;
        area.dataBar.rows[0].finders[0].start = {70, 30};
        area.dataBar.rows[0].finders[0].end = {100, 30};
        area.dataBar.layoutFlags[1] = c.hasLayout;
        const DataBarClearance clearance = MeasureDataBarEdgeClearance(area);
        EXPECT_EQ(clearance.edge1.status, c.status) << c.right;
        EXPECT_EQ(clearance.edge1.distance, c.distance) << c.right;
    }
}

TEST(CentreOnBullseye, MovesEdgesThatStoppedShort) {
    constexpr float kModule = 10;
    constexpr int kTolerance = 2;  // pixels
    const OVQuadPoints whole = {{{100, 100}, {330, 100}, {330, 330}, {100, 330}}};
    struct Case {
        const char* name;
        OVQuadPoints found, expected;
    };
    // The right edge is 214 pixels high, the left one 230. Such a slant must not pass for an edge
    // that stopped short.
    const OVQuadPoints inPerspective = {{{100, 100}, {330, 108}, {330, 322}, {100, 330}}};
    for (const Case& c : std::vector<Case>{
             {"whole", whole, whole},
             {"an edge too far inside", {{{100, 100}, {270, 100}, {270, 330}, {100, 330}}}, whole},
             {"a corner cut off", {{{100, 100}, {330, 100}, {330, 330}, {140, 330}}}, whole},
             {"two edges too far inside", {{{150, 100}, {330, 100}, {330, 280}, {150, 280}}}, whole},
             {"perspective", inPerspective, inPerspective},
         }) {
        LVX_CodeArea area(430, 430);
        area.SetVertices(c.found);
        area.aztec.moduleSize = kModule;
        // The whole zone reaches 115 pixels to each side of 215. A right edge at 270 is only 55
        // away, so it must come out at 330.
        area.aztec.centreX = area.aztec.centreY = 215;
        area.aztec.corners = {{{170, 170}, {260, 170}, {260, 260}, {170, 260}}};
        CentreOnBullseye(area);
        for (size_t i = 0; i < 4; ++i) {
            EXPECT_LE(area.GetVertices()[i].DistanceTo(c.expected[i]), kTolerance) << c.name << ", corner " << i;
        }
    }
}

}  // namespace
}  // namespace orvane::lvx
