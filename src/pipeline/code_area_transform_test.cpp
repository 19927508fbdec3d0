/*
 * Checks that a zone's corners, sizes and format records stay consistent when it is mapped or cut
 * out of an image. The mapping tests use small hand-made quads whose results can be worked out on
 * paper. The cropping tests use both flat images, where only sizes and offsets matter, and drawn
 * symbols, where pixels under the mapped corners show whether the returned transform fits the cut.
 */
#include "pipeline/code_area_transform.h"

#include <gtest/gtest.h>

#include <cmath>

#include "platform/imaging/ov_transform.h"
#include "testing/picture_matrix.h"
#include "testing/symbol_picture.h"

namespace orvane::lvx {
namespace {

using namespace orvane::testing;
using Point = OVPoint_<int>;

LVX_CodeArea AreaOf(const OVQuadPoints& vertices, uint32_t groups) {
    LVX_CodeArea area(1000, 1000);
    area.SetVertices(vertices);
    area.formats.AddFormats(groups);
    return area;
}

// Unlike AreaOf this also sets the angle, which the crops of turned symbols rely on. Corners are
// rounded to whole pixels, so results can be off by a fraction of a pixel.
LVX_CodeArea ZoneOf(const Corners& corners, uint32_t groups) {
    OVQuadPoints vertices;
    for (int i = 0; i < 4; ++i) vertices[i] = {int(std::lround(corners[i].x)), int(std::lround(corners[i].y))};
    LVX_CodeArea area = AreaOf(vertices, groups);
    area.angle = area.GetOrientationAngle(360);
    return area;
}

TEST(TransformCodeArea, SizesFollowTheScale) {
    LVX_CodeArea area = AreaOf({{{100, 100}, {200, 100}, {200, 200}, {100, 200}}}, BFG_QR);
    area.moduleSize = 4;
    // Only finder 1 gets a positive module size, so only its record is mapped. The serial of 0 set
    // below does the same for the refined bounds.
    area.finderPatterns[1].moduleSize = 4;
    area.finderPatterns[1].centreX = 186.5f;
    area.finderPatterns[1].centreY = 114;
    area.refinedBounds.zoneSerial = 0;
    area.refinedBounds.pitchA = 5;
    area.refinedBounds.marks = {{110, 120}};

    const OVRef<OVMatrix> transform = OVTransform::GetIdentityMatrix();
    // The shift is subtracted: x becomes x - 10 and y becomes y - 20. It changes no edge length,
    // so the module size must stay 4.
    OVTransform::AddShiftToOperateMat(*transform, 10, 20);
    EXPECT_FLOAT_EQ(TransformCodeAreaToImage(area, transform.get())->moduleSize, 4);
    OVTransform::AddScaleTimeToOperateMat(*transform, 2, 2);
    const OVRef<LVX_CodeArea> mapped = TransformCodeAreaToImage(area, transform.get());
    // Vertex (200, 200) is shifted to (190, 180) and then doubled. The finder centre follows the
    // same path with its fraction, (186.5 - 10) * 2 = 353.
    EXPECT_EQ(mapped->GetVertices()[2], Point(380, 360));
    EXPECT_FLOAT_EQ(mapped->moduleSize, 8);
    EXPECT_FLOAT_EQ(mapped->finderPatterns[1].moduleSize, 8);
    EXPECT_FLOAT_EQ(mapped->finderPatterns[1].centreX, 353);
    EXPECT_EQ(mapped->refinedBounds.pitchA, 10);
    EXPECT_EQ(mapped->refinedBounds.marks[0], Point(200, 200));
    EXPECT_EQ(area.GetVertices()[2], Point(200, 200));

    EXPECT_FALSE(TransformCodeAreaToImage(area, nullptr));
    // The rotation matrix isn't 3 x 3, so it is refused like a null one.
    EXPECT_FALSE(TransformCodeAreaToImage(area, OVTransform::GetRotationMatrix({0, 0}, 30, 1).get()));
}

TEST(TransformCodeArea, PDF417WidthsStayOrdered) {
    LVX_CodeArea area = AreaOf({{{0, 0}, {100, 0}, {100, 50}, {0, 50}}}, BFG_PDF417);
    area.pdf417.startFound = area.pdf417.stopFound = true;
    area.pdf417.minCodewordWidth = 10;
    area.pdf417.maxCodewordWidth = 20;
    area.pdf417.startPatternPoints[0] = {0, 10};
    area.pdf417.startPatternPoints[1] = {20, 10};
    area.pdf417.stopPatternPoints[0] = {80, 10};
    area.pdf417.stopPatternPoints[1] = {90, 10};
    // The start pattern measures 20 and the stop pattern 10, so the minimum is 20 and the maximum
    // 10 until they are swapped.
    MapFormatRecordsThroughTransform(area, OVTransform::GetIdentityMatrix().get(), nullptr);
    EXPECT_FLOAT_EQ(area.pdf417.minCodewordWidth, 10);
    EXPECT_FLOAT_EQ(area.pdf417.maxCodewordWidth, 20);
}

TEST(SameCodeArea, MatchesVerticesWithinTheTolerance) {
    const LVX_CodeArea area = AreaOf({{{10, 10}, {50, 10}, {50, 50}, {10, 50}}}, BFG_QR);
    struct Case {
        const char* name;
        OVQuadPoints vertices;
        uint32_t groups;
        bool ignoreGroups, same, exact;
    };
    // The tolerance is 5 both ways: corners that are 4 off still match, one that is exactly 5 off
    // doesn't. Where the zones differ, exact keeps the false it was set to before the call.
    for (const Case& c : {
             Case{"renumbered", {{{50, 10}, {50, 50}, {10, 50}, {10, 10}}}, BFG_QR, false, true, true},
             Case{"just inside", {{{14, 10}, {50, 10}, {50, 46}, {10, 50}}}, BFG_QR, false, true, false},
             Case{"at the tolerance", {{{15, 10}, {50, 10}, {50, 50}, {10, 50}}}, BFG_QR, false, false, false},
             Case{"another format", area.GetVertices(), BFG_AZTEC, false, false, false},
             Case{"another format, ignored", area.GetVertices(), BFG_AZTEC, true, true, true},
         }) {
        bool exact = false;
        EXPECT_EQ(IsSameCodeArea(area, AreaOf(c.vertices, c.groups), 5, 5, &exact, c.ignoreGroups), c.same) << c.name;
        EXPECT_EQ(exact, c.exact) << c.name;
    }
}

// A margin of -1 leaves the choice to the crop. In the table, margin is the one left and right,
// marginAbove the one above and below; they differ only for the postal code.
TEST(CropMargin, DependsOnFormatAndSize) {
    struct Case {
        const char* name;
        uint32_t groups;
        int width, height;
        float moduleSize;
        int margin, marginAbove;
    };
    for (const Case& c : {
             Case{"linear", BFG_LINEAR, 200, 60, 1, 7, 7},
             Case{"small linear", BFG_LINEAR, 20, 20, 1, 5, 5},
             Case{"linear with large modules", BFG_LINEAR, 200, 60, 3, 7, 7},
             Case{"postal with large modules", BFG_POSTAL, 200, 60, 3, 12, 7},
             Case{"large linear", BFG_LINEAR, 400, 400, 2, 32, 32},
             Case{"QR with large modules", BFG_QR, 300, 300, 12.7f, 12, 12},
             Case{"QR with small modules", BFG_QR, 300, 300, 8, 10, 10},
             Case{"PDF417", BFG_PDF417, 200, 100, 2, 15, 15},
         }) {
        // The image leaves room for the largest case: a zone from 100 to 499 with a margin of 32
        // ends at 531, so no cut is clipped at the border.
        const OVMatrix image(600, 600, OVMatrix::k8U, 200);
        LVX_CodeArea area =
            AreaOf({{{100, 100}, {99 + c.width, 100}, {99 + c.width, 99 + c.height}, {100, 99 + c.height}}}, c.groups);
        area.angle = 0;
        area.moduleSize = c.moduleSize;
        OVMatrix cut;
        const OVRef<OVMatrix> transform = OVTransform::GetIdentityMatrix();
        ASSERT_TRUE(CropBarcodeRegion(&image, area, &cut, -1, 0, transform.get(), 1, 3)) << c.name;
        // The left edge at x = 100 must land at the margin. For the first case that is a shift of
        // 7 - 100 = -93, a cut 199 + 14 = 213 wide and 59 + 14 = 73 high.
        EXPECT_DOUBLE_EQ(transform->GetMat()[2], c.margin - 100) << c.name;
        EXPECT_EQ(cut.GetCols(), c.width - 1 + 2 * c.margin) << c.name;
        EXPECT_EQ(cut.GetRows(), c.height - 1 + 2 * c.marginAbove) << c.name;
    }
}

// Share of the corners' neighbourhood that looks as it does in the picture, ink inside and paper outside.
void ExpectCornersOnTheCode(const OVMatrix& image, const OVQuadPoints& corners, double modulePixels,
                            const std::string& name) {
    // The fourth corner of a QR code has no finder, so its module may be light or dark and can't
    // be checked.
    for (int corner : {0, 1, 3}) {  // finders
        const Point &p = corners[corner], &opposite = corners[(corner + 2) % 4];
        const double length = p.DistanceTo(opposite);
        // Walks along the diagonal, where one module is sqrt(2) module widths long. At 6 pixels
        // per module, 0.5 goes 3 pixels inwards along both sides, to the middle of the corner
        // module; -0.6 ends up outside in the quiet zone.
        const auto at = [&](double modules) {
            const double way = modules * modulePixels * std::sqrt(2.0) / length;
            const Point pixel(int(std::lround(p.x + (opposite.x - p.x) * way)),
                              int(std::lround(p.y + (opposite.y - p.y) * way)));
            // A point outside the cut gives -1, so a cut without room for the quiet zone fails the
            // paper check.
            return image.isValidPoint(pixel) ? image.ptr(pixel.y)[pixel.x] : -1;
        };
        EXPECT_LT(at(0.5), 110) << name << " corner " << corner;
        EXPECT_GT(at(-0.6), 145) << name << " corner " << corner;
    }
}

TEST(CropBarcodeRegion, TransformLeadsFromPictureToCut) {
    // The fixed seed makes the pictures the same on each run.
    std::mt19937 random(3);
    const DrawnSymbol symbol = DrawSymbol({"58", "TURNED AND CUT OUT", {}});
    // 2 degrees is below the tolerance of 3 passed to the crop, while 30 and 200 are far from any
    // upright position.
    for (double degrees : {0.0, 2.0, 30.0, 90.0, 200.0}) {
        for (int scale : {1, 2}) {
            Look look;
            look.modulePixels = 6;
            look.degrees = degrees;
            const SymbolPicture picture = MakePicture(symbol, look, random);
            LVX_CodeArea area = ZoneOf(picture.corners, BFG_QR);
            area.moduleSize = 6;
            area.finderPatterns[0].moduleSize = 6;
            // A finder is 7 modules wide, so its centre lies 3.5 modules in from the corner on
            // both axes. That is 3.5 / columns of the diagonal, or one sixth for 21 columns.
            const cv::Point2f centre =
                picture.corners[0] + (picture.corners[2] - picture.corners[0]) * (3.5 / symbol.modules.cols);
            area.finderPatterns[0].centreX = centre.x;
            area.finderPatterns[0].centreY = centre.y;

            OVMatrix cut;
            const OVRef<OVMatrix> transform = OVTransform::GetIdentityMatrix();
            const std::string name = std::to_string(degrees) + " x" + std::to_string(scale);
            ASSERT_TRUE(CropBarcodeRegion(ToMatrix(picture.image).get(), area, &cut, -1, 0, transform.get(), scale, 3))
                << name;
            // The crop leaves the zone's corners in picture coordinates, so they are mapped here.
            // The finder centre has already been moved into the cut and is used below as it
            // stands.
            const OVQuadPoints corners = OVTransform::CalOperatePts(area.GetVertices(), transform.get());
            ExpectCornersOnTheCode(cut, corners, 6 * scale, name);
            // The top edge must come out nearly level and run from left to right, however the
            // symbol was turned. The bound grows with the scale, so it stays 4 pixels of the
            // picture.
            EXPECT_NEAR(corners[0].y, corners[1].y, 4 * scale) << name;
            EXPECT_LT(corners[0].x, corners[1].x) << name;
            EXPECT_LT(cut.ptr(int(area.finderPatterns[0].centreY))[int(area.finderPatterns[0].centreX)], 110) << name;
        }
    }
}

TEST(CropBarcodeRegion, BarsAreCutToTheirOwnHeight) {
    std::mt19937 random(5);
    Look look;
    look.modulePixels = 3;
    look.degrees = 30;
    const SymbolPicture picture = MakePicture(DrawSymbol({"20", "Code 128", {}}), look, random);
    LVX_CodeArea area = ZoneOf(picture.corners, BFG_LINEAR);
    OVMatrix cut;
    ASSERT_TRUE(CropBarcodeRegion(ToMatrix(picture.image).get(), area, &cut, -1, 0, nullptr, 1, 3));
    // The height is that of the bars themselves; an upright box around the code turned by 30
    // degrees would be much taller. The null matrix also checks that the transform may be left
    // out.
    EXPECT_NEAR(cut.GetRows(), 120, 4);
}

TEST(CropBarcodeRegion, ZonesOutsideTheImageAreRefused) {
    const OVMatrix image(100, 100, OVMatrix::k8U);
    // The zones span x from -200 to -170 and from 150 to 180, entirely left and right of the 100
    // columns, while their rows lie within the image. The output must stay empty on refusal.
    for (int x : {-200, 150}) {
        LVX_CodeArea area = AreaOf({{{x, 10}, {x + 30, 10}, {x + 30, 40}, {x, 40}}}, BFG_QR);
        OVMatrix cut;
        EXPECT_FALSE(CropBarcodeRegion(&image, area, &cut, -1, 0, nullptr, 1, 3));
        EXPECT_TRUE(cut.empty());
    }
}

}  // namespace
}  // namespace orvane::lvx
