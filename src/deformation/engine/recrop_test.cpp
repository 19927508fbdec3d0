/*
 * Checks the recrop on drawn symbols, whose true corners are known, and on uniform images, where
 * only the geometry matters. ZoneOf turns a drawn picture into the zone that a detector would hand
 * over. The tests then look at the zone after the call, since ReCropStdImg moves it in place, and
 * compare it with the transform, the cut image or numbers worked out by hand.
 */
#include "deformation/engine/recrop.h"

#include <gtest/gtest.h>

#include <cmath>

#include "platform/imaging/ov_transform.h"
#include "testing/picture_matrix.h"
#include "testing/symbol_picture.h"

namespace orvane::lvx {
namespace {

using namespace orvane::testing;

// Corners are rounded to whole pixels, so the zone can be half a pixel off the drawn symbol in x
// and y. The angle is taken after the vertices are set because it depends on them.
OVRef<LVX_CodeArea> ZoneOf(const SymbolPicture& picture, uint32_t groups) {
    auto area = MakeOVRefOfObject<LVX_CodeArea>(picture.image.cols, picture.image.rows);
    OVQuadPoints vertices;
    for (int i = 0; i < 4; ++i) {
        vertices[i] = {int(std::lround(picture.corners[i].x)), int(std::lround(picture.corners[i].y))};
    }
    area->SetVertices(vertices);
    area->angle = area->GetOrientationAngle(360);
    area->formats.AddFormats(groups);
    area->moduleSize = static_cast<float>(picture.modulePixels);
    return area;
}

// Runs 6 format choices at 5 angles with and without perspective, 60 pictures in all. The fixed
// seed makes them the same on every run. The entry with two groups must take the QR route, which
// Deskew tests first.
TEST(ReCrop, CodesComeOutUpright) {
    std::mt19937 random(9);
    for (const auto& [symbology, group] :
         std::initializer_list<std::pair<const char*, uint32_t>>{{"58", BFG_QR},
                                                                 {"58", BFG_QR | BFG_MICRO_QR},
                                                                 {"71", BFG_DATAMATRIX},
                                                                 {"92", BFG_AZTEC},
                                                                 {"55", BFG_PDF417},
                                                                 {"20", BFG_LINEAR}}) {
        const DrawnSymbol symbol = DrawSymbol({symbology, "UPRIGHT AGAIN 123456", {}});
        for (double degrees : {0.0, 20.0, 90.0, 200.0, 315.0}) {
            for (double perspective : {0.0, 0.12}) {
                Look look;
                look.modulePixels = 6;
                look.degrees = degrees;
                look.perspective = perspective;
                const SymbolPicture picture = MakePicture(symbol, look, random);
                const OVRef<LVX_CodeArea> area = ZoneOf(picture, group);
                // Without two solid and two alternating edges HasDataMatrixEdges would refuse the
                // zone, and the deskew would go untested.
                if (group == BFG_DATAMATRIX) {  // printed with solid edges at the left and at the bottom
                    for (int i = 0; i < 4; ++i) area->edgeStates[i].status = i < 2 ? DMES_ALTERNATING : DMES_SOLID;
                }
                // Copied before the call, which overwrites the zone's own corners.
                const OVQuadPoints vertices = area->GetVertices();
                const OVRef<OVMatrix> transform = OVTransform::GetIdentityMatrix();
                OVRef<OVMatrix> image;
                const std::string name = std::string(symbology) + " at " + std::to_string(degrees) + ", perspective " +
                                         std::to_string(perspective);
                ASSERT_TRUE(ReCropStdImg(area, ToMatrix(picture.image), image, *transform)) << name;

                const OVQuadPoints mapped = OVTransform::CalOperatePts(vertices, transform.get());
                const OVQuadPoints& corners = area->GetVertices();
                // Zone and transform must tell the same story; two pixels leave room for corners
                // cut down to whole numbers.
                for (int i = 0; i < 4; ++i) EXPECT_LE(corners[i].DistanceTo(mapped[i]), 2) << name << " corner " << i;
                // Keeps the first edge within about 7 degrees of level and running to the right:
                // an edge 160 wide may rise or fall by less than 20. With corner 3 below corner 0,
                // turned and mirrored results are ruled out.
                EXPECT_GT(corners[1].x - corners[0].x, 8 * std::abs(corners[1].y - corners[0].y)) << name;
                EXPECT_GT(corners[3].y, corners[0].y) << name;
                EXPECT_TRUE(image->isValidPoint(corners[0]) && image->isValidPoint(corners[2])) << name;
            }
        }
    }
}

TEST(ReCrop, FinderPatternsMoveAlong) {
    std::mt19937 random(9);
    const DrawnSymbol symbol = DrawSymbol({"58", "UPRIGHT AGAIN", {}});
    Look look;
    look.modulePixels = 6;
    look.degrees = 35;
    look.perspective = 0.15;
    const SymbolPicture picture = MakePicture(symbol, look, random);
    const OVRef<LVX_CodeArea> area = ZoneOf(picture, BFG_QR);
    const cv::Point2f alongX = (picture.corners[1] - picture.corners[0]) * (1.0 / symbol.modules.cols);
    // The symbol is square, so its column count serves for the rows as well.
    const cv::Point2f alongY = (picture.corners[3] - picture.corners[0]) * (1.0 / symbol.modules.cols);
    FinderPatternRecord& finder = area->finderPatterns[0];
    // Must not be negative, or the recrop would skip measuring this finder.
    finder.score = 80;
    finder.moduleSize = 6;
    // Steps evenly from corner 0 and ignores perspective inside the symbol, so the places are
    // approximate, but close for a finder at that corner.
    const auto at = [&](double x, double y) {
        const cv::Point2f point = picture.corners[0] + alongX * x + alongY * y;
        return OVPoint_<int>(int(std::lround(point.x)), int(std::lround(point.y)));
    };
    finder.corners = {{at(0, 0), at(7, 0), at(7, 7), at(0, 7)}};
    finder.centreX = static_cast<float>(at(3.5, 3.5).x);
    finder.centreY = static_cast<float>(at(3.5, 3.5).y);

    OVRef<OVMatrix> image;
    const OVRef<OVMatrix> transform = OVTransform::GetIdentityMatrix();
    ASSERT_TRUE(ReCropStdImg(area, ToMatrix(picture.image), image, *transform));
    // The reference points into the zone, so it now shows the moved record.
    const double side = finder.corners[0].DistanceTo(finder.corners[1]);
    EXPECT_NEAR(finder.moduleSize * 7, side, 3);
    EXPECT_NEAR(finder.centreX, (finder.corners[0].x + finder.corners[2].x) / 2.0, 2);
    EXPECT_NEAR(finder.centreY, (finder.corners[0].y + finder.corners[2].y) / 2.0, 2);
    // The finder's centre lies 3.5 modules right of corner 0, about 21 pixels at a module of 6.
    // This fails if the corner order is not restored after the crop.
    EXPECT_NEAR(finder.centreX - area->GetVertices()[0].x, 3.5 * finder.moduleSize, finder.moduleSize);
}

TEST(ReCrop, ZonesWithoutDeskewAreCut) {
    const auto image = MakeOVRefOfObject<OVMatrix>(300, 300, OVMatrix::k8U, 99);
    for (uint32_t group : {BFG_LINEAR_UNDECIDED, BFG_MAXICODE, BFG_DOTCODE}) {
        const auto area = MakeOVRefOfObject<LVX_CodeArea>(300, 300);
        area->SetVertices({{{100, 100}, {200, 100}, {230, 200}, {70, 200}}});
        area->angle = 0;
        area->formats.AddFormats(group);
        OVRef<OVMatrix> cut;
        const OVRef<OVMatrix> transform = OVTransform::GetIdentityMatrix();
        ASSERT_TRUE(ReCropStdImg(area, image, cut, *transform)) << group;
        // The zone spans x from 70 to 230, which is 160, and 10 on each side makes 180. Corner 0
        // lands at 100 - 70 + 10 = 40 and 100 - 100 + 10 = 10, so the slanted sides are kept.
        EXPECT_EQ(cut->GetCols(), 180) << group;
        EXPECT_EQ(area->GetVertices()[0], (OVPoint_<int>{40, 10})) << group;
    }
}

TEST(ReCrop, FailureLeavesTheZoneAlone) {
    const auto image = MakeOVRefOfObject<OVMatrix>(300, 300, OVMatrix::k8U, 99);
    const auto area = MakeOVRefOfObject<LVX_CodeArea>(300, 300);
    // Wholly to the right of the 300 pixel wide image, so there is nothing to cut.
    const OVQuadPoints outside = {{{500, 100}, {600, 100}, {640, 200}, {470, 200}}};
    area->SetVertices(outside);
    area->formats.AddFormats(BFG_QR);
    // Starts out filled to show that a failure empties it.
    OVRef<OVMatrix> cut = image;
    const OVRef<OVMatrix> transform = OVTransform::GetIdentityMatrix();
    EXPECT_FALSE(ReCropStdImg(area, image, cut, *transform));
    EXPECT_FALSE(cut);
    EXPECT_EQ(area->GetVertices(), outside);
    // The x shift, 0 in the identity, shows that no step was appended.
    EXPECT_DOUBLE_EQ(transform->GetMat()[2], 0);
}

}  // namespace
}  // namespace orvane::lvx
