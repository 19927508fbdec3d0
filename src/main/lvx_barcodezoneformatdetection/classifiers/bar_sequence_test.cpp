/*
 * Checks the uniformity verdicts on histograms written by hand, and the narrow width and the
 * splitting of spaces on small pictures probed with ProbeBars. Verdict cases vary the widths, the
 * number of runs, the state of the record and the two switches, so that each gets to a different
 * branch of the analysis.
 */
#include "main/lvx_barcodezoneformatdetection/classifiers/bar_sequence.h"

#include <gtest/gtest.h>

#include "main/lvx_barcodezoneformatdetection/classifiers/linear_scan.h"
#include "testing/binary_picture.h"

namespace orvane::lvx {
namespace {

using namespace orvane::testing;

// With base zero a width is its own bin. Each width may be listed once only, since every pair adds
// an entry to the distinct list.
RunWidthHistogram MakeHistogram(const std::vector<std::pair<int, int>>& countsOfWidths) {
    RunWidthHistogram histogram;
    histogram.base = 0;
    for (const auto& [width, count] : countsOfWidths) {
        histogram.counts[width] = count;
        histogram.distinct[histogram.distinctCount++] = width;
        histogram.total += count;
    }
    return histogram;
}

TEST(BarSequence, UniformWidthsAreNoLinearCode) {
    // Stands in twoDState for a null record; only then does the 0.8 passed below serve as the
    // threshold. With a record, 100 runs give a limit of 0.6.
    constexpr int kNoRecord = -1;
    struct Case {
        const char* name;
        std::vector<std::pair<int, int>> bars, spaces;  // width, count
        int runCount, twoDState;
        bool skipFirstTest, enable;
        int verdict;
    };
    const std::vector<std::pair<int, int>> three = {{3, 50}}, ten = {{10, 50}};
    const std::vector<std::pair<int, int>> code = {{3, 25}, {6, 13}, {9, 8}, {12, 4}};
    for (const Case& c : std::vector<Case>{
             {"stripes", three, three, 100, 0, false, true, BSV_REFUSED},
             {"stripes where a format may be uniform", three, three, 100, 0, true, true, BSV_BORDERLINE},
             {"the same, perhaps a matrix code", three, three, 100, 1, true, true, BSV_REFUSED},
             {"one to four modules", code, code, 100, 0, false, true, BSV_ACCEPTED},
             {"thin strokes far apart", {{3, 50}}, ten, 100, 0, true, true, BSV_REFUSED},
             {"letters whose spaces are two modules wider",
              {{2, 27}, {4, 23}},
              {{2, 20}, {6, 29}, {7, 1}},
              100,
              0,
              true,
              true,
              BSV_ACCEPTED},
             {"two widths of one and a half and four pixels",
              {{1, 45}, {2, 30}, {4, 45}},
              {{1, 35}, {2, 37}, {4, 43}},
              235,
              0,
              true,
              true,
              BSV_ACCEPTED},
             {"data in the bars alone", {{2, 100}, {4, 90}}, {{2, 181}, {5, 9}}, 380, 0, false, true, BSV_ACCEPTED},
             {"too few runs to tell", three, three, 19, kNoRecord, false, true, BSV_ACCEPTED},
             {"too few runs for a matrix code", three, three, 39, 1, false, true, BSV_ACCEPTED},
             {"no widths", {}, {}, 100, 0, false, true, BSV_REFUSED},
             {"not asked", three, three, 100, kNoRecord, false, false, BSV_ACCEPTED},
         }) {
        RunWidthHistogram bars = MakeHistogram(c.bars), spaces = MakeHistogram(c.spaces);
        OneDScanRecord record(nullptr, OV_Quad(), false, 0);
        // Set beforehand, because the analysis can only clear it.
        record.isOned = true;
        record.twoDState = static_cast<LinearClassificationState>(c.twoDState);
        EXPECT_EQ(AnalyzeBarSequence(bars, spaces, c.runCount, -1, c.twoDState == kNoRecord ? nullptr : &record, 0.8f,
                                     c.skipFirstTest, c.enable),
                  c.verdict)
            << c.name;
        // Without widths the sequence is refused before the record is written, so its flag stays
        // set.
        if (!c.bars.empty()) {
            EXPECT_EQ(record.isOned, c.verdict != BSV_REFUSED) << c.name;
        }
    }
}

TEST(BarSequence, NarrowWidthIsThatOfTheLowerThird) {
    const auto linesOf = [](const std::string& row) {
        const OVRef<OVMatrix> image = BinaryImage(std::vector<std::string>{row});
        const OV_LineSegment line({0, 0}, {image->GetCols() - 1, 0});
        // Five copies of one line multiply the runs: seven in the row make 35, enough for the
        // minimum of thirty.
        const std::vector<OV_BinaryImageProbeLine> lines(5, ProbeBars(image.get(), line, Specks::kKept));
        return EstimateNarrowWidth(lines);
    };
    EXPECT_EQ(linesOf("##..##..##"), -1);  // 25 runs
    EXPECT_EQ(linesOf("##..##..##..##"), 2);
    // The row has runs of 2, 2, 4, 4, 2, 2 and 6, so 20 of the 35 have width 2. They fill the
    // first band alone, and the wider ones don't raise the mean.
    EXPECT_EQ(linesOf("##..####....##..######"), 2);
}

// Bars that touch at their corners leave no pixel of ink on a slanted line between them.
TEST(BarSequence, SpacesEndWhereBarsTouch) {
    const OVRef<OVMatrix> image = BinaryImage({
        "...#..",
        "..#...",
        ".#....",
        "#.....",
    });
    const OV_BinaryImageProbeLine line = ProbeBars(image.get(), OV_LineSegment({0, 0}, {3, 3}), Specks::kKept);
    // The line runs through background pixels only, so the probe itself sees a single space of
    // four pixels.
    ASSERT_EQ(line.GetSegmentInfoVector().size(), 1u);
    RunWidthHistogram bars, spaces;
    AccumulateRunWidths(line, 0, 0, bars, spaces);
    // The step from (1, 1) to (2, 2) passes between the ink at (2, 1) and (1, 2), which cuts the
    // space into two and two.
    EXPECT_EQ(spaces.counts[2], 2);
    EXPECT_EQ(bars.distinctCount, 0);
}

}  // namespace
}  // namespace orvane::lvx
