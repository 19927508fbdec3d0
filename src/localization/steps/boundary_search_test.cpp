#include "localization/steps/boundary_search.h"

#include <gtest/gtest.h>

#include <vector>

#include "settings/mode_values.h"

namespace orvane::lvx {
namespace {

using Areas = std::vector<OVRef<LVX_CodeArea>>;

// Takes every zone as it is.
class Locater : public DP_BarcodeLocaterBase {
public:
    bool DetectCodeBound(OVRef<LVXCodeAreaUnit>, uint32_t*, OVRef<OVMatrix>) override {
        ++detections;
        return true;
    }
    int detections = 0;
};

OVRef<LVX_CodeArea> Zone(int x, int y, int width, int height, uint32_t groups, uint8_t confidence = 0) {
    const auto area = MakeOVRefOfObject<LVX_CodeArea>(1000, 1000);
    area->SetVertices({{{x, y}, {x + width, y}, {x + width, y + height}, {x, y + height}}});
    area->formats = BarcodeFormatContainer(static_cast<int>(groups));
    area->formats.SetConfidence(groups, confidence);
    area->localizationMode = LM_CONNECTED_BLOCKS;
    return area;
}

TEST(BoundarySearch, ZonesInsideFoundCodes) {
    const auto outer = [](uint32_t groups, uint8_t confidence) { return Zone(100, 100, 200, 200, groups, confidence); };
    const auto inner = [](uint32_t groups) { return Zone(150, 150, 60, 60, groups); };
    const auto madeOf = [](size_t bars, int height) {
        const OVRef<LVX_CodeArea> area = Zone(100, 100, 200, height, BFG_PDF417);
        area->sourceBlocks.resize(bars);
        return area;
    };
    struct Case {
        const char* name;
        OVRef<LVX_CodeArea> first, second;
        size_t accepted, nested;
        int detections;
    };
    for (const Case& c : {
             Case{"same kind of code", outer(BFG_QR, 0), inner(BFG_QR), 1, 0, 1},
             Case{"another kind of code", outer(BFG_QR, 0), inner(BFG_AZTEC), 1, 1, 1},
             Case{"DataMatrix in a doubtful one", outer(BFG_DATAMATRIX, 79), inner(BFG_DATAMATRIX), 1, 0, 2},
             Case{"DataMatrix in a sure one", outer(BFG_DATAMATRIX, 80), inner(BFG_DATAMATRIX), 1, 1, 1},
             Case{"beside it", outer(BFG_QR, 0), Zone(400, 100, 60, 60, BFG_QR), 2, 0, 2},
             Case{"part of a code", madeOf(20, 300), inner(BFG_PDF417), 1, 0, 1},
             Case{"part of a line of print", madeOf(2, 120), inner(BFG_PDF417), 1, 0, 1},
             Case{"between two rules", madeOf(2, 300), inner(BFG_PDF417), 2, 0, 2},
         }) {
        Locater locater;
        Areas suspected{c.first, c.second}, nested;
        CodeAreaUnits accepted, lowConfidence;
        FindBoundaryBySuspectedArea(locater, suspected, {}, accepted, lowConfidence, &nested);
        EXPECT_EQ(accepted.size(), c.accepted) << c.name;
        EXPECT_EQ(suspected.size(), c.accepted) << c.name;
        EXPECT_EQ(nested.size(), c.nested) << c.name;
        EXPECT_EQ(locater.detections, c.detections) << c.name;

        // Without a list for them the nested zones are judged at the end.
        Areas again{c.first, c.second};
        accepted.clear();
        FindBoundaryBySuspectedArea(locater, again, {}, accepted, lowConfidence);
        EXPECT_EQ(accepted.size(), c.accepted + c.nested) << c.name;
    }
}

TEST(BoundarySearch, KeepsOneOfEqualZones) {
    Locater locater;
    const auto first = Zone(100, 100, 200, 200, BFG_PDF417), second = Zone(500, 500, 80, 80, BFG_DATAMATRIX, 20);
    const auto larger = Zone(498, 498, 110, 110, BFG_DATAMATRIX, 60);
    Areas suspected{first, second, Zone(102, 99, 199, 203, BFG_PDF417), larger};
    // The found ones grow by a few pixels: the third zone doesn't lie inside the first.
    suspected[2]->SetVertices({{{98, 98}, {302, 98}, {302, 302}, {98, 302}}});
    suspected[2]->finished = suspected[0]->finished = true;
    CodeAreaUnits accepted, lowConfidence;
    FindBoundaryBySuspectedArea(locater, suspected, {}, accepted, lowConfidence);
    EXPECT_EQ(suspected, (Areas{first, larger}));
    ASSERT_EQ(accepted.size(), 2u);
    EXPECT_EQ(accepted[1]->codeArea, larger);
}

TEST(BoundarySearch, DoubtfulZonesAreSetAside) {
    struct Case {
        const char* name;
        uint32_t groups;
        int mode;
        LinearClassificationState linearState;
        bool isConfirmed;
        ZoneVerdict verdict;
    };
    using enum ZoneVerdict;
    for (const Case& c : {
             Case{"postal", BFG_POSTAL, LM_LINES, LCS_NOT_CLASSIFIED, false, kLowConfidence},
             Case{"linear", BFG_LINEAR, LM_LINES, LCS_EXCLUDES_MATRIX_CODES, false, kAccepted},
             Case{"linear, maybe a matrix code", BFG_LINEAR, LM_LINES, LCS_MAY_BE_MATRIX_CODE, false, kLowConfidence},
             Case{"the same from a direct scan", BFG_LINEAR, LM_SCAN_DIRECTLY, LCS_MAY_BE_MATRIX_CODE, false,
                  kAccepted},
             Case{"linear or MicroPDF417", BFG_LINEAR | BFG_MICRO_PDF417, LM_LINES, LCS_MAY_BE_MATRIX_CODE, false,
                  kLowConfidence},
             Case{"linear or QR", BFG_LINEAR | BFG_QR, LM_LINES, LCS_MAY_BE_MATRIX_CODE, false, kAccepted},
             Case{"DataBar without finders", BFG_DATABAR, LM_LINES, LCS_NOT_CLASSIFIED, false, kLowConfidence},
             Case{"DataBar", BFG_DATABAR, LM_LINES, LCS_NOT_CLASSIFIED, true, kAccepted},
             Case{"a stroke from statistics", BFG_DATAMATRIX | BFG_LINEAR, LM_STATISTICS, LCS_EXCLUDES_MATRIX_CODES,
                  false, kRejected},
         }) {
        Locater locater;
        const auto area = Zone(100, 100, 70, 4, c.groups);
        area->localizationMode = c.mode;
        area->linearClassificationState = c.linearState;
        area->dataBar.confirmed = c.isConfirmed;
        CodeAreaUnits lowConfidence;
        EXPECT_EQ(PartitionBarcodeZone(locater, MakeOVRefOfObject<LVXCodeAreaUnit>(area), lowConfidence, {}), c.verdict)
            << c.name;
        EXPECT_EQ(lowConfidence.size(), c.verdict == kLowConfidence ? 1u : 0u) << c.name;
    }
}

TEST(QrOrMicroQr, DecidesByTheSizeOfTheFinder) {
    struct Case {
        const char* name;
        int side, patternSide, score;
        uint32_t groups, left;
    };
    for (const Case& c : {
             Case{"three patterns wide", 210, 70, 90, BFG_QR | BFG_MICRO_QR, BFG_QR},
             Case{"twice as wide", 140, 70, 90, BFG_QR | BFG_MICRO_QR, BFG_MICRO_QR},
             Case{"twice as wide, Micro QR not asked for", 140, 70, 90, BFG_QR, 0},
             Case{"weak pattern", 210, 70, 50, BFG_QR | BFG_MICRO_QR, 0},
             Case{"another code", 210, 70, 50, BFG_AZTEC, BFG_AZTEC},
         }) {
        const auto area = Zone(100, 100, c.side, c.side, c.groups);
        const int right = 100 + c.side, left = right - c.patternSide, low = 100 + c.patternSide;
        FinderPatternRecord& pattern = area->finderPatterns[1];
        pattern.score = c.score;
        pattern.corners = {{{left, 100}, {right, 100}, {right, low}, {left, low}}};
        pattern.centreX = (left + right) / 2.0f;
        pattern.centreY = (100 + low) / 2.0f;
        CheckQrOrMicroQr(*area, 50);
        EXPECT_EQ(area->formats.groups, c.left) << c.name;
        const OVPoint_<int> first = c.left == BFG_MICRO_QR ? OVPoint_<int>(right, 100) : OVPoint_<int>(100, 100);
        EXPECT_EQ(area->GetVertices()[0], first) << c.name;
    }
}

}  // namespace
}  // namespace orvane::lvx
