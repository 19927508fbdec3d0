/*
 * Checks the pieces of DataMatrix sampling that work without a real symbol: snapping to permitted
 * sizes, counting and merging runs, judging timing sides, classifying segment crossings, and
 * turning down images that hold just a blob. Inputs are small enough to trace by hand, and several
 * cases also pin what an output argument holds after a refusal.
 */
#include <gtest/gtest.h>

#include "matrix/datamatrix/dm_corner_detector.h"
#include "matrix/datamatrix/dm_run_helpers.h"
#include "matrix/datamatrix/dm_sampler.h"
#include "matrix/datamatrix/dm_sizes.h"
#include "platform/imaging/ink.h"

namespace orvane::lvx {
namespace {

using matrixcore::ResultPoint;

// Each case gives a measured size, the permitted sizes and what should come back. A measured size
// may be off by one, as 11x11 goes to 10x10 and 8x17 to 8x18, while a refused size keeps its
// numbers. An empty list permits nothing, even for the valid size 12x12.
TEST(DataMatrixSizes, SettingsDecideWhichSizesAreTaken) {
    struct Case {
        int columns, rows;
        std::vector<const DataMatrixSize*> options;
        bool isAllowed;
        int snappedColumns, snappedRows;
    };
    const auto only = [](int option) { return &DataMatrixSizeTable[option]; };
    const DataMatrixSize twelve{12, 12};
    for (const Case& c : std::vector<Case>{
             {11, 11, {only(1)}, true, 10, 10},
             {18, 8, {only(2)}, false, 18, 8},
             {64, 8, {only(0)}, false, 64, 8},
             {64, 8, {only(0), only(4)}, true, 64, 8},
             {8, 17, {only(3)}, true, 8, 18},  // upright
             {26, 47, {only(4)}, true, 26, 48},
             {12, 12, {&twelve}, true, 12, 12},
             {14, 14, {&twelve}, false, 14, 14},
             {13, 13, {&twelve, only(1)}, true, 12, 12},
             {12, 12, {}, false, 12, 12},
         }) {
        BarcodeSizeSettings settings;
        settings.dataMatrixSizes = c.options;
        int columns = c.columns, rows = c.rows;
        EXPECT_EQ(SnapToDataMatrixSize(&settings, columns, rows), c.isAllowed) << c.columns << "x" << c.rows;
        EXPECT_EQ(columns, c.snappedColumns) << c.columns << "x" << c.rows;
        EXPECT_EQ(rows, c.snappedRows) << c.columns << "x" << c.rows;
    }
}

TEST(DataMatrixRuns, ChangesAndRunsAlongALine) {
    OVMatrix image(1, 25, OVMatrix::k8U);
    int x = 0;
    // The lengths add up to the 25 columns; odd ones are paper and even ones ink, so the colours
    // alternate from paper.
    for (const int run : {3, 4, 5, 6, 7}) {
        const uint8_t colour = run % 2 == 0 ? kInk : kPaper;
        for (int i = 0; i < run; ++i) image.ptr(0)[x++] = colour;
    }
    std::vector<int> runs;
    // Starts as neither colour, so the check below shows that it was written.
    uint8_t startColour = 1;
    // Two of these points lie beyond the image and must be pulled to its first and last column.
    const ResultPoint before(-5, 0, true), behind(99, 0), middle(12, 0);
    EXPECT_EQ(CountTransitionsBetween(image, before, behind, &runs, &startColour), 4);
    EXPECT_EQ(runs, (std::vector<int>{4, 5, 6}));
    EXPECT_EQ(startColour, kPaper);
    // Passing the filled `runs` again shows that old content is cleared even when no change is
    // met.
    EXPECT_EQ(CountTransitionsBetween(image, middle, middle, &runs), 0);
    EXPECT_TRUE(runs.empty());
}

TEST(DataMatrixRuns, SpecksJoinTheirNeighbours) {
    uint8_t colour = kInk;
    std::vector<int> runs{1, 9, 10};
    MergeShortRuns(runs, 2, 10, &colour);
    EXPECT_EQ(runs, (std::vector<int>{10, 10}));
    EXPECT_EQ(colour, kPaper);
    // In the first list the speck and its neighbours would make 22, above the limit of 16 for a
    // module of 10. The second has fewer than three runs, too few to merge.
    for (const std::vector<int>& kept : std::vector<std::vector<int>>{{10, 2, 10}, {1, 1}}) {
        runs = kept;
        MergeShortRuns(runs, 2, 10, &colour);
        EXPECT_EQ(runs, kept);
    }
    // The speck 2 joins 5 and 3 to make 10, then the closing 1 joins the 10 before it to make 11.
    runs = {5, 2, 3, 10, 1};
    MergeShortRuns(runs, 2, 10, &colour);
    EXPECT_EQ(runs, (std::vector<int>{10, 11}));
}

TEST(DataMatrixRuns, TimingSidesAlternateEvenly) {
    struct Case {
        std::vector<int> runs;
        uint8_t firstColour;
        bool isRegular;
    };
    // In the second case the closing dark run lifts the dark mean to 8.75, so the dark runs of 5
    // fall below the least length of 6. In the fourth the outer runs of 14 are paper and need only
    // stay within three times the mean run of 7.
    for (const Case& c : std::vector<Case>{
             {{5, 5, 5, 5, 5, 5, 5, 5}, kInk, true},
             {{5, 5, 5, 5, 5, 5, 20}, kInk, false},
             {{5, 5, 5, 5, 5, 5, 5}, kPaper, false},  // three dark modules
             {{14, 5, 5, 5, 5, 5, 5, 5, 14}, kPaper, true},
             {{}, kInk, false},
         }) {
        std::vector<int> runs = c.runs;
        float moduleWidth = 0;
        EXPECT_EQ(IsRegularTimingRuns(runs, c.firstColour, 0, moduleWidth), c.isRegular)
            << ::testing::PrintToString(c.runs);
        // The width is written on success alone, so a refused line leaves the 0.
        EXPECT_EQ(moduleWidth, c.isRegular ? 5 : 0) << ::testing::PrintToString(c.runs);
    }
}

TEST(DataMatrixLines, WhereTwoSegmentsMeet) {
    // `below` starts ten pixels under `across`, so the lines meet at (60, 10), outside `below`
    // itself. Swapping the arguments must swap the answer.
    const OV_LineSegmentEnhanced across({0, 10}, {100, 10}), down({40, 0}, {40, 50}), below({60, 20}, {60, 90});
    OVPoint_<float> point;
    EXPECT_EQ(ClassifySegmentIntersection(across, down, point), SI_ON_BOTH);
    EXPECT_EQ(point, (OVPoint_<float>(40, 10)));
    EXPECT_EQ(ClassifySegmentIntersection(across, below, point), SI_ON_FIRST);
    EXPECT_EQ(ClassifySegmentIntersection(below, across, point), SI_ON_SECOND);
    EXPECT_EQ(point, (OVPoint_<float>(60, 10)));
    EXPECT_EQ(ClassifySegmentIntersection(across, {{0, 30}, {9000, 31}}, point), SI_PARALLEL);
    EXPECT_EQ(ClassifySegmentIntersection(across, {{200, 10}, {300, 10}}, point), SI_SAME_LINE);
    // Neither the parallel nor the coinciding pair may touch the point from the crossing before.
    EXPECT_EQ(point, (OVPoint_<float>(60, 10)));
}

TEST(DataMatrixCorners, ABlobIsNoSymbol) {
    for (const int size : {1, 3, 8}) {
        auto image = MakeOVRefOfObject<OVMatrix>(60, 60, OVMatrix::k8U);
        for (int y = 0; y < 60; ++y) std::fill_n(image->ptr(y), 60, kPaper);
        for (int y = 30; y < 30 + size; ++y) std::fill_n(image->ptr(y) + 30, size, kInk);
        LVX_CodeArea area(60, 60);
        area.SetVertices({{{5, 5}, {55, 5}, {55, 55}, {5, 55}}});
        // Null hints and context are permitted here, and the detector has to do without a grey
        // image.
        DMSampler sampler(image, {}, nullptr, nullptr, false);
        int columns = 0, rows = 0;
        EXPECT_TRUE(DetectDataMatrixCorners(sampler, columns, rows, area).empty()) << size;
    }
}

}  // namespace
}  // namespace orvane::lvx
