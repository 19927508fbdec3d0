#include "testing/photo_page.h"

#include <vector>

#include "testing/symbol_picture.h"

namespace orvane::testing {
namespace {

struct PrintedCode {
    const char* symbology;  // the encoder's number
    const char* data;
    cv::Point2f centre;
    double modulePixels, degrees;
};

const std::vector<PrintedCode> kPrintedCodes{
    {"58", "https://example.org/parcels/0123456789", {420, 420}, 14, 0},
    {"20", "PARCEL-0123456789", {1400, 300}, 5, 0},
    {"71", "01234567890123456789", {2350, 380}, 12, 17},
    {"55", "A label with two lines of text and the number 0123456789", {3300, 420}, 5, 0},
    {"92", "Boarding pass 0123456789", {400, 1300}, 10, 40},
    {"13", "590123412345", {1300, 1000}, 6, 90},
    {"8", "SHELF 12-B", {3300, 1250}, 4, 5},
    {"29", "0950110153001", {600, 2600}, 6, 0},
    {"40", "012345678", {1900, 2750}, 8, 0},
    {"57", "MAXICODE 0123456789", {3400, 2500}, 2.5, 0},
};

// Paper under a warm lamp.
constexpr double kBlueShare = 0.86, kGreenShare = 0.97;

void AddNoise(cv::Mat& colour, double sigma, std::mt19937& random) {
    cv::Mat noise(colour.size(), CV_16SC3);
    cv::RNG(random()).fill(noise, cv::RNG::NORMAL, 0, sigma);
    cv::Mat noisy;
    colour.convertTo(noisy, CV_16SC3);
    noisy += noise;
    noisy.convertTo(colour, CV_8UC3);
}

}  // namespace

cv::Mat DrawPhotoOfPage(std::mt19937& random) {
    constexpr double kBlur = 0.8, kLightFallOff = 0.35, kNoise = 4;
    PageDrawer page(4000, 3000);
    for (const PrintedCode& code : kPrintedCodes) {
        Look look;
        look.modulePixels = code.modulePixels;
        look.degrees = code.degrees;
        page.Add(DrawSymbol({code.symbology, code.data, {}}), look, code.centre, random);
    }
    page.AddTextBlock({1000, 1500, 1900, 700}, 48, random);
    page.AddTextBlock({1700, 650, 1200, 700}, 36, random);
    page.AddTextBlock({150, 1800, 700, 600}, 40, random);

    const cv::Mat grey = page.Finish(kBlur, kLightFallOff, 0, random);
    cv::Mat colour;
    cv::merge(std::vector<cv::Mat>{grey * kBlueShare, grey * kGreenShare, grey}, colour);
    AddNoise(colour, kNoise, random);
    return colour;
}

}  // namespace orvane::testing
