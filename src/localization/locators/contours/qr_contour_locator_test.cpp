#include "localization/locators/contours/qr_contour_locator.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdio>
#include <random>
#include <vector>

#include "settings/barcode_format.h"
#include "testing/binary_picture.h"
#include "testing/symbol_picture.h"

namespace orvane::lvx {
namespace {

using testing::Corners;
using testing::DrawnSymbol;
using testing::Look;
using Zones = std::vector<OVRef<LVX_CodeArea>>;

constexpr uint64_t kAllQr = BF_QR_CODE | BF_MICRO_QR;

Zones LocateQr(const OVRef<OVMatrix>& binary, uint64_t formats = kAllQr) {
    OVContourImg contours(binary, INT_MAX, nullptr, 1);
    contours.formatMask = formats;
    contours.ClassifyContours();
    OVSpatialIndexOfPolygons index(contours.GetHeight(), contours.GetWidth(), 4);
    Zones zones;
    LVXQRContourLocator(&contours).GetAssembledQRCodeArea(zones, index);
    return zones;
}

DrawnSymbol DrawQr(int version) {
    return testing::DrawSymbol(
        {"58", "zone " + std::to_string(version), {"--vers=" + std::to_string(version), "--secure=1"}});
}
DrawnSymbol DrawMicroQr(int version) {
    return testing::DrawSymbol({"97", "12345", {"--vers=" + std::to_string(version)}});
}

// How far the nearest zone's corners are off, in modules.
double DistanceToZone(const Zones& zones, const Corners& truth, double modulePixels) {
    double nearest = 1e6;
    for (const auto& zone : zones) {
        Corners found;
        std::transform(zone->GetVertices().begin(), zone->GetVertices().end(), found.begin(),
                       [](const OVPoint_<int>& p) { return cv::Point2f(p.x + 0.5f, p.y + 0.5f); });
        nearest = std::min(nearest, testing::LargestCornerDistance(truth, found) / modulePixels);
    }
    return nearest;
}

TEST(QrContourLocator, TellsQrFromMicroQr) {
    struct Case {
        const char* name;
        DrawnSymbol symbol;
        uint32_t groups;
        int confidence;
    };
    std::vector<Case> cases{{"version 1", DrawQr(1), BFG_QR, 100},
                            {"version 7", DrawQr(7), BFG_QR, 100},
                            {"version 25", DrawQr(25), BFG_QR, 100}};
    for (int version : {1, 2, 3, 4}) cases.push_back({"Micro QR", DrawMicroQr(version), BFG_MICRO_QR, 91});
    for (const Case& c : cases) {
        ASSERT_FALSE(c.symbol.modules.empty()) << c.symbol.error;
        const int modules = c.symbol.modules.cols;
        SCOPED_TRACE(std::string(c.name) + ", modules " + std::to_string(modules));
        const Zones zones = LocateQr(testing::DrawExactly(c.symbol, 4, 24));
        ASSERT_EQ(zones.size(), 1u);
        EXPECT_EQ(zones[0]->formats.groups, c.groups);
        EXPECT_GE(zones[0]->formats.GetConfidence(c.groups), c.confidence);
        EXPECT_NEAR(zones[0]->moduleSize, 4, 0.2);
        EXPECT_EQ(zones[0]->GetVertices()[0], (OVPoint_<int>{24, 24}));
        const int last = 24 + 4 * modules - 1;
        EXPECT_LE(zones[0]->GetVertices()[2].DistanceTo({last, last}), 4);
        if (c.groups != BFG_QR) continue;
        for (int slot : {0, 1, 3}) EXPECT_GT(zones[0]->finderPatterns[slot].moduleSize, 0) << slot;
        EXPECT_LT(zones[0]->finderPatterns[2].moduleSize, 0);
    }
}

// With no more than one quiet zone between them, their patterns stand like those of larger QR Codes.
TEST(QrContourLocator, KeepsMicroQrCodesOfASheetApart) {
    constexpr int kCodes = 5, kSide = 13, kQuietZone = 2, kPitch = kSide + kQuietZone;
    DrawnSymbol sheet{cv::Mat(kCodes * kPitch, kCodes * kPitch, CV_8U, cv::Scalar(255)), ""};
    for (int i = 0; i < kCodes * kCodes; ++i) {
        const int column = i / kCodes, row = i % kCodes;
        const DrawnSymbol symbol =
            testing::DrawSymbol({"97", std::to_string(column) + std::to_string(row), {"--vers=2"}});
        ASSERT_EQ(symbol.modules.cols, kSide) << symbol.error;
        symbol.modules.copyTo(sheet.modules({column * kPitch, row * kPitch, kSide, kSide}));
    }
    const Zones zones = LocateQr(testing::DrawExactly(sheet, 4, 24));
    EXPECT_EQ(zones.size(), kCodes * kCodes);
    for (const auto& zone : zones) {
        EXPECT_EQ(zone->formats.groups, BFG_MICRO_QR);
        EXPECT_LE(zone->GetVertices()[0].DistanceTo(zone->GetVertices()[1]), 4 * kSide);
    }
}

TEST(QrContourLocator, InfersTheCornerOfAMissingFinder) {
    const DrawnSymbol whole = DrawQr(5);
    const int side = whole.modules.cols;
    for (const cv::Rect& finder : {cv::Rect(side - 7, 0, 7, 7), cv::Rect(0, side - 7, 7, 7)}) {
        DrawnSymbol symbol{whole.modules.clone(), ""};
        symbol.modules(finder) = 255;
        const Zones zones = LocateQr(testing::DrawExactly(symbol, 5, 30));
        SCOPED_TRACE(std::to_string(finder.x) + ", " + std::to_string(finder.y));
        const float low = 30, high = 30 + 5.0f * side;
        const Corners truth{cv::Point2f(low, low), {high, low}, {high, high}, {low, high}};
        ASSERT_EQ(zones.size(), 1u);
        EXPECT_EQ(zones[0]->formats.GetConfidence(BFG_QR), 90);
        EXPECT_LE(DistanceToZone(zones, truth, 5), 1);
    }
}

TEST(QrContourLocator, APageOfOrnamentsMakesNoZoneOfEachSquare) {
    constexpr int kSquares = 60, kPitch = 10, kMostZones = 2000;
    const cv::Mat finder = DrawQr(1).modules({0, 0, 7, 7});
    DrawnSymbol page{cv::Mat(kSquares * kPitch, kSquares * kPitch, CV_8U, cv::Scalar(255)), ""};
    for (int i = 0; i < kSquares * kSquares; ++i) {
        finder.copyTo(page.modules({i / kSquares * kPitch, i % kSquares * kPitch, 7, 7}));
    }
    const Zones zones = LocateQr(testing::DrawExactly(page, 2, 24), BF_QR_CODE);
    EXPECT_GT(zones.size(), 0u);
    EXPECT_LE(zones.size(), kMostZones);
}

// The fourth corner follows from the finders alone: under perspective the search for borders moves it on.
bool IsNear(double modules, const DrawnSymbol& symbol) {
    constexpr double kModules = 1, kShareOfSide = 0.1;
    return modules <= kModules + kShareOfSide * symbol.modules.cols;
}

// What the locator must find of drawn codes: any angle, leaning, badly lit, slightly blurred, with noise.
TEST(SlowQrContourLocator, FindsCodesUnderAnyLook) {
    std::mt19937 random(testing::TestSeed(1));
    const auto between = [&](double from, double to) { return std::uniform_real_distribution<>(from, to)(random); };
    std::vector<std::pair<DrawnSymbol, uint32_t>> symbols;
    for (int version : {1, 2, 4, 7, 12, 25}) symbols.emplace_back(DrawQr(version), BFG_QR);
    for (int version : {1, 2, 3, 4}) symbols.emplace_back(DrawMicroQr(version), BFG_MICRO_QR);

    constexpr int kPictures = 40;
    struct Case {
        double modulePixels, leastShare;
    };
    for (const Case& c : {Case{2, 0.8}, {2.5, 0.95}, {3, 0.98}, {4, 0.99}, {6, 0.99}, {12, 0.99}}) {
        int found = 0, zoneCount = 0, pictures = 0;
        for (const auto& [symbol, group] : symbols) {
            for (int i = 0; i < kPictures; ++i, ++pictures) {
                const Look look{.modulePixels = c.modulePixels,
                                .degrees = between(0, 360),
                                .perspective = between(0, 0.06),
                                .blurModules = between(0, 0.3),
                                .lightFallOff = between(0, 0.4),
                                .noiseSigma = 6};
                const testing::SymbolPicture picture = testing::MakePicture(symbol, look, random);
                const Zones zones = LocateQr(testing::Binarize(picture.image));
                zoneCount += static_cast<int>(zones.size());
                const auto isOfGroup = [group = group](const auto& zone) { return zone->formats.HasAnyFormat(group); };
                found += std::any_of(zones.begin(), zones.end(), isOfGroup) &&
                         IsNear(DistanceToZone(zones, picture.corners, c.modulePixels), symbol);
            }
        }
        std::printf("%4.1f pixels a module: %d of %d codes found, %d zones\n", c.modulePixels, found, pictures,
                    zoneCount);
        EXPECT_GE(found, c.leastShare * pictures) << c.modulePixels;
        EXPECT_LE(zoneCount, 1.1 * pictures) << c.modulePixels;
    }
}

TEST(SlowQrContourLocator, FindsEveryCodeOfAPage) {
    std::mt19937 random(testing::TestSeed(1));
    const auto between = [&](double from, double to) { return std::uniform_real_distribution<>(from, to)(random); };
    std::vector<DrawnSymbol> symbols;
    for (int version : {1, 2, 3, 5}) symbols.push_back(DrawQr(version));
    for (int version : {1, 2, 3, 4}) symbols.push_back(DrawMicroQr(version));

    constexpr int kPages = 12, kColumns = 4, kRows = 3, kCell = 300;
    int found = 0, zoneCount = 0;
    for (int i = 0; i < kPages; ++i) {
        testing::PageDrawer page(kColumns * kCell, kRows * kCell);
        struct Code {
            Corners corners;
            double modulePixels;
            const DrawnSymbol& symbol;
        };
        std::vector<Code> codes;
        for (int cell = 0; cell < kColumns * kRows; ++cell) {
            const Look look{.modulePixels = between(3, 5), .degrees = between(0, 360), .perspective = 0.03};
            const cv::Point2f centre((cell % kColumns + 0.5f) * kCell, (cell / kColumns + 0.5f) * kCell);
            const DrawnSymbol& symbol = symbols[random() % symbols.size()];
            codes.push_back({page.Add(symbol, look, centre, random), look.modulePixels, symbol});
        }
        const Zones zones = LocateQr(testing::Binarize(page.Finish(0.6, 0.4, 6, random)));
        for (const auto& [corners, modulePixels, symbol] : codes) {
            found += IsNear(DistanceToZone(zones, corners, modulePixels), symbol);
        }
        zoneCount += static_cast<int>(zones.size());
    }
    const int codes = kPages * kColumns * kRows;
    std::printf("%d of %d codes found, %d zones\n", found, codes, zoneCount);
    EXPECT_GE(found, 0.97 * codes);
    EXPECT_LE(zoneCount, 1.1 * codes);
}

TEST(SlowQrContourLocator, TextHasHardlyAnyZones) {
    std::mt19937 random(testing::TestSeed(1));
    int zoneCount = 0;
    constexpr int kPages = 8;
    for (int i = 0; i < kPages; ++i) {
        testing::PageDrawer page(1600, 1200);
        page.AddTextBlock({50, 50, 1500, 1100}, 20 + 5 * i, random);
        zoneCount += static_cast<int>(LocateQr(testing::Binarize(page.Finish(0.5, 0.3, 6, random))).size());
    }
    std::printf("%d zones on %d pages of text\n", zoneCount, kPages);
    EXPECT_LE(zoneCount, kPages);
}

}  // namespace
}  // namespace orvane::lvx
