/*
 * Checks the rating of runs and the choice among rated lines with made-up lengths and deviations,
 * without an image.
 */
#include "matrix/aztec/aztec_refit.h"

#include <gtest/gtest.h>

namespace orvane::lvx {
namespace {

std::vector<SegmentInfo> MakeRuns(const std::vector<int>& lengths) {
    std::vector<SegmentInfo> runs(lengths.size());
    for (size_t i = 0; i < lengths.size(); ++i) {
        runs[i].length = lengths[i];
        // Runs begin with ink, so an even number of them ends with paper.
        runs[i].colour = i % 2 == 0 ? 255 : 0;
    }
    return runs;
}

TEST(RunRegularity, OfLinesAcrossModules) {
    struct Case {
        const char* name;
        std::vector<int> lengths;
        RunSelection selection;
        float moduleSize;  // -1 = refused
    };
    // In the case with specks, 2 + 1 + 2 become one run of 5, which leaves 11 even runs. The wide
    // run of 45 lifts the mean of its colour to 70 / 6 = 11.67, and with 5 for the other colour
    // the size is 8.33.
    for (const Case& c : std::vector<Case>{
             {"nine runs", std::vector<int>(9, 5), RunSelection::kAll, -1},
             {"dark modules spread", {7, 3, 7, 3, 7, 3, 7, 3, 7, 3, 7}, RunSelection::kAll, 5},
             {"last paper left out", {5, 5, 5, 5, 5, 5, 5, 5, 5, 90}, RunSelection::kAll, 5},
             {"specks joined", {5, 5, 5, 5, 2, 1, 2, 5, 5, 5, 5, 5, 5}, RunSelection::kAll, 5},
             {"wide ends", {60, 5, 5, 5, 5, 5, 5, 5, 5, 60}, RunSelection::kWithoutEnds, 5},
             {"one wide run", {5, 5, 5, 5, 40, 5, 5, 5, 5, 5}, RunSelection::kWithoutEnds, -1},
             {"one wide run of all", {5, 5, 5, 5, 45, 5, 5, 5, 5, 5, 5}, RunSelection::kAll, 8.333f},
         }) {
        const auto measured = MeasureRunRegularity(MakeRuns(c.lengths), c.selection);
        EXPECT_NEAR(measured ? measured->moduleSize : -1, c.moduleSize, 0.01) << c.name;
    }
}

TEST(RunRegularity, MiddleOfTheBestLines) {
    const auto line = [](float deviation) { return std::optional(RunRegularity{deviation, 5}); };
    EXPECT_EQ(ChooseRegularLine({{}, {}}), std::nullopt);
    // The best is at 3 and the limit 0.5. The gap at 1 ends the range, so it spans 2 to 5, and (2
    // + 5) / 2 gives 3.
    EXPECT_EQ(ChooseRegularLine({line(0.1f), {}, line(0.4f), line(0), line(0.3f), line(0.5f), line(0.6f)}), 3);
    EXPECT_EQ(ChooseRegularLine({line(2), line(2.9f), line(3.1f)}), 0);
}

}  // namespace
}  // namespace orvane::lvx
