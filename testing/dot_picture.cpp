/*
 * Draws codes made of separate dots and prepares the zone that belongs to them. MakeDotPicture
 * puts a dot on a tile for the dark modules, lets MakePicture render the tiles, and maps the dot
 * centres into the finished image. DotZone turns that result into a grey and a binary matrix and a
 * zone with shifted corners. CornersOff compares corners with the true ones kept in the picture.
 */
#include "testing/dot_picture.h"

#include <cmath>
#include <opencv2/imgproc.hpp>

#include "testing/binary_picture.h"
#include "testing/qr_zone.h"

namespace orvane::testing {
namespace {

constexpr int kTile = 16;  // pixels that a module is drawn with before it is scaled

}  // namespace

DotPicture MakeDotPicture(const DrawnSymbol& symbol, Look look, const DotLook& dots, std::mt19937& random) {
    const cv::Mat& modules = symbol.modules;
    std::uniform_real_distribution<double> unit(0, 1);
    DrawnSymbol tiles{cv::Mat(modules.rows * kTile, modules.cols * kTile, CV_8U, cv::Scalar(255)), ""};
    std::vector<cv::Point2f> centres;
    for (int y = 0; y < modules.rows; ++y) {
        for (int x = 0; x < modules.cols; ++x) {
            // Only dark modules draw a random number. It lies below 1 and may be 0, so a share of
            // 0 drops no dot.
            if (modules.at<uint8_t>(y, x) != 0 || unit(random) < dots.missingShare) continue;
            constexpr int kShift = 4;
            // The circle is given in sixteenths of a pixel, counted from pixel middles: a tile is
            // 256 units wide and half is 128 - 8 = 120, or 7.5 pixels, midway between pixels 0 and
            // 15.
            const int middle = kTile << kShift, half = middle / 2 - (1 << (kShift - 1));
            const cv::Point centre(x * middle + half, y * middle + half);
            cv::circle(tiles.modules, centre, int(dots.diameter / 2 * middle), cv::Scalar(0), cv::FILLED, cv::LINE_8,
                       kShift);
            // These coordinates count from pixel edges, so the same middle is 8 here.
            centres.emplace_back((x + 0.5f) * kTile, (y + 0.5f) * kTile);
        }
    }

    // MakePicture takes each tile pixel for a module. Lengths in modules therefore grow 16 times
    // and the module size shrinks as much; the result's module size is turned back below.
    look.marginModules *= kTile;
    look.blurModules *= kTile;
    look.modulePixels /= kTile;
    DotPicture result{MakePicture(tiles, look, random), centres};
    result.picture.modulePixels *= kTile;
    const float width = float(tiles.modules.cols), height = float(tiles.modules.rows);
    const std::vector<cv::Point2f> corners = {{0, 0}, {width, 0}, {width, height}, {0, height}};
    cv::perspectiveTransform(centres, result.dots,
                             cv::getPerspectiveTransform(
                                 corners, std::vector(result.picture.corners.begin(), result.picture.corners.end())));
    // Mirrors the levels: with dark 40 and light 200, 40 becomes 200 and 200 becomes 40.
    if (dots.isLight) result.picture.image = cv::Scalar(look.dark + look.light) - result.picture.image;
    if (dots.textureLevels > 0) {
        cv::Mat texture(result.picture.image.size(), CV_32F), textured;
        cv::theRNG().state = random();
        cv::randn(texture, 0, 1);
        constexpr int kBrushLength = 15;
        cv::blur(texture, texture, {kBrushLength, 1});
        result.picture.image.convertTo(textured, CV_32F);
        // A mean of 15 independent values deviates by only 1/sqrt(15); the root restores the
        // wanted levels.
        textured += texture * (dots.textureLevels * std::sqrt(kBrushLength));
        textured.convertTo(result.picture.image, CV_8U);
    }
    return result;
}

// Light dots are inverted first, so marks are dark in both matrices. Binary and area are built
// from grey, which must stay declared before them.
DotZone::DotZone(const DotPicture& dots, const DotLook& look, double modulesOff, std::mt19937& random)
    : grey(ToOVMatrix(look.isLight ? cv::Mat(255 - dots.picture.image) : dots.picture.image)),
      binary(Binarize(ToMat(*grey))),
      area(MakeOVRefOfObject<lvx::LVX_CodeArea>(grey->GetCols(), grey->GetRows())) {
    const SymbolPicture& picture = dots.picture;
    const float reach = float(modulesOff * picture.modulePixels);
    std::uniform_real_distribution<float> off(-reach, reach);
    OVQuadPoints corners;
    for (int i = 0; i < 4; ++i) {
        corners[i] = {int(std::lround(picture.corners[i].x + off(random))),
                      int(std::lround(picture.corners[i].y + off(random)))};
    }
    area->SetVertices(corners);
    area->moduleSize = float(picture.modulePixels);
    lvx::CodeAreaRefinedBounds& bounds = area->refinedBounds;
    bounds.zoneSerial = 0;
    bounds.vertices = corners;
    bounds.pitchA = bounds.pitchB = int(std::lround(picture.modulePixels));
    bounds.peakMarkWidth = bounds.peakMarkHeight = int(std::lround(picture.modulePixels * look.diameter));
    bounds.directionA = area->GetEdges()[0].GetAngle(180);
    // Directions stay below 180: 120 gives 30.
    bounds.directionB = (bounds.directionA + 90) % 180;
    bounds.gridScore = 90;
    bounds.uncertain = true;
    for (const cv::Point2f& dot : dots.dots) bounds.marks.emplace_back(int(dot.x), int(dot.y));
}

double CornersOff(const DotPicture& dots, const OVQuadPoints& corners) {
    Corners found;
    for (int i = 0; i < 4; ++i) found[i] = cv::Point2f(corners[i].x + 0.5f, corners[i].y + 0.5f);
    return LargestCornerDistance(dots.picture.corners, found) / dots.picture.modulePixels;
}

}  // namespace orvane::testing
