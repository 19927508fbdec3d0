#include "decode/blurred/deblurred_widths.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "testing/linear_codes.h"

namespace orvane::lvx {
namespace {

std::vector<int> CountModules(uint64_t format) {
    std::mt19937 random(1);
    return testing::MeasureWidths(testing::DrawSymbol(testing::GetLinearCode(format).request), 1, 0, random);
}

DeblurredWidths Settled(const std::vector<int>& counts) {
    DeblurredWidths widths;
    for (int count : counts) widths.entries.push_back({count, -1});
    return widths;
}

DeblurredReading Read(DeblurredWidths widths, uint64_t format, uint64_t wanted = BF_DEFAULT) {
    DecodeHints hints;
    hints.formats = wanted;
    std::vector<FormatDecodeStat> statistics;
    widths.format = format;
    return DecodeDeblurredWidths(widths, statistics, hints);
}

TEST(DeblurredWidths, FormatsFollowFromTheWidths) {
    struct Case {
        const char* name;
        uint64_t drawn, asked, wanted;
        bool isTwoWidth, isRead;
    };
    for (const Case& c :
         std::vector<Case>{{"Code 128", BF_CODE_128, 0, BF_DEFAULT, false, true},
                           {"Code 128 isn't made of two widths", BF_CODE_128, 0, BF_DEFAULT, true, false},
                           {"Code 39", BF_CODE_39, BF_CODE_39, BF_DEFAULT, true, true},
                           {"Code 39 wasn't asked for", BF_CODE_39, BF_CODE_39, BF_ITF, true, false},
                           {"EAN-13", BF_EAN_13, BF_EAN_13, BF_DEFAULT, false, true},
                           {"UPC-A has the widths of EAN-13", BF_UPC_A, BF_EAN_13, BF_UPC_A, false, true},
                           {"EAN-8", BF_EAN_8, BF_EAN_8, BF_DEFAULT, false, true}}) {
        DeblurredWidths widths = Settled(CountModules(c.drawn));
        widths.isTwoWidth = c.isTwoWidth;
        EXPECT_EQ(Read(widths, c.asked, c.wanted).result.get() != nullptr, c.isRead) << c.name;
    }
}

// The second character may be two things, and one of its readings holds an element more than was measured.
TEST(DeblurredWidths, TheReadingThatDecodesIsTaken) {
    const std::vector<int> counts = CountModules(BF_CODE_128);
    DeblurredWidths widths = Settled(counts);
    widths.entries.erase(widths.entries.begin() + 6, widths.entries.begin() + 12);
    widths.entries.insert(widths.entries.begin() + 6, {0, 0});
    CandidateGroup& group = widths.groups.emplace_back();
    group.firstElement = 6;
    group.lastElement = 11;
    group.candidates[0].moduleCounts = {1, 1, 1, 1, 1, 1, 5};
    group.candidates[0].score = 5;
    group.candidates[1].moduleCounts = {counts.begin() + 6, counts.begin() + 12};
    group.candidates[1].score = 20;
    group.candidateCount = 2;

    const DeblurredReading reading = Read(widths, BF_CODE_128);
    ASSERT_TRUE(reading.result);
    EXPECT_EQ(reading.result->text, testing::GetLinearCode(BF_CODE_128).text);
    ASSERT_EQ(reading.elementOfWidth.size(), counts.size());
    EXPECT_EQ(reading.elementOfWidth.back(), static_cast<int>(counts.size()) - 1);
    EXPECT_TRUE(std::is_sorted(reading.elementOfWidth.begin(), reading.elementOfWidth.end()));
}

}  // namespace
}  // namespace orvane::lvx
