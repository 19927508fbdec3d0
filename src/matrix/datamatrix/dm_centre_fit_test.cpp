/*
 * Draws symbols whose true corners are known, shifts those corners by a few pixels, and checks
 * that the fitted grid still lands on the corner modules. The error is measured in modules, so one
 * limit serves for all cases.
 */
#include "matrix/datamatrix/dm_centre_fit.h"

#include <gtest/gtest.h>

#include <opencv2/imgproc.hpp>
#include <random>

#include "platform/imaging/ov_matrix_cv.h"
#include "platform/imaging/ov_transform.h"
#include "testing/symbol_picture.h"

namespace orvane::lvx {
namespace {

// How far the grid is off at the worst of the corner modules, in modules.
double MeasureGridError(const OVMatrix& toImage, const testing::SymbolPicture& picture, float columns, float rows) {
    // The true transform is built from the outer borders, but compared at the middles of the
    // corner modules, half a module further in.
    const testing::Corners grid{cv::Point2f(0, 0), {columns, 0}, {columns, rows}, {0, rows}};
    const std::vector<cv::Point2f> centres{
        {0.5f, 0.5f}, {columns - 0.5f, 0.5f}, {columns - 0.5f, rows - 0.5f}, {0.5f, rows - 0.5f}};
    std::vector<cv::Point2f> places;
    cv::perspectiveTransform(centres, places, cv::getPerspectiveTransform(grid.data(), picture.corners.data()));
    std::vector<OVPoint_<float>> modules, fitted;
    for (const cv::Point2f& centre : centres) modules.emplace_back(centre.x, centre.y);
    OVTransform::OVPerspectiveTransform(modules, fitted, &toImage);
    double largest = 0;
    for (size_t i = 0; i < places.size(); ++i) {
        largest = std::max(largest, cv::norm(places[i] - cv::Point2f(fitted[i].x, fitted[i].y)));
    }
    // At 8 pixels to a module, the limit of 0.35 below allows 2.8 pixels.
    return largest / picture.modulePixels;
}

TEST(DataMatrixCentreFit, RoughBordersMoveOntoTheModules) {
    struct Case {
        const char* name;
        const char* version;
        float columns, rows;
        double degrees;
        // In the order top left, top right, bottom right, bottom left. A shift of 4 is half a
        // module here.
        int shifts[4][2];  // of the corners, in pixels
    };
    // The seed is fixed and the generator is shared, so the order of the cases matters for what it
    // yields.
    std::mt19937 random(3);
    for (const Case& c : std::vector<Case>{
             {"top too low", "--vers=5", 18, 18, 0, {{0, 4}, {0, 4}, {0, 0}, {0, 0}}},
             {"turned, too small on the right", "--vers=7", 22, 22, 12, {{0, 0}, {-4, 0}, {-4, 0}, {0, 0}}},
             {"rectangle, left side outside", "--vers=28", 36, 12, 3, {{-3, 0}, {0, 0}, {0, 0}, {-3, 0}}},
         }) {
        SCOPED_TRACE(c.name);
        testing::Look look;
        look.modulePixels = 8;
        look.degrees = c.degrees;
        const testing::SymbolPicture picture =
            testing::MakePicture(testing::DrawSymbol({"71", "12345", {c.version}}), look, random);
        // The comparison gives 255 for dark pixels and 0 for the others.
        const OVMatrix ink = FromMat(picture.image < 128);
        LVX_CodeArea symbol(ink.GetCols(), ink.GetRows());
        OVQuadPoints corners;
        for (int i = 0; i < 4; ++i) {
            corners[i] = {cvRound(picture.corners[i].x) + c.shifts[i][0],
                          cvRound(picture.corners[i].y) + c.shifts[i][1]};
        }
        symbol.SetVertices(corners);
        const OVRef<OVMatrix> toImage = FitGridToModuleCentres(ink, symbol, int(c.columns), int(c.rows));
        // Ends the whole test on null, since the next line dereferences the transform.
        ASSERT_TRUE(toImage);
        EXPECT_LT(MeasureGridError(*toImage, picture, c.columns, c.rows), 0.35);
    }
}

}  // namespace
}  // namespace orvane::lvx
