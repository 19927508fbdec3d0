/*
 * Runs LocatorScoreLines over hand-made run lengths and checks its verdict, its number of bars and
 * that the score is above zero just when the line is accepted.
 */
#include "pipeline/line_evenness.h"

#include <gtest/gtest.h>

namespace orvane::lvx {
namespace {

// Bars and spaces in turn, a bar first.
std::vector<SegmentInfo> Runs(const std::vector<int>& lengths) {
    std::vector<SegmentInfo> runs(lengths.size());
    for (size_t i = 0; i < runs.size(); ++i) {
        runs[i].length = lengths[i];
        // Even places are bars, so a list of odd length also ends with a bar.
        runs[i].colour = i % 2 == 0 ? 255 : 0;
    }
    return runs;
}

TEST(LineEvenness, WantsEvenBarsAndSpaces) {
    struct Case {
        const char* name;
        std::vector<int> lengths;
        bool force;
        int mode;
        bool accepted;
        int bars;
    };
    // The uneven spaces 2, 20, 2 and 19 have a mean of 10.75 and an evenness of about 0.37,
    // against a limit of about 0.87. Mode 2 skips that test, and the equal bars then pass. The
    // same lengths as bars fail in mode 2 too.
    for (const Case& c : {
             Case{"even", {3, 3, 3, 3, 3, 3, 3}, false, 0, true, 4},
             Case{"two bars", {3, 3, 3}, false, 0, false, 2},
             Case{"two bars will do", {3, 3, 3}, true, 0, true, 2},
             Case{"uneven spaces", {4, 2, 4, 20, 4, 2, 4, 19, 4}, false, 0, false, 5},
             Case{"uneven spaces don't matter", {4, 2, 4, 20, 4, 2, 4, 19, 4}, false, 2, true, 5},
             Case{"uneven bars", {2, 4, 20, 4, 2, 4, 19, 4}, false, 2, false, 4},
             Case{"specks left out", {4, 4, 4, 4, 1, 4, 4, 4, 4}, false, 0, true, 4},
             Case{"hairlines far apart", {1, 4, 1, 4, 1, 4, 1}, false, 0, false, 4},
             Case{"no spaces", {9}, true, 0, false, 1},
         }) {
        int bars, spaces;
        // The score has no starting value, so the last check relies on its being set to 0 before
        // any refusal.
        float meanBar, meanSpace, score;
        EXPECT_EQ(LocatorScoreLines(Runs(c.lengths), &bars, &spaces, &meanBar, &meanSpace, c.force, &score, c.mode),
                  c.accepted)
            << c.name;
        EXPECT_EQ(bars, c.bars) << c.name;
        EXPECT_EQ(score > 0, c.accepted) << c.name;
    }
}

}  // namespace
}  // namespace orvane::lvx
