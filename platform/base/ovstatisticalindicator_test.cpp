/*
 * Feeds hand-made histograms to the indicator and checks what it reads from them. A small helper
 * turns one threshold call into a struct, so that the first tests can compare every output by
 * name. The later tests look at peaks and valleys directly, on a few counts short enough to check
 * by eye. Exact values are expected where the bins are sparse, and a range where the histogram is
 * a smooth curve.
 */
#include "platform/base/ovstatisticalindicator.h"

#include <gtest/gtest.h>

#include <cmath>

namespace orvane {
namespace {

using Peaks = OVStatisticalIndicator::PeakList;

// The start values differ from what the tests expect, so a pass proves that the call wrote the
// output: isInkThin starts true where false is checked, and the levels start at -1.
struct Thresholds {
    int low = -1, high = -1, light = -1, dark = -1;
    bool isInkThin = true;
    std::vector<int> list;
};

// Passes spread for both flags. The indicator is a temporary that gets a bare pointer to the bins,
// so the histogram has to live just until the call ends.
Thresholds ThresholdsOf(const std::vector<int>& histogram, bool spread, int window = 1) {
    Thresholds t;
    OVStatisticalIndicator(histogram.data(), static_cast<int>(histogram.size()), window)
        .identifyCriticalGreyScale(t.low, t.high, spread, spread, &t.light, &t.dark, &t.isInkThin, &t.list);
    return t;
}

TEST(StatisticalIndicator, ThresholdsSeparateTwoColours) {
    std::vector<int> twoColours(256, 0);
    twoColours[20] = twoColours[200] = 100;
    const Thresholds spread = ThresholdsOf(twoColours, true), single = ThresholdsOf(twoColours, false);
    // The two thresholds stand 45 to either side of 109, a level between the colours at 20 and
    // 200: 109 - 45 = 64 and 109 + 45 = 154.
    EXPECT_EQ(spread.low, 64);
    EXPECT_EQ(spread.high, 154);
    EXPECT_EQ(spread.light, 200);
    EXPECT_EQ(spread.dark, 20);
    EXPECT_FALSE(spread.isInkThin);
    // The middle level comes first, then the low and the high one.
    EXPECT_EQ(spread.list, (std::vector<int>{109, 64, 154}));
    // Without spread both outputs fall on the middle level.
    EXPECT_EQ(single.low, 109);
    EXPECT_EQ(single.high, 109);

    std::vector<int> blurred(256, 0);
    // Two hills, 200 high at 60 and 900 high at 180, on a floor of 3 that leaves no bin empty.
    for (int i = 0; i < 256; ++i) {
        blurred[i] = static_cast<int>(200 * std::exp(-std::pow((i - 60) / 15.0, 2)) +
                                      900 * std::exp(-std::pow((i - 180) / 20.0, 2))) +
                     3;
    }
    const Thresholds strip = ThresholdsOf(blurred, false, 5);
    // Any level in the dip between the hills will do, hence a range.
    EXPECT_GT(strip.high, 80);
    EXPECT_LT(strip.high, 160);
    EXPECT_TRUE(strip.isInkThin);
}

TEST(StatisticalIndicator, OneColourGivesItsMean) {
    std::vector<int> oneColour(256, 0);
    oneColour[128] = 100;
    const Thresholds t = ThresholdsOf(oneColour, true);
    EXPECT_EQ(t.low, 128);
    EXPECT_EQ(t.high, 128);
    EXPECT_TRUE(t.list.empty());
    EXPECT_FALSE(t.isInkThin);
    // A histogram of zeros and one without bins have no mean, and both give 0.
    EXPECT_EQ(ThresholdsOf(std::vector<int>(256, 0), true).low, 0);
    EXPECT_EQ(ThresholdsOf({}, true).low, 0);
}

TEST(StatisticalIndicator, PeaksAndValleys) {
    const std::vector<int> counts = {0, 5, 0, 0, 7, 7, 0};
    OVStatisticalIndicator plain(counts.data(), 7, 1);
    // The peaks lie 3 apart, and the plateau of sevens is reported once, at its first index.
    EXPECT_EQ(plain.CalcPeaksOrValleys(-1, 3, 0), (Peaks{{1, 5}, {4, 7}}));
    EXPECT_EQ(plain.SortPeaksOrValleysInfoByValue(0, true, 0), (Peaks{{4, 7}, {1, 5}}));
    EXPECT_EQ(plain.SortPeaksOrValleysInfoByValue(0, true, 6), (Peaks{{4, 7}}));
    // The zeros at both ends are no valleys, as they have a peak on one side only.
    EXPECT_EQ(plain.CalcPeaksOrValleys(-1, 3, 1), (Peaks{{2, 0}}));
    // Asking for 4 instead of 3 drops the lower of the two peaks.
    EXPECT_EQ(plain.CalcPeaksOrValleys(-1, 4, 0), (Peaks{{4, 7}}));

    const std::vector<int> rows = {0, 0, 3, 2, 0, 0, 0, 0, 4, 0};
    OVStatisticalIndicator smoothed(rows.data(), 10, 1, true);
    // The neighbours 3 and 2 come out as one peak of 3 + 2 = 5, while the lone 4 keeps its value.
    EXPECT_EQ(smoothed.CalcPeaksOrValleys(-1, 3, 2), (Peaks{{2, 5}, {8, 4}}));
}

TEST(StatisticalIndicator, SecondPeakIsTheStrongest) {
    std::vector<int> histogram(256, 0), smoothed;
    histogram[30] = 10;
    histogram[180] = 40;
    histogram[200] = 30;
    int first, second, firstCount, secondCount;
    OVStatisticalIndicator(histogram.data(), 256, 1)
        .FindTwoPeaksInPixelValueDistribution(smoothed, first, second, firstCount, secondCount, 50, false);
    // The bin at 200 is higher than the one at 30, yet it is passed over because it lies just 20
    // from the stronger one at 180.
    EXPECT_EQ(std::vector<int>({first, firstCount, second, secondCount}), (std::vector<int>{30, 10, 180, 40}));
    histogram[30] = 0;
    OVStatisticalIndicator(histogram.data(), 256, 1)
        .FindTwoPeaksInPixelValueDistribution(smoothed, first, second, firstCount, secondCount, 50, false);
    // With a single peak left, it is the first that is reported as lacking, by -1 and a count of
    // 0.
    EXPECT_EQ(std::vector<int>({first, firstCount, second}), (std::vector<int>{-1, 0, 180}));
}

}  // namespace
}  // namespace orvane
