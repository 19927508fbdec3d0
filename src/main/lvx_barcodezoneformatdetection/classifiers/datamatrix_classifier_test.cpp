/*
 * Checks the judgement of run lengths on hand-made numbers, then the whole classifier on drawn
 * symbols, and last the walk along a bent edge. MakeSymbol lays out the modules, MakePicture draws
 * them, and a SymbolZone holds the picture together with the code area that Classify hands to the
 * classifier. The classifier writes its verdict into that same area. A test that sets the
 * localization mode must therefore do so before calling Classify, and reads formats, edge states
 * and module size from the area afterwards.
 */
#include "main/lvx_barcodezoneformatdetection/classifiers/datamatrix_classifier.h"

#include <gtest/gtest.h>

#include <opencv2/imgproc.hpp>

#include "main/lvx_barcodezoneformatdetection/classifiers/datamatrix_melted_timing.h"
#include "settings/barcode_stages.h"
#include "testing/symbol_zone.h"

namespace orvane::lvx {
namespace {

using namespace orvane::testing;

// Sets the lengths and leaves the colours alone. AnalyzeAlternatingRuns tells ink from paper by
// the place of a run and startsWithInk, while the test of melted timing sets the colours itself.
std::vector<SegmentInfo> RunsOf(const std::vector<int>& lengths) {
    std::vector<SegmentInfo> runs(lengths.size());
    for (size_t i = 0; i < runs.size(); ++i) runs[i].length = lengths[i];
    return runs;
}

std::vector<int> Repeated(int count, int length, std::vector<int> before = {}) {
    before.insert(before.end(), count, length);
    return before;
}

TEST(AlternatingRuns, AreJudgedByTheirLengths) {
    // A size and score that no case expects as a result, so that a row can show which of the two
    // is left alone on an early return.
    constexpr float kUntouched = -7;
    struct Case {
        const char* name;
        std::vector<int> lengths;
        int status;
        float moduleSize, score;
    };
    // The line that begins with 40 has 13 runs, 3 up to the middle at 50 and 10 after it, so it is
    // lopsided; 193 for regularity and 46 for symmetry make a score of 80. In the data row 40
    // percent of the paper runs lie near their median, which is too few, and the size is the
    // fourth of the sorted ink runs 5, 5, 5, 20, 20.
    for (const Case& c : std::vector<Case>{
             {"timing pattern", Repeated(20, 5), DMES_ALTERNATING, 5, 100},
             {"finder with a gap", {60, 5, 35}, DMES_SOLID, -1, 80},
             {"too few runs", Repeated(7, 10), DMES_UNDECIDED, kUntouched, kUntouched},
             {"screen of single pixels", Repeated(120, 1), DMES_UNDECIDED, 1, kUntouched},
             {"half of the line off the pattern", Repeated(12, 5, {40}), DMES_MORE_AFTER, kUntouched, 80},
             {"data", {5, 10, 20, 5, 5, 15, 5, 5, 20, 10}, DMES_UNDECIDED, 20, 72},
             {"nothing", {}, DMES_UNDECIDED, kUntouched, kUntouched},
         }) {
        int length = 0, inkPercent = 0;
        for (int run : c.lengths) length += run;
        float moduleSize = kUntouched, score = kUntouched;
        EXPECT_EQ(AnalyzeAlternatingRuns(RunsOf(c.lengths), true, length, moduleSize, inkPercent, score), c.status)
            << c.name;
        EXPECT_EQ(moduleSize, c.moduleSize) << c.name;
        EXPECT_EQ(score, c.score) << c.name;
    }
}

TEST(MeltedTiming, IsFoundByThePlacesOfItsModules) {
    struct Case {
        const char* name;
        std::vector<int> lengths;
        float moduleSize;
    };
    // A module that melts joins its two neighbours, so the runs of a damaged pattern remain odd
    // multiples of the module: 24 is three times 8. The data row has runs of 16, two modules,
    // which no such loss can give. The multiples of the last row are odd, but just 6 runs are
    // left.
    for (const Case& c : std::vector<Case>{
             {"light modules melted", {8, 8, 9, 7, 24, 8, 8, 8, 7, 25, 8, 8}, 8},
             {"dark modules melted", {9, 7, 8, 24, 7, 9, 8, 24, 8, 8, 8, 8}, 8},
             {"data", {8, 8, 16, 8, 8, 16, 24, 8, 16, 16, 8, 8}, 0},
             {"too few left", {8, 40, 8, 24, 8, 8}, 0},
         }) {
        std::vector<SegmentInfo> runs = RunsOf(c.lengths);
        for (size_t i = 0; i < runs.size(); i += 2) runs[i].colour = 255;
        EXPECT_NEAR(MeasureMeltedTiming(runs), c.moduleSize, 0.1) << c.name;
    }
}

// Finder on the left and below, timing patterns above and on the right, random data.
DrawnSymbol MakeSymbol(int size, std::mt19937& random) {
    DrawnSymbol symbol;
    symbol.modules = cv::Mat(size, size, CV_8U);
    for (int y = 0; y < size; ++y) {
        for (int x = 0; x < size; ++x) {
            // The finder comes first, so it owns the corners it shares with the timing sides. The
            // right side is counted from below, where it starts dark at the finder. With 16
            // modules the two timing sides meet in a light module, with 15 in a dark one.
            const bool isDark = x == 0 || y == size - 1 ? true
                                : y == 0                ? x % 2 == 0
                                : x == size - 1         ? (size - 1 - y) % 2 == 0
                                                        : random() % 2 == 0;
            symbol.modules.at<uchar>(y, x) = isDark ? 0 : 255;
        }
    }
    return symbol;
}

// The zone is const but the area it points to is not, and the verdict lands there. UpdateCodeArea
// tells whether a format is left; that result is dropped because the tests look at the formats
// themselves.
void Classify(const SymbolZone& zone, const LVX_BarcodeReaderTaskSetting* task = nullptr) {
    DataMatrixClassifier classifier(zone.image.get(), zone.area.get(), task);
    classifier.ComputeFeatures();
    classifier.UpdateCodeArea(*zone.area);
}

TEST(DataMatrixClassifier, FindsTheFinderWhereverItIs) {
    std::mt19937 random(TestSeed(2));
    const DrawnSymbol symbol = MakeSymbol(16, random);
    for (int firstCorner = 0; firstCorner < 4; ++firstCorner) {
        const SymbolZone zone(MakePicture(symbol, {}, random), BFG_DATAMATRIX, firstCorner);
        zone.area->localizationMode = LM_STATISTICS;
        Classify(zone);
        EXPECT_EQ(zone.area->formats.groups, BFG_DATAMATRIX) << firstCorner;
        EXPECT_EQ(zone.area->formats.confirmedGroups, BFG_DATAMATRIX) << firstCorner;
        EXPECT_EQ(zone.area->moduleSize, 4);
        for (int edge = 0; edge < 4; ++edge) {
            // With firstCorner 1, edge 0 of the zone is printed edge 1 on the right, a timing
            // pattern, and edges 1 and 2 are printed edges 2 and 3, the finder below and on the
            // left.
            const int printedEdge = (edge + firstCorner) % 4;  // 0 the one above
            EXPECT_EQ(zone.area->edgeStates[edge].status, printedEdge >= 2 ? DMES_SOLID : DMES_ALTERNATING);
        }
    }
}

TEST(DataMatrixClassifier, MeasuresModulesAtEveryAngle) {
    std::mt19937 random(TestSeed(2));
    const DrawnSymbol symbol = MakeSymbol(16, random);
    for (const double degrees : {0, 20, 45, 70}) {
        const SymbolZone zone(MakePicture(symbol, {.modulePixels = 10, .degrees = degrees}, random), BFG_DATAMATRIX);
        zone.area->localizationMode = LM_STATISTICS;
        Classify(zone);
        // Measured along the x axis alone, a module of 10 would come out as about 7 at 45 degrees,
        // so the tolerance of 1 demands the length along the edge.
        EXPECT_NEAR(zone.area->moduleSize, 10, 1) << degrees;
    }
}

// The line locator numbers the vertices from the finder.
TEST(DataMatrixClassifier, TrustsTheLineLocatorsVertices) {
    std::mt19937 random(TestSeed(2));
    const DrawnSymbol symbol = MakeSymbol(16, random);
    for (int firstCorner : {0, 2}) {
        const SymbolZone zone(MakePicture(symbol, {}, random), BFG_DATAMATRIX | BFG_MAXICODE, firstCorner);
        zone.area->localizationMode = LM_LINES;
        Classify(zone);
        // Starting from corner 2, the finder is not where the first vertex promises it, and
        // DataMatrix goes. MaxiCode stays either way, unlike the QR group in the test of half a
        // finder, which an accepted DataMatrix code drives out.
        EXPECT_EQ(zone.area->formats.HasAnyFormat(BFG_DATAMATRIX), firstCorner == 0);
        EXPECT_TRUE(zone.area->formats.HasAnyFormat(BFG_MAXICODE));
    }
}

TEST(DataMatrixClassifier, MarksSquaresWithOddSides) {
    std::mt19937 random(TestSeed(3));
    for (int size : {14, 15}) {
        for (int isEnabled : {0, 1}) {
            LVX_BarcodeReaderTaskSetting task;
            task.GetFormatSpecifications().front()->enableDataMatrixECC000_140 = isEnabled;
            const SymbolZone zone(MakePicture(MakeSymbol(size, random), {}, random), BFG_DATAMATRIX);
            Classify(zone, &task);
            EXPECT_EQ(zone.area->ecc000Enabled, isEnabled == 1);
            // Of the four combinations, size 15 with the setting on is the one that makes a
            // candidate.
            EXPECT_EQ(zone.area->ecc000Candidate, isEnabled == 1 && size == 15) << size;
        }
    }
}

TEST(DataMatrixClassifier, TakesHalfAFinderOnlyFromIncompleteCodes) {
    std::mt19937 random(TestSeed(4));
    DrawnSymbol symbol = MakeSymbol(16, random);
    // With the left side and the column next to it turned to paper, the side below is all that is
    // left of the finder.
    symbol.modules.col(0) = 255;
    symbol.modules.col(1) = 255;
    for (int mode : {BCM_SKIP, BCM_GENERAL}) {
        LVX_BarcodeReaderTaskSetting task;
        task.SetSections({task.CreateSection(3, 2)});
        const auto stage = MakeOVRefOfObject<LVX_ComplementBarcodeStage>();
        stage->SetBarcodeComplementModes({BarcodeComplementModeSetting(mode)});
        task.GetSection(3)->UpdateStage(stage);

        const SymbolZone zone(MakePicture(symbol, {}, random), BFG_DATAMATRIX | BFG_QR);
        zone.area->localizationMode = LM_STATISTICS;
        Classify(zone, &task);
        EXPECT_EQ(zone.area->formats.groups, mode == BCM_SKIP ? BFG_QR : BFG_DATAMATRIX);
        // Half a finder may be accepted, but it does not confirm the format.
        EXPECT_EQ(zone.area->formats.confirmedGroups, 0u);
    }
}

// Moves every column of the picture down, the middle one most.
cv::Mat Bend(const cv::Mat& image, float depth) {
    cv::Mat x(image.size(), CV_32F), y(image.size(), CV_32F), bent;
    for (int row = 0; row < image.rows; ++row) {
        for (int column = 0; column < image.cols; ++column) {
            // Runs from -1 at the left border to nearly 1 at the right, so the shift is 0 at the
            // borders, 0.75 * depth a quarter of the way in and depth in the middle.
            const float place = 2.0f * column / image.cols - 1;
            x.at<float>(row, column) = static_cast<float>(column);
            // cv::remap asks where each target pixel comes from, so a smaller source row moves the
            // content down.
            y.at<float>(row, column) = row - depth * (1 - place * place);
        }
    }
    cv::remap(image, bent, x, y, cv::INTER_LINEAR, cv::BORDER_REPLICATE);
    return bent;
}

TEST(DataMatrixTimingWalk, FollowsABentEdge) {
    constexpr std::array<int, DataMatrixTimingWalk::kDistanceCount> kDistances = {0, 1, 2, 3, 4, 5, 6};
    std::mt19937 random(TestSeed(5));
    const DrawnSymbol symbol = MakeSymbol(48, random);
    Look look;
    look.modulePixels = 8;
    SymbolPicture picture = MakePicture(symbol, look, random);
    picture.image = Bend(picture.image, 30);
    const SymbolZone zone(picture, BFG_DATAMATRIX);
    // The ends of the edge lie a little lower now.
    OV_LineSegmentEnhanced above = zone.area->GetEdges()[0], below = zone.area->GetEdges()[2];
    // The middle of the edge has moved by 30 pixels and its ends by about 13. A straight line
    // through the ends would pass some 17 pixels, two modules, above the middle of the timing row.
    for (OV_LineSegmentEnhanced* edge : {&above, &below}) edge->TranslateBasedOnDirection(LSTD_LARGER_Y, 13);

    DataMatrixTimingWalk walk(zone.image.get(), above, 0, kDistances);
    EXPECT_TRUE(walk.Run());
    EXPECT_NEAR(walk.GetModuleSize(), 8, 0.5);
    // The side below is bent in the same way but solid, so it has no modules to walk along.
    EXPECT_FALSE(DataMatrixTimingWalk(zone.image.get(), below, 2, kDistances).Run());
}

}  // namespace
}  // namespace orvane::lvx
