/*
 * Measures how closely the QR contour locator finds drawn codes of several versions under random
 * rotation, perspective, light, blur and noise. Each picture is binarized, its contours are
 * classified and the locator assembles zones from them; the nearest zone's largest corner
 * distance, in modules, is then sorted into counters. The rates are printed for reading, while the
 * assertion covers the drawing of the symbols.
 */
#include "localization/locators/qr_contour_locator.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <map>
#include <random>

#include "platform/imaging/ov_image_process.h"
#include "settings/barcode_format.h"
#include "testing/binary_picture.h"
#include "testing/symbol_picture.h"

namespace orvane::lvx {
namespace {

using testing::Corners;
using Zones = std::vector<OVRef<LVX_CodeArea>>;

Zones LocateQr(const cv::Mat& grey, uint64_t formats = BF_QR_CODE | BF_MICRO_QR) {
    OVContourImg contours(testing::Binarize(grey), INT_MAX, nullptr, 1);
    contours.formatMask = formats;
    contours.ClassifyContours();
    OVSpatialIndexOfPolygons index(contours.GetHeight(), contours.GetWidth(), 4);
    Zones zones;
    LVXQRContourLocator(&contours).GetAssembledQRCodeArea(zones, index);
    return zones;
}

Corners CornersOf(const LVX_CodeArea& zone) {
    Corners corners;
    // Vertices are whole pixel positions; adding a half moves them to the middle of the pixel, so
    // 10 becomes 10.5.
    for (int i = 0; i < 4; ++i)
        corners[i] = cv::Point2f(zone.GetVertices()[i].x + 0.5f, zone.GetVertices()[i].y + 0.5f);
    return corners;
}

// Distance in modules from the nearest zone.
double NearestZone(const Zones& zones, const Corners& truth, double modulePixels) {
    // Stays at this value when there are no zones, which puts an empty result beyond each
    // threshold of the test.
    double nearest = 1e6;
    for (const auto& zone : zones) {
        nearest = std::min(nearest, testing::LargestCornerDistance(truth, CornersOf(*zone)) / modulePixels);
    }
    return nearest;
}

// Six versions, seven module sizes and 40 rounds make 1680 pictures.
TEST(SlowQrContourLocator, FindsCodesUnderAnyLook) {
    std::mt19937 random(testing::TestSeed(1));
    // The draws share one generator, so adding or reordering one changes the pictures that follow.
    const auto uniform = [&](double from, double to) { return std::uniform_real_distribution<>(from, to)(random); };
    std::vector<testing::DrawnSymbol> symbols;
    for (int version : {1, 2, 4, 7, 12, 25}) {
        symbols.push_back(
            testing::DrawSymbol({"58", "zone " + std::to_string(version), {"--vers=" + std::to_string(version)}}));
        ASSERT_TRUE(symbols.back().error.empty()) << symbols.back().error;
    }
    constexpr int kRounds = 40;
    for (double modulePixels : {2.0, 2.5, 3.0, 4.0, 6.0, 9.0, 12.0}) {
        for (std::size_t s = 0; s < symbols.size(); ++s) {
            int found = 0, near = 0, single = 0, none = 0;
            double sum = 0;
            for (int round = 0; round < kRounds; ++round) {
                testing::Look look;
                look.modulePixels = modulePixels;
                look.degrees = uniform(0, 360);
                look.perspective = uniform(0, 0.06);
                look.lightFallOff = uniform(0, 0.4);
                look.blurModules = uniform(0, 0.3);
                look.noiseSigma = 6;
                const auto picture = testing::MakePicture(symbols[s], look, random);
                const Zones zones = LocateQr(picture.image);
                const double distance = NearestZone(zones, picture.corners, modulePixels);
                // The counters overlap: a distance of 0.8 modules counts as found and near, 1.5 as
                // near alone.
                found += distance <= 1;
                near += distance <= 2;
                single += zones.size() == 1;
                none += zones.empty();
                // Keeps far-off zones and the 1e6 of an empty result out of the sum.
                if (distance < 10) sum += distance;
                // With DUMP set, a miss is written out under its tenfold module size, symbol and
                // round: 2.5 pixels, symbol 3, round 7 gives 25_3_7.
                if (distance > 10 && getenv("DUMP")) {
                    std::string name = "/tmp/z/" + std::to_string((int)(modulePixels * 10)) + "_" + std::to_string(s) +
                                       "_" + std::to_string(round);
                    testing::WritePicture(name + ".png", picture.image);
                    fprintf(stderr, "%s zones %zu deg %.0f\n", name.c_str(), zones.size(), look.degrees);
                    for (auto& z : zones) fprintf(stderr, "  %s\n", z->ToText().c_str());
                }
            }
            std::printf(
                "%4.1f px, symbol %zu: within 1 module %3d, 2 modules %3d, one zone %3d none %d mean %.2f of %d\n",
                modulePixels, s, found, near, single, none, sum / kRounds, kRounds);
        }
    }
}

}  // namespace
}  // namespace orvane::lvx
