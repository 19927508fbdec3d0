/*
 * Checks that bent symbols come out upright, by drawing known symbols, bending their pictures and
 * running CodeBounds on them. MakeBentCode prepares the grey and binary images and the corners.
 * CountWrongModules then lays the symbol's module grid over the output by the four tracked corners
 * and compares colours. A small share of wrong modules is tolerated, since a grid laid by corners
 * alone shows up any bend that is left.
 */
#include "deformation/engine/code_bounds.h"

#include <gtest/gtest.h>

#include <opencv2/imgproc.hpp>

#include "testing/bent_picture.h"
#include "testing/picture_matrix.h"

namespace orvane::lvx {
namespace {

using namespace orvane::testing;

struct BentCode {
    SymbolPicture picture;
    OVRef<OVMatrix> grey, binary;
    OVQuadPoints corners;
};

// The fixed seed makes the picture the same in every run. The 10 pixels a module must agree with
// the module size that the test hands to CodeBounds.
BentCode MakeBentCode(const DrawnSymbol& symbol, const Bend& bend) {
    std::mt19937 random(3);
    Look look;
    look.modulePixels = 10;
    BentCode code{BendPicture(MakePicture(symbol, look, random), bend), {}, {}, {}};
    cv::Mat binary;
    // Inverted, because CodeBounds expects ink as 255: grey values up to 128 become ink.
    cv::threshold(code.picture.image, binary, 128, 255, cv::THRESH_BINARY_INV);
    code.grey = ToMatrix(code.picture.image);
    code.binary = ToMatrix(binary);
    for (int i = 0; i < 4; ++i) {
        code.corners[size_t(i)] = {int(code.picture.corners[size_t(i)].x), int(code.picture.corners[size_t(i)].y)};
    }
    return code;
}

// Modules whose colour in the upright image is the wrong one, when it is read by its corners alone.
int CountWrongModules(const DrawnSymbol& symbol, const CodeBounds& bounds) {
    // The first four tracked points are the corners, clockwise from the top left like the module
    // corners they are paired with below.
    std::vector<cv::Point2f> corners;
    for (int i = 0; i < 4; ++i) {
        corners.emplace_back(float(bounds.trackedPoints[size_t(i)].x), float(bounds.trackedPoints[size_t(i)].y));
    }
    const float width = float(symbol.modules.cols), height = float(symbol.modules.rows);
    const std::vector<cv::Point2f> modules = {{0, 0}, {width, 0}, {width, height}, {0, height}};
    const cv::Mat toImage = cv::getPerspectiveTransform(modules, corners);
    std::vector<cv::Point2f> centres, places;
    for (int y = 0; y < symbol.modules.rows; ++y) {
        // Half a module is added to sample at the middle, where a slight shift does no harm:
        // module (3, 0) is read at (3.5, 0.5).
        for (int x = 0; x < symbol.modules.cols; ++x) centres.emplace_back(float(x) + 0.5f, float(y) + 0.5f);
    }
    cv::perspectiveTransform(centres, places, toImage);
    int wrong = 0;
    for (size_t i = 0; i < places.size(); ++i) {
        const OVPoint_<int> p(int(places[i].x), int(places[i].y));
        // A place outside the image counts as light, so a dark module that falls there is wrong.
        const bool isDark = bounds.outputImage->isValidPoint(p) && bounds.outputImage->ptr(p.y)[p.x] < 128;
        // Truncating the centre gives back the module's index, 3.5 becoming 3.
        wrong += isDark != (symbol.modules.at<uint8_t>(int(centres[i].y), int(centres[i].x)) < 128);
    }
    return wrong;
}

TEST(CodeBounds, BentCodesAreDrawnUpright) {
    constexpr double kArc = 3.14;
    const struct {
        const char* name;
        SymbolRequest request;
        Bend bend;
        bool isSquare;
    } cases[] = {
        {"flat QR code", {"58", "THIRTEEN BENT SHEETS", {"--vers=3"}}, {}, true},
        {"QR code on a flat arc", {"58", "THIRTEEN BENT SHEETS", {"--vers=3"}}, {0, 10, kArc, kArc}, true},
        {"QR code on an arc", {"58", "THIRTEEN BENT SHEETS", {"--vers=3"}}, {0, 40, kArc, kArc}, true},
        {"QR code on an upright arc", {"58", "THIRTEEN BENT SHEETS", {"--vers=3"}}, {30, 0, kArc, kArc}, true},
        {"DataMatrix code on an arc", {"71", "THIRTEEN BENT SHEETS", {"--vers=9"}}, {0, 30, kArc, kArc}, false},
    };
    for (const auto& [name, request, bend, isSquare] : cases) {
        const DrawnSymbol symbol = DrawSymbol(request);
        const BentCode code = MakeBentCode(symbol, bend);
        CodeBounds bounds(code.grey, code.binary, 10, code.corners, nullptr);
        // Set for the flat code as well, so its straight sides go through the arc model too.
        bounds.isTopBottomCurved = bounds.isLeftRightCurved = true;
        bounds.squareOutput = isSquare;
        // Has to stop the test on failure, since the count reads the output image.
        ASSERT_TRUE(bounds.DetectCodeBounds()) << name;
        // Allows one module in fifty, rounded down: 16 of 841.
        EXPECT_LE(CountWrongModules(symbol, bounds), int(symbol.modules.total()) / 50) << name;
    }
}

}  // namespace
}  // namespace orvane::lvx
