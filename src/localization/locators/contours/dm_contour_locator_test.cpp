#include "localization/locators/contours/dm_contour_locator.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <climits>
#include <cstdio>
#include <random>
#include <string>
#include <vector>

#include "settings/barcode_format.h"
#include "testing/binary_picture.h"
#include "testing/symbol_picture.h"

namespace orvane::lvx {
namespace {

double DistanceToBlock(const cv::Mat& grey, const testing::Corners& truth) {
    OVContourImg contours(testing::Binarize(grey), INT_MAX, nullptr, 1);
    contours.formatMask = BF_DATAMATRIX;
    contours.ClassifyContours();
    LVXDMContourLocator locator(&contours);
    double nearest = 1e6;
    for (const CodeConnBlock& block : *locator.Locate()) {
        testing::Corners found;
        std::transform(block.vertices.begin(), block.vertices.end(), found.begin(),
                       [](const OVPoint_<int>& p) { return cv::Point2f(p.x + 0.5f, p.y + 0.5f); });
        nearest = std::min(nearest, testing::LargestCornerDistance(truth, found));
    }
    return nearest;
}

TEST(SlowDmContourLocator, FindsCodesUnderAnyLook) {
    std::mt19937 random(testing::TestSeed(1));
    const auto between = [&](double from, double to) { return std::uniform_real_distribution<>(from, to)(random); };
    std::vector<testing::DrawnSymbol> symbols;
    for (const char* size : {"3", "5", "10", "15"}) {
        symbols.push_back(testing::DrawSymbol({"71", "Zon", {std::string("--vers=") + size}}));
    }
    constexpr int kPictures = 40;
    for (double modulePixels : {2.0, 2.5, 3.0, 4.0, 6.0, 12.0}) {
        int found = 0, pictures = 0;
        for (const testing::DrawnSymbol& symbol : symbols) {
            for (int i = 0; i < kPictures; ++i, ++pictures) {
                const testing::Look look{.modulePixels = modulePixels,
                                         .degrees = between(0, 360),
                                         .perspective = between(0, 0.06),
                                         .blurModules = between(0, 0.3),
                                         .lightFallOff = between(0, 0.4),
                                         .noiseSigma = 6};
                const testing::SymbolPicture picture = testing::MakePicture(symbol, look, random);
                found += DistanceToBlock(picture.image, picture.corners) <= 2 * modulePixels;
            }
        }
        std::printf("%4.1f pixels a module: %d of %d codes within two modules\n", modulePixels, found, pictures);
        EXPECT_GE(found, 0.85 * pictures) << modulePixels;
    }
}

}  // namespace
}  // namespace orvane::lvx
