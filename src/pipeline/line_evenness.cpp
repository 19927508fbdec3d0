/*
 * Judges whether the runs of ink and paper along a line are about as even as those of a linear
 * code. LocatorScoreLines sorts the runs into bars and spaces, writes their counts and means, and
 * then lets one test after another refuse the line. The last tests use RunClass::Evenness, which
 * compares each run with the mean of its class and gives 1 when they are all equal.
 */
#include "pipeline/line_evenness.h"

#include <algorithm>

#include "platform/imaging/ink.h"

namespace orvane::lvx {
namespace {

// Runs of one colour.
struct RunClass {
    std::vector<int> lengths;
    float mean = 0;

    void ComputeMean() {
        double sum = 0;
        for (int length : lengths) sum += length;
        mean = lengths.empty() ? 0.0f : static_cast<float>(sum / lengths.size());
    }
    // Needs ComputeMean first and at least one length, as it divides by their number. Lengths 2
    // and 4 have the mean 3 and give (2/3 + 3/4) / 2, about 0.71.
    float Evenness() const {
        double sum = 0;
        for (int length : lengths) sum += std::min<float>(length, mean) / std::max<float>(length, mean);
        return static_cast<float>(sum / lengths.size());
    }
};

// Bars without specks of one pixel, unless these make up too much of the line to be specks.
std::vector<int> CollectBars(const std::vector<SegmentInfo>& runs) {
    std::vector<int> bars, barsWithoutSpecks;
    for (const SegmentInfo& run : runs) {
        if (run.colour == kPaper) continue;
        bars.push_back(run.length);
        if (run.length != 1) barsWithoutSpecks.push_back(run.length);
    }
    const size_t wide = barsWithoutSpecks.size(), specks = bars.size() - wide;
    // One speck beside four wider bars is left out, since 1 isn't above 2. In the runs 1 4 1 4 1 4
    // 1 the four specks are the only bars, so they stay.
    const bool specksAreBars = (wide < 3 && specks > 0.4 * runs.size()) || specks > 0.5 * wide;
    return specksAreBars ? bars : barsWithoutSpecks;
}

}  // namespace

bool LocatorScoreLines(const std::vector<SegmentInfo>& runs, int* barCount, int* spaceCount, float* meanBar,
                       float* meanSpace, bool force, float* score, int mode) {
    enum { kScoreBoth = 0, kIgnoreUnevenSpaces = 2 };
    if (score) *score = 0;
    RunClass bars{CollectBars(runs)}, spaces;
    for (const SegmentInfo& run : runs) {
        if (run.colour == kPaper) spaces.lengths.push_back(run.length);
    }
    bars.ComputeMean();
    spaces.ComputeMean();
    *barCount = static_cast<int>(bars.lengths.size());
    *spaceCount = static_cast<int>(spaces.lengths.size());
    *meanBar = bars.mean;
    *meanSpace = spaces.mean;

    // Counts and means are written by now, so they hold after a refusal as well.
    if (!force && *barCount < 3) return false;
    // Force lifts the minimum of three bars but not this test, which keeps the divisions below
    // from a zero count or mean.
    if (bars.lengths.empty() || spaces.lengths.empty()) return false;
    // Hairlines far apart are refused: bars of 1 with spaces of 4 exceed the factor of 3.
    if (bars.mean < 1.1f && spaces.mean > 3.0f * bars.mean) return false;
    const auto [narrowest, widest] = std::minmax_element(spaces.lengths.begin(), spaces.lengths.end());
    // From seven bars on, a single very wide space no longer refuses the line here.
    if ((*widest > 30 * *narrowest || *widest > 30.0f * bars.mean) && *barCount < 7) return false;

    // Narrow runs are uneven by their rounding to whole pixels alone.
    const float spaceEvenness = spaces.Evenness();
    // The limit rises with the mean width: 0.74 for spaces of 2 pixels and 0.88 for spaces of 16.
    if (mode != kIgnoreUnevenSpaces && spaceEvenness < 0.9f - 0.32f / spaces.mean) return false;
    const float barEvenness = bars.Evenness();
    if (barEvenness < 0.85f - 0.32f / bars.mean) return false;
    if (score) *score = mode == kScoreBoth ? (spaceEvenness + barEvenness) * 0.5f : barEvenness;
    return true;
}

}  // namespace orvane::lvx
