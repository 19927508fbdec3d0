/*
 * Draws DataMatrix symbols in four versions at six module sizes, turns each into forty distorted
 * pictures and counts how often the contour locator puts a block on the true corners. Each picture
 * is binarised, its contours are classified, and the locator then runs on that contour image. The
 * outcome is a printed row for each symbol and module size.
 */
#include "localization/locators/dm_contour_locator.h"

#include <gtest/gtest.h>

#include <climits>
#include <cstdio>
#include <random>

#include "settings/barcode_format.h"
#include "testing/binary_picture.h"
#include "testing/symbol_picture.h"

namespace orvane::lvx {
namespace {

TEST(SlowDmContourLocator, FindsSolidCorners) {
    std::mt19937 random(testing::TestSeed(1));
    const auto between = [&](double from, double to) { return std::uniform_real_distribution<>(from, to)(random); };
    std::vector<testing::DrawnSymbol> symbols;
    for (const char* size : {"3", "5", "10", "15"}) {
        symbols.push_back(testing::DrawSymbol({"71", "Zon", {std::string("--vers=") + size}}));
    }
    constexpr int kPictures = 40;
    for (double modulePixels : {2.0, 2.5, 3.0, 4.0, 6.0, 12.0}) {
        for (auto& symbol : symbols) {
            int found = 0, candidates = 0, blocks = 0;
            for (int i = 0; i < kPictures; ++i) {
                // Braced initialisers are evaluated from left to right, so the draws come in a
                // fixed order; adding one changes the pictures after it.
                const testing::Look look{.modulePixels = modulePixels, .degrees = between(0, 360), .perspective = between(0, 0.06),
                                         .blurModules = between(0, 0.3), .lightFallOff = between(0, 0.4), .noiseSigma = 6};
                const auto picture = testing::MakePicture(symbol, look, random);
                OVContourImg contours(testing::Binarize(picture.image), INT_MAX, nullptr, 1);
                contours.formatMask = BF_DATAMATRIX;
                contours.ClassifyContours();
                candidates += contours.dataMatrixCandidates.size();
                LVXDMContourLocator locator(&contours);
                // Far above the limit of 2, so a picture without blocks counts as a miss.
                double nearest = 1e6;
                for (const CodeConnBlock& block : *locator.Locate()) {
                    ++blocks;
                    testing::Corners corners;
                    for (int k = 0; k < 4; ++k) corners[k] = cv::Point2f(block.vertices[k].x + 0.5f, block.vertices[k].y + 0.5f);
                    // The worst corner counts, in modules: at 2.5 pixels a module, 4 pixels off
                    // gives 1.6 and is found, 5 pixels off gives 2 and is not.
                    nearest = std::min(nearest, testing::LargestCornerDistance(picture.corners, corners) / modulePixels);
                }
                found += nearest < 2;
                if (getenv("DUMP") && nearest > 2 && modulePixels == 3) testing::WritePicture("/tmp/z/dm" + std::to_string(symbol.modules.cols) + "_" + std::to_string(i) + ".png", picture.image);
            }
            std::printf("%4.1f px %d modules: %d of %d, candidates %d, blocks %d\n", modulePixels, symbol.modules.cols, found, kPictures, candidates, blocks);
        }
    }
}

}  // namespace
}  // namespace orvane::lvx
