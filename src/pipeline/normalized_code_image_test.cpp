/*
 * Checks that PDF417 pictures come out level, the right way round and with the caller's points in
 * place, and that Rectify refuses extreme perspective. The first test draws a symbol, distorts it
 * and looks at both the corners and the pixels of the result. The second works on a blank image,
 * since the corners alone decide.
 */
#include "pipeline/normalized_code_image.h"

#include <gtest/gtest.h>

#include <cmath>

#include "platform/imaging/ov_transform.h"
#include "testing/picture_matrix.h"
#include "testing/symbol_picture.h"

namespace orvane::lvx {
namespace {

using namespace orvane::testing;

TEST(NormalizedCodeImage, RowsLieLevelAndPointsMoveAlong) {
    // A fixed seed keeps the pictures the same from run to run.
    std::mt19937 random(3);
    const DrawnSymbol symbol = DrawSymbol({"55", "Rows of codewords, read from left to right", {}});
    ASSERT_FALSE(symbol.modules.empty()) << symbol.error;
    struct Case {
        double degrees, perspective;
    };
    // 359.5 is a slight tilt that wraps around the full circle, and the last case adds perspective
    // that turning alone cannot undo.
    for (const Case& c : {Case{0, 0}, Case{359.5, 0}, Case{40, 0}, Case{180, 0}, Case{25, 0.06}}) {
        Look look;
        look.modulePixels = 4;
        look.degrees = c.degrees;
        look.perspective = c.perspective;
        const SymbolPicture picture = MakePicture(symbol, look, random);
        LVX_CodeArea area(picture.image.cols, picture.image.rows);
        OVQuadPoints vertices;
        for (int i = 0; i < 4; ++i) {
            vertices[i] = {int(std::lround(picture.corners[i].x)), int(std::lround(picture.corners[i].y))};
        }
        area.SetVertices(vertices);
        PointLists lists;
        // Corner 1 also travels as a caller's point.
        lists.first.emplace_back(float(vertices[1].x), float(vertices[1].y));

        OVMatrix upright;
        float corners[8];
        ASSERT_TRUE(GetNormalizedCodeAreaImage(*ToMatrix(picture.image), area, &upright, corners, &lists)) << c.degrees;
        EXPECT_NEAR(corners[1], corners[3], 2.5) << c.degrees;
        EXPECT_NEAR(corners[5], corners[7], 2.5) << c.degrees;
        EXPECT_NEAR(corners[0], corners[6], 2.5) << c.degrees;
        // The signed difference also rules out a symbol left upside down.
        EXPECT_GT(corners[2], corners[0] + 200) << c.degrees;
        // Much tighter than the limits above, because the point and the corner pass through
        // identical steps.
        EXPECT_NEAR(lists.first[0].x, corners[2], 0.01) << c.degrees;
        // The start pattern begins with a bar of eight modules over the full height.
        const int x = int(corners[0]) + 12;
        // At four pixels a module the bar is about 32 wide, so 12 pixels in is dark, and 6 pixels
        // before the corner is light.
        for (double way : {0.1, 0.5, 0.9}) {
            const int y = int(corners[1] + (corners[7] - corners[1]) * way);
            EXPECT_LT(upright.ptr(y)[x], 110) << c.degrees << " " << way;
            EXPECT_GT(upright.ptr(y)[int(corners[0]) - 6], 145) << c.degrees << " " << way;
        }
    }
}

TEST(CodePicture, RefusesWhatPerspectiveWouldBlowUp) {
    struct Case {
        const char* name;
        std::array<OVPoint_<float>, 4> corners;
    };
    for (const Case& c : {
             // At the top edge the trapezoid is about 57 wide and its target is 360, so 400 pixels
             // would grow to about 2540, above the limit of 1600.
             Case{"vanishing point just outside", {{{150, 50}, {250, 50}, {380, 350}, {20, 350}}}},
             Case{"three corners on a line", {{{100, 100}, {200, 200}, {300, 300}, {50, 300}}}},
         }) {
        CodePicture picture;
        picture.image = OVMatrix(400, 400, OVMatrix::k8U, 99);
        picture.corners = c.corners;
        EXPECT_FALSE(picture.Rectify(16, BarcodeFormatContainer(BFG_PDF417))) << c.name;
        EXPECT_EQ(picture.image.GetCols(), 400) << c.name;
        EXPECT_EQ(picture.corners, c.corners) << c.name;
    }
}

}  // namespace
}  // namespace orvane::lvx
