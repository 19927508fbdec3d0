#include "decode/blurred/run_width_decoding.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "oned/characters/module_count_runs.h"
#include "testing/linear_codes.h"

namespace orvane::lvx {
namespace {

struct Runs {
    explicit Runs(std::vector<int> counts) { ModuleCountsToScanSegments(counts, elements, total); }
    std::vector<SegmentInfo> elements;
    int total = 0;
};

std::vector<int> CountModules(const testing::LinearCode& code) {
    std::mt19937 random(1);
    return testing::MeasureWidths(testing::DrawSymbol(code.request), 1, 0, random);
}

OVRef<matrixcore::Result> Read(Runs& runs, int direction, DecodeHints& hints, std::vector<FormatDecodeStat>& statistics,
                               bool checksEan = false) {
    return DecodeRunWidths(runs.elements, runs.total, {}, statistics, direction, hints, checksEan);
}

TEST(RunWidthDecoding, ModuleCountsGiveTheTextEitherWay) {
    for (const testing::LinearCode& code : testing::PlainLinearCodes()) {
        if (code.format & (BF_TELEPEN | BF_MATRIX_25)) continue;  // never deblurred
        for (bool reversed : {false, true}) {
            std::vector<int> counts = CountModules(code);
            if (reversed) std::reverse(counts.begin(), counts.end());
            Runs runs(counts);
            DecodeHints hints;
            hints.formats = code.format | BF_CODE_11;  // which is tried last
            std::vector<FormatDecodeStat> statistics(1);
            const auto result = Read(runs, 0, hints, statistics);
            ASSERT_TRUE(result) << code.name;
            EXPECT_EQ(result->text, code.format == BF_UPC_A ? '0' + code.text : code.text) << code.name;
            EXPECT_EQ(result->format, code.format == BF_UPC_A ? BF_EAN_13 : code.format) << code.name;
            EXPECT_EQ(result->mirrored, reversed) << code.name;
            ASSERT_EQ(statistics.size(), 2u) << code.name;
            EXPECT_EQ(statistics[1].elementRange[0], 0) << code.name;
            EXPECT_EQ(statistics[1].elementRange[1], static_cast<int>(counts.size()) - 1) << code.name;
        }
    }
}

TEST(RunWidthDecoding, OnlyTheGivenDirectionIsRead) {
    std::vector<int> counts = CountModules(testing::GetLinearCode(BF_CODE_128));
    std::reverse(counts.begin(), counts.end());
    DecodeHints hints;
    hints.formats = BF_CODE_128;
    std::vector<FormatDecodeStat> statistics;
    Runs runs(counts);
    EXPECT_FALSE(Read(runs, 1, hints, statistics));
    EXPECT_EQ(runs.elements.front().length, counts.front());  // the list is as it was
    EXPECT_TRUE(Read(runs, -1, hints, statistics));
    EXPECT_EQ(runs.elements.front().length, counts.back());
}

TEST(RunWidthDecoding, UnsuitableRunsAreRefused) {
    std::vector<int> wideDigit = CountModules(testing::GetLinearCode(BF_EAN_13)), shortList = wideDigit,
                     tooFew = wideDigit;
    ++wideDigit[4];
    shortList.resize(40);
    tooFew.resize(16);
    struct Case {
        const char* name;
        std::vector<int> counts;
        uint64_t formatsLeft;
    };
    const uint64_t wanted = BF_EAN_13 | BF_UPC_A | BF_CODE_11;
    for (const Case& c : std::vector<Case>{{"a digit of eight modules", wideDigit, BF_CODE_11},
                                           {"digits are missing", shortList, BF_CODE_11},
                                           {"hardly any runs", tooFew, BF_CODE_11}}) {
        Runs runs(c.counts);
        DecodeHints hints;
        hints.formats = wanted;
        std::vector<FormatDecodeStat> statistics(1);
        EXPECT_FALSE(Read(runs, 0, hints, statistics, true)) << c.name;
        EXPECT_EQ(hints.formats, c.formatsLeft) << c.name;
        EXPECT_EQ(statistics.size(), 1u) << c.name;
    }
}

TEST(RunWidthDecoding, ScanRowsAreReadAsTheFirstCandidateThatFits) {
    std::mt19937 random(1);
    const testing::DrawnSymbol symbol = testing::DrawSymbol(testing::GetLinearCode(BF_EAN_13).request);
    std::vector<std::vector<int>> rows;
    for (int i = 0; i < 3; ++i) rows.push_back(testing::MeasureWidths(symbol, 3, 0, random));
    struct Case {
        const char* name;
        std::vector<uint64_t> candidates;
        bool isRead;
    };
    // GS1 DataBar Truncated has no decoder of its own.
    for (const Case& c :
         std::vector<Case>{{"no format", {0}, false},
                           {"after what can't be read", {0, BF_GS1_DATABAR_TRUNCATED, BF_PATCHCODE, BF_EAN_13}, true},
                           {"another format", {BF_CODE_39 | BF_CODE_39_EXTENDED}, false}}) {
        int decodedElements = 0;
        const auto result = DecodeDirectScanRows(rows, {}, c.candidates, false, {}, decodedElements);
        ASSERT_EQ(bool(result), c.isRead) << c.name;
        if (!result) continue;
        EXPECT_EQ(result->text, "5901234123457");
        EXPECT_EQ(decodedElements, 59);
    }
}

}  // namespace
}  // namespace orvane::lvx
