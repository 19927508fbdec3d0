#include "localization/search/bar_contour_search.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <opencv2/imgproc.hpp>
#include <string>
#include <utility>

#include "platform/base/errorcodes.h"
#include "platform/imaging/regions/source_image_object.h"
#include "settings/barcode_format.h"
#include "testing/binary_picture.h"
#include "testing/processor_time.h"
#include "testing/qr_zone.h"
#include "testing/symbol_picture.h"

namespace orvane::lvx {
namespace {

using namespace orvane::testing;
using Zones = std::vector<OVRef<LVX_CodeArea>>;

constexpr uint64_t kFormats = 0x74813207ff | BF_PDF417 | BF_GS1_DATABAR;

Zones Locate(const OVRef<OVMatrix>& binary, uint64_t formats = kFormats, bool isTimeUp = false) {
    const auto source = MakeOVRefOfObject<OVSourceImageObject>(binary, 0);
    OVContourImg contours(binary, INT_MAX, source.get(), 1);
    contours.formatMask = formats;
    contours.ClassifyContours();
    const auto index = MakeOVRefOfObject<OVSpatialIndexOfPolygons>(contours.GetHeight(), contours.GetWidth(), 4);
    index->InsertBlocksToSpatialIndex(contours.linearPdf417Blocks, 1, &contours.smallBlocks);
    Zones zones;
    if (isTimeUp) source->RequestStop(EC_TIMEOUT);
    LocateLinearAndPostalByContours(contours, zones, index);
    return zones;
}

const LVX_CodeArea* FindZone(const Zones& zones, const Corners& truth, double modulePixels) {
    for (const auto& zone : zones) {
        Corners found;
        std::transform(zone->GetVertices().begin(), zone->GetVertices().end(), found.begin(),
                       [](const OVPoint_<int>& p) { return cv::Point2f(float(p.x) + 0.5f, float(p.y) + 0.5f); });
        if (LargestCornerDistance(truth, found) <= modulePixels) return zone.get();
    }
    return nullptr;
}

TEST(BarContourSearch, BoundsEveryKindOfBarsWithinAModule) {
    struct Case {
        const char* symbology;
        const char* text;
        uint32_t group;
    };
    std::mt19937 random(TestSeed(5));
    for (const Case& c : {Case{"20", "Code 128 text", BFG_LINEAR}, Case{"13", "590123412345", BFG_LINEAR},
                          Case{"8", "CODE39", BFG_LINEAR}, Case{"3", "12345678", BFG_LINEAR},
                          Case{"31", "[01]12345678901231", BFG_DATABAR}, Case{"55", "Text for PDF417", BFG_PDF417}}) {
        const DrawnSymbol symbol = DrawSymbol({c.symbology, c.text, {}});
        ASSERT_EQ(symbol.error, "");
        for (const double degrees : {0, 7, 45, 90, 180}) {
            for (const double pixels : {2, 3, 8}) {
                SCOPED_TRACE(std::string(c.symbology) + ", " + std::to_string(int(degrees)) + " degrees, " +
                             std::to_string(int(pixels)) + " pixels");
                const SymbolPicture picture = MakePicture(symbol, {.modulePixels = pixels, .degrees = degrees}, random);
                const Zones zones = Locate(Binarize(picture.image));
                const LVX_CodeArea* zone = FindZone(zones, picture.corners, pixels);
                ASSERT_TRUE(zone);
                EXPECT_TRUE(zone->formats.HasAnyFormat(c.group));
                EXPECT_EQ(zone->pdf417.startFound && zone->pdf417.stopFound, c.group == BFG_PDF417);
                if (c.group == BFG_PDF417) {
                    EXPECT_NEAR(zone->moduleSize, pixels, 0.25 * pixels);
                }
            }
        }
    }
}

// The two strokes of an H or N, at the height of a low code.
TEST(BarContourSearch, ALetterBesideACodeMakesNoPostalCodeOfIt) {
    constexpr int kHeight = 10, kModulePixels = 2;
    const cv::Mat code = DrawSymbol({"20", "W31CODQY", {}}, kHeight).modules;
    for (const int strokeHeight : {4, 6, 8}) {
        const cv::Rect stroke(0, (kHeight - strokeHeight) / 2, 2, strokeHeight);
        cv::Mat label(kHeight, code.cols + 15, CV_8U, cv::Scalar(255));
        label(stroke) = 0;
        label(stroke + cv::Point(4, 0)) = 0;
        code.copyTo(label.colRange(15, label.cols));
        std::mt19937 random(1);
        const auto picture = MakePicture({label, ""}, {.modulePixels = kModulePixels, .degrees = 3}, random);
        const Zones zones = Locate(Binarize(picture.image), kFormats | BF_POSTALCODE | BF_PHARMACODE_TWO_TRACK);
        EXPECT_TRUE(std::any_of(zones.begin(), zones.end(), [&](const auto& zone) {
            return zone->formats.HasAnyFormat(BFG_LINEAR) &&
                   std::abs(zone->GetOrientationLength() - code.cols * kModulePixels) < 4 * kModulePixels;
        })) << strokeHeight;
    }
}

constexpr int kBarPitch = 12;

// Thin bars between wide ones come out frayed, like the columns of a stacked code.
Zones LocateFrayedBars(int count, uint64_t formats) {
    constexpr int kHeight = 120;
    auto binary = MakeOVRefOfObject<OVMatrix>(300, 400, OVMatrix::k8U);
    for (int y = 0; y < 300; ++y) std::fill_n(binary->ptr(y), 400, uint8_t{0});
    OVContourImg contours(binary, INT_MAX, nullptr, 1);
    contours.formatMask = formats;
    for (int i = 0; i < count; ++i) {
        const int x = 50 + i * kBarPitch;
        CodeConnBlock bar;
        bar.vertices = {{{x, 80}, {x + 5, 80}, {x + 5, 80 + kHeight}, {x, 80 + kHeight}}};
        bar.centre = {x + 2, 80 + kHeight / 2};
        bar.longSide = kHeight;
        bar.shortSide = 6;
        bar.sideAngleOffset = -1;
        if (i % 3 == 1) {  // one straight side was seen, its angle is that of the side
            bar.sideIndex = 3;
            bar.angle = 90;
        }
        contours.linearPdf417Blocks.push_back(bar);
    }
    const auto index = MakeOVRefOfObject<OVSpatialIndexOfPolygons>(300, 400, 4);
    index->InsertBlocksToSpatialIndex(contours.linearPdf417Blocks, 1, nullptr);
    Zones zones;
    LocateLinearAndPostalByContours(contours, zones, index);
    return zones;
}

TEST(BarContourSearch, KeepsALinearCodeWithFrayedBarsWhole) {
    constexpr int kBars = 24;
    const Zones zones = LocateFrayedBars(kBars, kFormats);
    ASSERT_EQ(zones.size(), 1u);
    EXPECT_TRUE(zones[0]->formats.HasAnyFormat(BFG_LINEAR));
    EXPECT_NEAR(zones[0]->GetOrientationLength(), (kBars - 1) * kBarPitch, 8);
}

TEST(BarContourSearch, FewFrayedBarsAreNoCodeThatNobodyWants) {
    constexpr int kBars = 8;
    EXPECT_EQ(LocateFrayedBars(kBars, BF_CODE_128).size(), 1u);
    for (const auto& zone : LocateFrayedBars(kBars, BF_PDF417)) {
        EXPECT_FALSE(zone->formats.HasAnyFormat(BFG_LINEAR | BFG_DATABAR));
    }
}

// All strokes of the page make one group, which is no postal code.
TEST(BarContourSearch, StrokesAreNotGroupedAnewFromEachOfThem) {
    constexpr int kLength = 15, kPitch = 8, kRowPitch = 20;
    constexpr double kMostSeconds = 3;
    cv::Mat ink(1754, 2480, CV_8U, cv::Scalar(0));
    for (int y = kRowPitch; y + kLength < ink.rows; y += kRowPitch) {
        for (int x = kPitch; x + kLength < ink.cols; x += kPitch) {
            cv::line(ink, {x, y + kLength}, {x + kLength, y}, 255, 2);
        }
    }
    const OVRef<OVMatrix> page = BinaryImage(ink);
    const ProcessorTime time;
    EXPECT_TRUE(Locate(page, kFormats | BF_POSTALCODE).empty());
    EXPECT_LT(time.GetSeconds(), kMostSeconds);
}

TEST(BarContourSearch, EndsAtTheNextBarOnceTheTimeIsUp) {
    std::mt19937 random(TestSeed(5));
    const SymbolPicture picture = MakePicture(DrawSymbol({"20", "Code 128 text", {}}), {.modulePixels = 3}, random);
    EXPECT_TRUE(Locate(Binarize(picture.image), kFormats, true).empty());
}

TEST(BarContourSearch, WantedFormatsDecideTheGroups) {
    std::mt19937 random(TestSeed(5));
    const SymbolPicture picture = MakePicture(DrawSymbol({"20", "Code 128 text", {}}), {.modulePixels = 3}, random);
    const OVRef<OVMatrix> binary = Binarize(picture.image);
    for (const auto& [formats, groups] : {std::pair<uint64_t, uint32_t>{BF_CODE_128, BFG_LINEAR},
                                          {BF_PDF417, BFG_PDF417},
                                          {BF_GS1_DATABAR_EXPANDED, BFG_DATABAR}}) {
        const Zones zones = Locate(binary, formats);
        ASSERT_EQ(zones.size(), 1u);
        EXPECT_EQ(zones[0]->formats.groups, groups);
    }
}

}  // namespace
}  // namespace orvane::lvx
