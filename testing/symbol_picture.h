#pragma once

#include <array>
#include <cstdint>
#include <opencv2/core.hpp>
#include <random>
#include <string>
#include <vector>

// Pictures of barcodes for tests: drawn by the encoder `zint`, then turned, warped, blurred and lit
// as a camera would show them, with the true text, format and corners beside them.
namespace orvane::testing {

// What the encoder is asked for.
struct SymbolRequest {
    std::string symbology;             // the encoder's number or name, "58" for QR
    std::string data;                  // the text
    std::vector<std::string> options;  // further words of its command line, "--secure=4"
};

// The symbol as the encoder draws it: one pixel a module, 0 for dark and 255 for light, without margin.
// Bars are as many rows high as `barHeight` asks, matrix codes keep their rows.
struct DrawnSymbol {
    cv::Mat modules;  // empty when the encoder refused
    std::string error;
};
DrawnSymbol DrawSymbol(const SymbolRequest& request, int barHeight = 40);

// The same kind of text with other digits and small letters; GS1 data keeps its first field.
SymbolRequest WithOtherText(SymbolRequest request, std::mt19937& random);

// How the camera sees it.
struct Look {
    double modulePixels = 4;
    double degrees = 0;      // clockwise as displayed
    double perspective = 0;  // largest shift of a corner, as a share of the symbol's side
    double shear = 0;
    double blurModules = 0;   // sigma of a Gaussian
    double lightFallOff = 0;  // share of the light lost from one side of the picture to the other
    double noiseSigma = 0;
    int dark = 20, light = 235;
    double marginModules = 10;  // quiet paper around the symbol
    bool mirrored = false;
};

// The symbol's corners in a picture: top left, top right, bottom right, bottom left of the printed symbol.
using Corners = std::array<cv::Point2f, 4>;

struct SymbolPicture {
    cv::Mat image;  // grey
    Corners corners;
    double modulePixels = 0;
    std::string data;
    std::string symbology;
};
SymbolPicture MakePicture(const DrawnSymbol& symbol, const Look& look, std::mt19937& random);

// Draws symbols into one large page; no light, blur or noise of a look is used before FinishPage.
class PageDrawer {
public:
    PageDrawer(int width, int height, int paper = 235);
    // The symbol's centre lands on `centre`.
    Corners Add(const DrawnSymbol& symbol, const Look& look, cv::Point2f centre, std::mt19937& random);
    void AddTextBlock(cv::Rect area, int lineHeight, std::mt19937& random);  // decoy: lines of print
    cv::Mat Finish(double blurSigma, double lightFallOff, double noiseSigma, std::mt19937& random) const;

private:
    cv::Mat mPage;
};

void WritePicture(const std::string& path, const cv::Mat& image);  // PNG

// The largest distance between two quads' corners, over the best of the four cyclic orders and both windings.
double LargestCornerDistance(const Corners& truth, const Corners& found);

// The seed of a test run: ORVANE_TEST_SEED, or the given one; printed so that a failure can be repeated.
uint32_t TestSeed(uint32_t standard);

// How many pictures a slow test draws: ORVANE_TEST_COUNT, or the given number.
int TestCount(int standard);

}  // namespace orvane::testing
