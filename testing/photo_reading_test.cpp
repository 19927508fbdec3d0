#include <gtest/gtest.h>

#include <algorithm>

#include "testing/image_file_samples.h"
#include "testing/label_photo.h"
#include "testing/page_reader.h"

namespace orvane::testing {
namespace {

const std::vector<SymbolRequest> kLabels = {
    {"58", "https://example.org/parcels/0123456789", {}},
    {"71", "PARCEL 0123456789 ABCDEF", {}},
    {"92", "Boarding pass 0123456789", {}},
    {"55", "A label with the number 0123456789", {}},
    {"20", "PARCEL-0123456789", {}},
    {"13", "590123412345", {}},
    {"8", "SHELF 12-B", {}},
    {"97", "12345", {}},
};

struct Tally {
    int read = 0, wrong = 0, all = 0;
};

// Labels of every kind, tilted by up to 40 degrees.
Tally ReadPhotos(int count, std::mt19937& random) {
    PageReader reader(1);
    Tally tally;
    const auto pick = [&](double least, double most) { return std::uniform_real_distribution(least, most)(random); };
    for (int i = 0; i < count; ++i) {
        const SymbolRequest& request = kLabels[size_t(i) % kLabels.size()];
        Shot shot;
        const double megapixels = pick(2, 12), width = std::sqrt(megapixels * 1e6 * 4 / 3);
        shot.size = {int(width), int(width * 3 / 4)};
        shot.modulePixels = pick(2.5, 8);
        shot.tiltDegrees = pick(0, 40);
        shot.blurPixels = pick(0.6, 0.25 * shot.modulePixels);
        const TemporaryFile file(PhotographLabel(DrawSymbol(request, 60), shot, random).jpeg);
        const std::vector<ReadCode> codes = reader.ReadFile(file.path());
        const bool isRead =
            std::ranges::any_of(codes, [&](const ReadCode& code) { return code.text.starts_with(request.data); });
        ++tally.all;
        tally.read += isRead;
        tally.wrong += int(codes.size()) > int(isRead);
        if (!isRead || codes.size() > 1) {
            std::printf("photo %d: symbology %s, %d x %d, %.1f pixels a module, tilt %.0f, blur %.1f: %zu codes, %s\n",
                        i, request.symbology.c_str(), shot.size.width, shot.size.height, shot.modulePixels,
                        shot.tiltDegrees, shot.blurPixels, codes.size(), isRead ? "read" : "not read");
        }
    }
    return tally;
}

TEST(PhotoReading, SlowTiltedLabelsAreRead) {
    std::mt19937 random(TestSeed(41));
    const Tally tally = ReadPhotos(TestCount(200), random);
    EXPECT_GE(tally.read, tally.all * 98 / 100);
    EXPECT_EQ(tally.wrong, 0);
}

TEST(PhotoReading, TiltedLabelsAreRead) {
    std::mt19937 random(7);
    const Tally tally = ReadPhotos(16, random);
    EXPECT_GE(tally.read, 15);
    EXPECT_EQ(tally.wrong, 0);
}

// People draw the corners into the picture.
TEST(PhotoReading, CornersLieOnTheOutermostBars) {
    struct Kind {
        SymbolRequest request;
        int barHeight;
    };
    constexpr int kPhotos = 6, kMostAskew = 1;
    constexpr double kMostModulesOff = 3;
    std::mt19937 random(3);
    PageReader reader(1);
    for (const Kind& kind : std::vector<Kind>{
             {{"29", "0123456789012", {}}, 33},
             {{"29", "0123456789012", {}}, 13},
             {{"31", "[01]98898765432106[10]AB12", {}}, 34},
             {{"37", "0123456", {"--guarddescent=0"}}, 30},
             {{"13", "590123412345+12345", {"--guarddescent=0"}}, 40},
             {{"13", "590123412345+12", {"--guarddescent=0"}}, 40},
         }) {
        int askew = 0;
        for (int i = 0; i < kPhotos; ++i) {
            const auto pick = [&](double least, double most) {
                return std::uniform_real_distribution(least, most)(random);
            };
            const Shot shot{.size = {1600, 1200}, .modulePixels = pick(3, 6), .tiltDegrees = pick(0, 25)};
            const LabelPhoto photo = PhotographLabel(DrawSymbol(kind.request, kind.barHeight), shot, random);
            const std::vector<ReadCode> codes = reader.ReadFile(TemporaryFile(photo.jpeg).path());
            askew += codes.size() != 1 ||
                     LargestCornerDistance(photo.corners, codes[0].corners) > kMostModulesOff * shot.modulePixels;
        }
        EXPECT_LE(askew, kMostAskew) << kind.request.symbology << " " << kind.barHeight;
    }
}

}  // namespace
}  // namespace orvane::testing
