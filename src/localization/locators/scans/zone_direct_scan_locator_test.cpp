/*
 * Draws symbols, rings and stripes as binary pictures with known sizes and runs the direct scan
 * locator over them. ScanImage is the path most tests take: it walks the rows, gathers zones by
 * hit code, and the test compares them with what the drawing must give, such as module size, solid
 * sides, a centre or run widths. The tests of image bounds and of repeated stripes call ScanRows
 * themselves, and the last test judges PDF417 patterns from bare run widths without a picture. Ink
 * is 255 in these pictures.
 */
#include "localization/locators/scans/zone_direct_scan_locator.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <opencv2/imgproc.hpp>
#include <random>
#include <string>

#include "settings/barcode_format.h"
#include "testing/binary_picture.h"
#include "testing/symbol_picture.h"

namespace orvane::lvx {
namespace {

using Code = DirectScanHitCode;
using Hits = std::map<Code, OVRef<LVX_CodeArea>>;

OVRef<LVX_BarcodeZoneDirectScanLocator> MakeLocator(const OVRef<OVMatrix>& binary) {
    // The format mask goes to the contour image as well as to the locator, so that pictures of
    // every family can be scanned with the same setup.
    const auto contours = MakeOVRefOfObject<OVContourImg>(binary, INT_MAX, nullptr, 1);
    contours->formatMask = BF_ALL;
    return MakeOVRefOfObject<LVX_BarcodeZoneDirectScanLocator>(contours, BF_ALL, false, nullptr);
}

// The first zone of every kind that the rows lead to.
Hits ScanImage(const OVRef<OVMatrix>& binary) {
    const auto locator = MakeLocator(binary);
    Hits hits;
    for (int row = 0; row < binary->GetRows(); ++row) {
        for (int x = 0; x < binary->GetCols();) {
            const Code code = locator->ScanRows(row, x, binary->GetCols() - 1, false);
            if (code == Code::kNothing) break;
            const OVRef<LVX_CodeArea> zone = locator->GetFamilyZone(code);
            hits.emplace(code, zone);
            // The row is continued to the right of the zone's rightmost corner, so that the same
            // code isn't hit again in it. std::max keeps x from going back when a zone ends left
            // of it, and the increment below guarantees progress, without which one hit could
            // repeat forever.
            for (const OVPoint_<int>& vertex : zone->GetVertices()) x = std::max(x, vertex.x);
            ++x;
        }
    }
    return hits;
}

TEST(DirectScan, FindsEachKindOfCode) {
    struct Case {
        const char* name;
        testing::SymbolRequest request;
        std::vector<Code> codes;
        uint32_t group;
    };
    const std::vector<Case> cases{
        {"QR", {"58", "rows", {}}, {Code::kQr}, BFG_QR},
        {"Micro QR", {"97", "12345", {}}, {Code::kQr}, BFG_MICRO_QR},
        {"PDF417",
         {"55", "rows and columns", {"--cols=3"}},
         {Code::kPdf417Start, Code::kPdf417StopReversed},
         BFG_PDF417},
        {"compact Aztec", {"92", "rows", {}}, {Code::kAztec}, BFG_AZTEC},
        {"full Aztec", {"92", "rows", {"--vers=10"}}, {Code::kAztec}, BFG_AZTEC},
        {"square DataMatrix", {"71", "rows and columns", {"--square"}}, {Code::kDataMatrix}, BFG_DATAMATRIX},
        {"rectangular DataMatrix", {"71", "12", {"--vers=26"}}, {Code::kDataMatrix}, BFG_DATAMATRIX},
        {"Code 128", {"20", "rows", {}}, {Code::kLinear}, BFG_LINEAR | BFG_DATABAR},
    };
    for (const Case& c : cases) {
        const testing::DrawnSymbol symbol = testing::DrawSymbol(c.request);
        ASSERT_TRUE(symbol.error.empty()) << symbol.error;
        for (int modulePixels : {2, 5}) {
            SCOPED_TRACE(std::string(c.name) + ", pixels a module " + std::to_string(modulePixels));
            // The margin grows with the modules: 24 pixels for modules of 2 and 60 for modules of
            // 5.
            const Hits hits = ScanImage(testing::DrawExactly(symbol, modulePixels, 12 * modulePixels));
            // One of the listed codes is enough, as a PDF417 symbol may be met at either of its
            // ends.
            const auto hit =
                std::find_if(c.codes.begin(), c.codes.end(), [&](Code code) { return hits.contains(code); });
            if (hit == c.codes.end()) {
                // A failure is noted and the loop goes on, so that one missed symbol doesn't hide
                // the results of the others.
                ADD_FAILURE() << "nothing found";
                continue;
            }
            const LVX_CodeArea& zone = *hits.at(*hit);
            EXPECT_EQ(zone.formats.groups, c.group);
            // Linear zones may be off by two modules, 10 pixels for modules of 5, while the other
            // kinds must come within 1.5 pixels there.
            EXPECT_NEAR(zone.moduleSize, modulePixels, c.group & BFG_LINEAR ? 2 * modulePixels : 0.3 * modulePixels);
        }
    }
}

TEST(DirectScan, DataMatrixZonesKnowTheirSolidSides) {
    for (int quarterTurns = 0; quarterTurns < 4; ++quarterTurns) {
        testing::DrawnSymbol symbol = testing::DrawSymbol({"71", "0123456789ABCDEF", {"--square"}});
        // Turning the modules before they are drawn keeps the pixels exact and moves the solid
        // sides to other edges of the picture.
        for (int i = 0; i < quarterTurns; ++i) cv::rotate(symbol.modules, symbol.modules, cv::ROTATE_90_CLOCKWISE);
        const OVRef<OVMatrix> binary = testing::DrawExactly(symbol, 4, 40);
        const Hits hits = ScanImage(binary);
        SCOPED_TRACE(quarterTurns);
        if (!hits.contains(Code::kDataMatrix)) {
            ADD_FAILURE() << "nothing found";
            continue;
        }
        const LVX_CodeArea& zone = *hits.at(Code::kDataMatrix);
        for (int edge = 0; edge < 4; ++edge) {
            // Two pixels are half a module here, so the line runs along the middle of the
            // outermost modules. It is then shortened by a tenth so that the corners, where two
            // sides meet, count less.
            OV_LineSegmentEnhanced inside = zone.GetTranslatedEdge(edge, QED_INWARD, 2);
            inside.StretchLength(LSPA_MIDDLE, -0.1, LSLTM_FRACTION);
            std::vector<OVPoint_<int>> pixels;
            inside.Pixelate(pixels);
            const auto ink = std::count_if(pixels.begin(), pixels.end(),
                                           [&](const OVPoint_<int>& p) { return binary->ptr(p.y)[p.x] == 255; });
            // The expected state comes from the picture itself, not from the number of turns, so
            // the test doesn't depend on which edge the zone counts first. A solid side is ink
            // nearly throughout, an alternating one about half.
            const bool isSolid = ink > 0.9 * pixels.size();
            EXPECT_EQ(zone.edgeStates[edge].status, isSolid ? DMES_SOLID : DMES_ALTERNATING) << edge;
        }
    }
}

TEST(DirectScan, FindsRingsOfMaxiCode) {
    constexpr int kRing = 6;
    const cv::Point centre(150, 140);
    cv::Mat ink = cv::Mat::zeros(280, 300, CV_8U);
    // Discs are drawn from the largest to the smallest, each covering the middle of the one
    // before. With radii 33, 27, 21, 15, 9 and 3 this leaves three rings of ink, 6 pixels wide,
    // around a blank centre. Drawn the other way round, the largest disc would hide the rest.
    for (int ring = 6; ring > 0; --ring) {
        cv::circle(ink, centre, kRing * ring - kRing / 2, cv::Scalar(ring % 2 == 0 ? 255 : 0), cv::FILLED);
    }
    const Hits hits = ScanImage(testing::BinaryImage(ink));
    ASSERT_TRUE(hits.contains(Code::kMaxiCode));
    EXPECT_LE(hits.at(Code::kMaxiCode)->maxiCode.centre.DistanceTo({centre.x, centre.y}), 3);
}

// What the decoders read: every bar and space of the code, from the first bar to the last.
TEST(DirectScan, LinearZonesHoldTheWidthsOfTwoRows) {
    for (const char* symbology : {"20", "8", "13", "3", "25", "18", "47"}) {
        const testing::DrawnSymbol symbol =
            testing::DrawSymbol({symbology, symbology == std::string("18") ? "A1234567B" : "123456789012", {}});
        ASSERT_TRUE(symbol.error.empty()) << symbol.error;
        std::vector<int> expected{0};
        const uint8_t* modules = symbol.modules.ptr(0);
        // Equal neighbours are joined into one run of 3 pixels a module: modules 1 1 0 1 give the
        // widths 6, 3, 3.
        for (int x = 0; x < symbol.modules.cols; ++x) {
            if (x > 0 && modules[x] != modules[x - 1]) expected.push_back(0);
            expected.back() += 3;
        }
        const Hits hits = ScanImage(testing::DrawExactly(symbol, 3, 40));
        SCOPED_TRACE(symbology);
        if (!hits.contains(Code::kLinear)) {
            ADD_FAILURE() << "nothing found";
            continue;
        }
        const LVX_CodeArea& zone = *hits.at(Code::kLinear);
        // Both rows must give the same widths, as the bars are drawn without noise or slant.
        EXPECT_EQ(zone.scanRunLists, (std::vector<std::vector<int>>{expected, expected}));
        ASSERT_EQ(zone.scanLineEnds.size(), 2u);
        for (const auto& [start, end] : zone.scanLineEnds) {
            EXPECT_EQ(start.x, 40);
            // The end is the last pixel of the last bar, not the one after it: a symbol of 95
            // modules would run from 40 to 324.
            EXPECT_EQ(end.x, 40 + 3 * symbol.modules.cols - 1);
        }
    }
}

// A few bars between a bar that no code has beside them and the quiet zone may look like a shorter code.
TEST(DirectScan, RowsThatEndAtABlotHoldNoWidths) {
    constexpr int kModule = 6, kMargin = 90;
    const OVRef<OVMatrix> picture = testing::DrawExactly(testing::DrawSymbol({"20", "blot", {}}), kModule, kMargin);
    // The order matters: the picture is shared, and the blot painted in the second round stays in
    // it.
    for (const bool hasBlot : {false, true}) {
        for (int y = kMargin; hasBlot && y < picture->GetRows() - kMargin; ++y) {
            // With a module of 6 this fills columns 36 to 83, a bar of 8 modules that stands one
            // module away from the first bar at 90.
            std::fill_n(picture->ptr(y) + kMargin - 9 * kModule, 8 * kModule, 255);
        }
        const Hits hits = ScanImage(picture);
        ASSERT_TRUE(hits.contains(Code::kLinear));
        // The blot must not prevent the hit; it just leaves the zone without widths.
        EXPECT_EQ(hits.at(Code::kLinear)->scanRunLists.empty(), hasBlot);
    }
}

TEST(DirectScan, KeepsToTheImage) {
    // There is no margin, so the bars reach the borders of the picture and a run may end at the
    // last column.
    const auto locator = MakeLocator(testing::DrawExactly(testing::DrawSymbol({"20", "edge", {}}), 2, 0));
    const OVRef<OVMatrix> narrow = testing::BinaryImage({"#.#.#", "#.#.#"});
    // Columns outside the image are cut off and the code is still found, while rows outside it and
    // a reversed range give nothing.
    EXPECT_NE(locator->ScanRows(20, -30, 5000, false), Code::kNothing);
    EXPECT_EQ(locator->ScanRows(-1, 0, 100, false), Code::kNothing);
    EXPECT_EQ(locator->ScanRows(4000, 0, 100, false), Code::kNothing);
    EXPECT_EQ(locator->ScanRows(20, 90, 10, false), Code::kNothing);
    EXPECT_EQ(MakeLocator(narrow)->ScanRows(1, 0, 4, false), Code::kNothing);
}

// Every bar as wide as every space: fences, grilles, shutters.
TEST(DirectScan, StripesAreRefusedOnceTheyRepeat) {
    cv::Mat ink = cv::Mat::zeros(200, 900, CV_8U);
    // A hundred bars of 4 pixels with spaces of 4 between them.
    for (int x = 50; x < 850; x += 8) ink.colRange(x, x + 4).setTo(255);
    const auto locator = MakeLocator(testing::BinaryImage(ink));
    int hits = 0;
    // The same locator goes through all 18 rows, so what it has learnt from one row can count in
    // the next. A new locator for each row would test something else.
    for (int row = 10; row < 190; row += 10) hits += locator->ScanRows(row, 0, 899, false) == Code::kLinear;
    EXPECT_LE(hits, 1);
}

TEST(PDF417StartStop, PatternsAreToldApart) {
    struct Case {
        const char* name;
        std::array<int, 8> modules;
        Code code;
        // `last` is exclusive here. For the start, 8 + 1 + 1 + 1 + 1 + 1 + 1 + 3 = 17 modules, and
        // without the bar of 8 the range is 8 to 17, or pixels 124 to 150 with 3 pixels a module
        // from 100.
        int first, last;  // without the widest bar, in modules
    };
    for (const Case& c : std::vector<Case>{
             {"start", {8, 1, 1, 1, 1, 1, 1, 3}, Code::kPdf417Start, 8, 17},
             {"start, backwards", {3, 1, 1, 1, 1, 1, 1, 8}, Code::kPdf417StartReversed, 0, 9},
             {"stop", {7, 1, 1, 3, 1, 1, 1, 2}, Code::kPdf417Stop, 7, 17},
             {"stop, backwards", {2, 1, 1, 1, 3, 1, 1, 7}, Code::kPdf417StopReversed, 0, 10},
             {"a bar too wide", {12, 1, 1, 1, 1, 1, 1, 3}, Code::kNothing, 0, 0},
             {"other widths", {8, 3, 1, 1, 1, 1, 1, 1}, Code::kPdf417Start, 8, 17},
         }) {
        std::array<int, 8> runs = c.modules;
        for (int& run : runs) run *= 3;
        const StartStopPattern pattern = JudgePDF417StartStop(runs, 100);
        EXPECT_EQ(pattern.code, c.code) << c.name;
        // Positions are compared just for a pattern that was recognised as expected; otherwise
        // they would add failures that say nothing new.
        if (c.code == Code::kNothing || pattern.code != c.code) continue;
        EXPECT_EQ(pattern.first, 100 + 3 * c.first) << c.name;
        EXPECT_EQ(pattern.last, 100 + 3 * c.last - 1) << c.name;
    }
}

}  // namespace
}  // namespace orvane::lvx
