/*
 * Checks the scores by ranges or by comparing them with each other, and uses exact values where a
 * window is perfect, refused or merely decays. The fixture ties one decoder and one set of options
 * to a context, so a test changes the options between calls and the next score sees them.
 */
#include "oned/characters/width_scoring.h"

#include <gtest/gtest.h>

#include <vector>

#include "oned/oned_decoder_base.h"

namespace orvane::lvx {
namespace {

TEST(WidthPattern, ScoresFitOfWidths) {
    struct Case {
        const char* name;
        std::vector<int> widths, pattern;
        int budget, lowest, highest;
    };
    // With a forgiven element of 300 for 10, the mean is 66 and the lowest score stays 100, a base
    // of 83. The deviation takes away the full half, which leaves 41. The short quiet zone loses
    // 6.3 of 100 by its 60 missing units.
    for (const Case& c : std::vector<Case>{
             {"perfect", {10, 10, 10}, {1, 1, 1}, 0, 100, 100},
             {"one element off", {10, 30, 10}, {1, 1, 1}, 0, 0, 0},
             {"one element off and forgiven", {10, 30, 10}, {1, 1, 1}, 1, 1, 99},
             {"a whole quiet zone isn't a module", {10, 300, 10}, {1, 1, 1}, 1, 0, 60},
             {"short quiet zone", {40, 10, 10}, {10, 1, 1}, 0, 70, 100},
             {"very long quiet zone", {400, 10, 10}, {10, 1, 1}, 0, 0, 60},
             {"nothing", {}, {}, 0, 0, 0},
         }) {
        const int score =
            ScoreWidthPattern(10, c.widths.data(), static_cast<int>(c.widths.size()), c.pattern.data(), c.budget);
        EXPECT_GE(score, c.lowest) << c.name;
        EXPECT_LE(score, c.highest) << c.name;
    }
    const int width = 5, modules = 1;
    EXPECT_EQ(ScoreWidthPattern(0, &width, 1, &modules, 0), 0);
}

class Scoring : public ::testing::Test {
protected:
    // The context points to the members, so assigning new options later keeps it valid.
    Scoring() {
        context.decoder = &decoder;
        context.options = &options;
    }
    int Score(const std::vector<int>& widths, const std::vector<int>& pattern) {
        return NormalizeElementWidths(context, widths.data(), static_cast<int>(widths.size()), pattern.data());
    }

    LVXOnedDecoderBase decoder;
    OnedMatchOptions options;
    OnedFragmentContext context;
};

TEST_F(Scoring, NarrowAndWideElementsKeepTheirKind) {
    options.mode = 1;
    options.format = BF_ITF;
    options.narrowWidth = 10;
    options.wideWidth = 30;
    const int exact = Score({10, 30, 10, 30, 10}, {1, 3, 1, 3, 1});
    EXPECT_EQ(exact, 100);
    // Both odd widths lie on the outer side of their kind and score 100; their 5 units of
    // deviation bring the total to 97.
    EXPECT_GT(Score({8, 33, 10, 30, 10}, {1, 3, 1, 3, 1}), 90);
    // Here both lean towards the other kind: 14 scores 36 and 26 scores 75, which ends at 57.
    EXPECT_LT(Score({14, 26, 10, 30, 10}, {1, 3, 1, 3, 1}), 90);
    EXPECT_EQ(Score({10, 10, 10, 30, 10}, {1, 3, 1, 3, 1}), 0);

    // Stripes whose widths differ by a pixel.
    options.narrowWidth = 95;
    options.wideWidth = 105;
    EXPECT_EQ(Score({95, 105, 95, 105, 95}, {1, 3, 1, 3, 1}), 0);

    // Code 39 tolerates more: an element about as much off as it is wide costs by its deviation alone.
    options.format = BF_CODE_39;
    options.narrowWidth = 40;
    options.wideWidth = 120;
    // The 78 scores 0 against 40, so the mean is 88 while the lowest score stays 100. The base of
    // 94 loses nearly 3 for 38 units of deviation.
    EXPECT_NEAR(Score({40, 40, 120, 40, 78, 120, 40, 40, 120}, {1, 1, 3, 1, 1, 3, 1, 1, 3}), 91, 1);
}

TEST_F(Scoring, LeniencyLastsForOneScore) {
    options.moduleWidth = 10;
    options.lenient = true;
    // The last element is capped at 10 units off and scores 0, but the mean of the others leaves
    // about 30. The same widths are refused once the flag is gone.
    EXPECT_GT(Score({10, 10, 28}, {1, 1, 1}), 0);
    EXPECT_FALSE(options.lenient);
    EXPECT_EQ(Score({10, 10, 28}, {1, 1, 1}), 0);
}

TEST_F(Scoring, PairScoresDontDependOnTheRowsLength) {
    const std::vector<int> modules{2, 1, 2, 2, 2, 2};
    std::vector<int> narrow, wide;
    for (int count : modules) {
        // Single modules are 20 units too wide, the double ones exact.
        narrow.push_back(90 * count + (count == 1 ? 20 : 0));
        wide.push_back(10 * narrow.back());
    }
    options.measureScale = true;
    const int score = NormalizeElementWidthsEx(context, narrow.data(), 6, modules.data());
    EXPECT_GT(score, 50);
    // The measured module width is rounded down to 91 and to 918, so the scores come out as 85 and
    // 86 and need the tolerance of 1.
    EXPECT_NEAR(NormalizeElementWidthsEx(context, wide.data(), 6, modules.data()), score, 1);
}

TEST_F(Scoring, MatchesFarFromTheEndLoseScore) {
    EXPECT_EQ(DecayScoreByDistance(context, 100, 0, 20), 100);
    EXPECT_EQ(DecayScoreByDistance(context, 100, 20, 20), 40);
    options.edgeMode = true;
    EXPECT_EQ(DecayScoreByDistance(context, 100, 20, 20), 10);

    options = {};
    // Fresh options have no module width, so the windows must measure their own.
    options.measureScale = true;
    options.format = BF_EAN_13;
    OnedPattern guard;
    guard.mWidthTable = StartPatternTable[0];
    guard.mElementCount = 3;
    guard.mSymbolValue = 7;
    // One entry stands in the list beforehand, to show that sorting leaves it in place though its
    // score is the lowest.
    std::vector<OnedPattern> patterns(1);
    const std::vector<int> widths{12, 9, 10, 30, 10, 10, 10};
    // Step 2 tries the windows at 0, 2 and 4, which begin with the same colour. The one at 2 holds
    // the 30 and is refused.
    ASSERT_TRUE(LVXIFragmentDecoder::MatchPatternReverse(context, {widths.data(), 7}, 0, guard, patterns, 2));
    ASSERT_EQ(patterns.size(), 3u);  // the earlier one stays in front
    EXPECT_EQ(patterns[0].mScore, 0);
    EXPECT_EQ(patterns[1].mFirstElement, 0);
    EXPECT_EQ(patterns[2].mFirstElement, 4);
    EXPECT_GT(patterns[2].mMatchScore, patterns[1].mMatchScore);
    // A full score at distance 4 of 7 decays to 65: 100 less 57 is 43, and six tenths of that join
    // four tenths of 100.
    EXPECT_LT(patterns[2].mScore, patterns[1].mScore);
    EXPECT_EQ(patterns[1].mSymbolValue, 7);
}

}  // namespace
}  // namespace orvane::lvx
