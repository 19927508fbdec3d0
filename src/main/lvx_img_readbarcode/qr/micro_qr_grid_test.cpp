/*
 * Checks the grid search on drawn symbols whose true corners are known. Each picture is tilted and
 * given perspective, turned into ink, and searched from pixel corners derived from the truth; the
 * grids found are then compared with the drawn corners in units of modules.
 */
#include "main/lvx_img_readbarcode/qr/micro_qr_grid.h"

#include <gtest/gtest.h>

#include <opencv2/imgproc.hpp>
#include <random>
#include <string>
#include <vector>

#include "platform/imaging/ov_matrix_cv.h"
#include "testing/symbol_picture.h"

namespace orvane::lvx {
namespace {

using testing::SymbolPicture;

SymbolPicture Draw(const testing::SymbolRequest& request, double modulePixels, double degrees, std::mt19937& random) {
    testing::Look look;
    look.modulePixels = modulePixels;
    look.degrees = degrees;
    look.perspective = 0.05;
    return testing::MakePicture(testing::DrawSymbol(request), look, random);
}

// An OpenCV comparison yields 255 where it holds and 0 elsewhere, so dark pixels become 255.
OVMatrix MakeInk(const cv::Mat& grey) { return FromMat(grey < 128); }

OVQuadPoints FindPixels(const testing::Corners& corners) {
    GridCorners points;
    for (int i = 0; i < 4; ++i) points[i] = {corners[i].x, corners[i].y};
    return GetCornerPixels(points);
}

// Maps the 7 by 7 module square through the perspective of the whole symbol, so the finder corners
// are as distorted as the drawn ones.
OVQuadPoints FindPattern(const testing::Corners& corners, float dimension) {
    const testing::Corners modules{cv::Point2f(0, 0), {dimension, 0}, {dimension, dimension}, {0, dimension}};
    const std::vector<cv::Point2f> pattern{{0, 0}, {7, 0}, {7, 7}, {0, 7}};
    std::vector<cv::Point2f> places;
    cv::perspectiveTransform(pattern, places, cv::getPerspectiveTransform(modules.data(), corners.data()));
    return FindPixels({places[0], places[1], places[2], places[3]});
}

double CornerError(const MicroQRGrid& grid, const SymbolPicture& picture) {
    double largest = 0;
    for (int i = 0; i < 4; ++i) {
        const cv::Point2f corner(grid.corners[i].x, grid.corners[i].y);
        largest = std::max(largest, cv::norm(corner - picture.corners[i]));
    }
    // In modules, so that one limit suits any scale: 0.5 at 6 pixels a module allows 3 pixels.
    return largest / picture.modulePixels;
}

TEST(MicroQRGrid, FollowsPerspectiveFromRoughCorners) {
    std::mt19937 random(1);
    for (int version = 1; version <= 4; ++version) {
        const int dimension = 9 + 2 * version;
        for (double degrees : {0.0, 35.0, 200.0}) {
            SCOPED_TRACE(::testing::Message() << "M" << version << " at " << degrees);
            const SymbolPicture picture =
                Draw({"97", "12345", {"--vers=" + std::to_string(version)}}, 6, degrees, random);
            const OVMatrix ink = MakeInk(picture.image);
            OVQuadPoints zone = FindPixels(picture.corners);
            // Starts the zone at another corner for M1 to M3 and leaves M4 unturned, so the search
            // has to find the finder pattern's corner itself.
            std::rotate(zone.begin(), zone.begin() + version % 4, zone.end());
            // One pixel off to the right, which the fitting has to make good.
            for (OVPoint_<int>& corner : zone) corner.x += 1;
            for (const MicroQRGrid& grid :
                 {FitMicroQRGrid(ink, zone), GrowMicroQRGrid(ink, FindPattern(picture.corners, dimension))}) {
                EXPECT_EQ(grid.dimension, dimension);
                EXPECT_GT(grid.match, 0.9);
                EXPECT_LT(CornerError(grid, picture), 0.5);
            }
        }
    }
}

TEST(MicroQRGrid, AFinderPatternOfAQRCodeHasNone) {
    std::mt19937 random(2);
    const SymbolPicture picture = Draw({"58", "0123456789", {}}, 6, 20, random);
    // 21 modules is the smallest QR code. Its timing patterns run along row 6 and column 6, not
    // along the outer edge where Micro QR has them.
    const OVQuadPoints pattern = FindPattern(picture.corners, 21);
    EXPECT_LT(GrowMicroQRGrid(MakeInk(picture.image), pattern).match, 0.8);
}

}  // namespace
}  // namespace orvane::lvx
