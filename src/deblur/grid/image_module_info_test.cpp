/*
 * Tests the grid's decisions on drawn, blurred symbols and on small grids with known greys. The
 * first test runs the whole sequence of marking, measuring, voting and resolving, and compares the
 * result with a plain threshold. The others look at single steps: odd-sized timing patterns, the
 * order of the settling rules, sharpening and checkerboards. Grids made from grey values alone
 * have no image, so they also cover the paths that do without one.
 */
#include "deblur/grid/image_module_info.h"

#include <gtest/gtest.h>

#include <cmath>

#include "testing/picture_matrix.h"
#include "testing/small_image.h"
#include "testing/symbol_picture.h"

namespace orvane::lvx {
namespace {

using testing::DrawnSymbol;
using testing::DrawSymbol;

struct BlurredSymbol {
    BlurredSymbol(const char* symbology, const char* data, double blur) : symbol(DrawSymbol({symbology, data, {}})) {
        testing::Look look;
        look.modulePixels = 6;
        look.blurModules = blur;
        look.dark = 40;
        look.light = 220;
        // A fixed seed keeps the picture the same from run to run.
        std::mt19937 random(3);
        const testing::SymbolPicture picture = MakePicture(symbol, look, random);
        grey = testing::ToMatrix(picture.image);
        const int left = int(std::lround(picture.corners[0].x)), top = int(std::lround(picture.corners[0].y));
        // Sampling starts one pixel after a line, so lines one pixel before the corner make the
        // first module begin exactly at it. Of the 6 pixels five are read, and the one on the next
        // line is left out.
        for (int i = 0; i <= symbol.modules.rows; ++i) lines[0].push_back(top - 1 + 6 * i);
        for (int i = 0; i <= symbol.modules.cols; ++i) lines[1].push_back(left - 1 + 6 * i);
    }

    template <class IsTakenForDark>
    int CountErrors(const ImageModuleInfo& info, IsTakenForDark isTakenForDark) const {
        int errors = 0;
        for (int row = 0; row < info.GetRows(); ++row) {
            for (int column = 0; column < info.GetColumns(); ++column) {
                // The drawn modules are the truth to compare with: values below 128 are dark.
                errors += isTakenForDark(row, column) != (symbol.modules.at<uint8_t>(row, column) < 128);
            }
        }
        return errors;
    }

    DrawnSymbol symbol;
    OVRef<OVMatrix> grey;
    GridLines lines;
};

TEST(ImageModuleInfo, ReadsBlurredModulesThatAThresholdMistakes) {
    struct Case {
        const char* name;
        const char* symbology;
        // Marks the fixed patterns before it measures. The lambdas capture nothing and therefore
        // convert to this function pointer.
        ModuleGreyLevels (*measure)(ImageModuleInfo&);
    };
    for (const Case& c : std::vector<Case>{
             {"QR", "58",
              [](ImageModuleInfo& info) {
                  info.MarkQRFinderPatterns();
                  return info.MeasureQRGreyLevels();
              }},
             {"Micro QR", "97",
              [](ImageModuleInfo& info) {
                  info.MarkMicroQRFixedPatterns();
                  return info.MeasureMicroQRGreyLevels();
              }},
             {"DataMatrix", "71",
              [](ImageModuleInfo& info) {
                  // The whole grid is passed as a single data region.
                  const ModuleCounts size = {info.GetRows(), info.GetColumns()};
                  info.MarkDataMatrixFixedPatterns(size);
                  return info.MeasureDataMatrixGreyLevels(size);
              }},
         }) {
        const BlurredSymbol symbol(c.symbology, "0123456789", 0.5);
        ImageModuleInfo info(*symbol.grey, symbol.lines, false);
        EXPECT_TRUE(info.HasLargeModules());
        const ModuleGreyLevels levels = c.measure(info);
        info.AssignModuleVotes(levels);
        info.ResolveUncertainModules();
        const int errors =
            symbol.CountErrors(info, [&](int row, int column) { return info.GetStatus(row, column) == MCS_DARK; });
        const int errorsByThreshold = symbol.CountErrors(
            info, [&](int row, int column) { return info.GetGreyValue(row, column) <= levels.threshold; });
        // Less than half the errors of the threshold are required. This also fails when the
        // threshold makes no error, so the blur must be strong enough to cause some.
        EXPECT_LT(2 * errors, errorsByThreshold) << c.name;
    }
}

// The timing patterns of an odd-sized code: top row and right column, dark at the corners they share with solid lines.
TEST(ImageModuleInfo, TakesDarkTimingModulesOfOddSizesForDark) {
    constexpr int kSide = 9, kPixels = 4;
    GridLines lines;
    OVMatrix grey(kSide * kPixels, kSide * kPixels, OVMatrix::k8U);
    for (int i = 0; i <= kSide; ++i) {
        for (std::vector<int>& axis : lines) axis.push_back(i * kPixels);
    }
    for (int row = 0; row < kSide; ++row) {
        for (int column = 0; column < kSide; ++column) {
            // Left column and bottom row are solid. The right column is dark at even rows, which
            // the parity flag makes the class expect.
            const bool isSolid = column == 0 || row == kSide - 1;
            const bool isTiming = (row == 0 && column % 2 == 0) || (column == kSide - 1 && row % 2 == 0);
            testing::FillRect(grey, column * kPixels, row * kPixels, kPixels, kPixels, isSolid || isTiming ? 40 : 220);
        }
    }
    ImageModuleInfo info(grey, lines, true);
    info.MarkDataMatrixFixedPatterns({kSide, kSide});
    // One light module taken for dark would show. The patterns give 28 dark values, of which the
    // upper ten are averaged; a single 220 among them would raise 40 to 58.
    EXPECT_EQ(info.MeasureDataMatrixGreyLevels({kSide, kSide}).brightestDark, 40);
}

TEST(ImageModuleInfo, SettlesByLevelsFirstAndByNeighboursThen) {
    struct Case {
        const char* name;
        std::vector<uint8_t> grey;  // 3 x 3
        ModuleColorStatus centre;
    };
    // The contrast of 190 is above 150, so the rule for greys near a level applies. Neighbours of
    // 20 are firmly dark and those of 240 firmly light.
    const ModuleGreyLevels wide = {
        .threshold = 120, .light = 230, .brightestDark = 90, .meanDark = 40, .darkerDark = 30};
    // The first two centres are 15 away from a level, which outweighs all their neighbours. 135 is
    // 105 from the light and 115 from the dark neighbours, and 115 is 125 and 95 away. In the last
    // case 80 is no firm vote, so 118 is compared with the average.
    for (const Case& c : std::vector<Case>{
             {"near the dark level", {240, 240, 240, 240, 55, 240, 240, 240, 240}, MCS_DARK},
             {"near the light level", {20, 20, 20, 20, 215, 20, 20, 20, 20}, MCS_LIGHT},
             {"nearer to its light neighbours", {20, 20, 20, 20, 135, 240, 240, 240, 240}, MCS_LIGHT},
             {"nearer to its dark neighbours", {20, 20, 20, 20, 115, 240, 240, 240, 240}, MCS_DARK},
             {"no firm neighbour, brighter than they are", {80, 80, 80, 80, 118, 80, 80, 80, 80}, MCS_LIGHT},
         }) {
        ImageModuleInfo info({3, 3}, c.grey);
        info.AssignModuleVotes(wide);
        info.ResolveUncertainModules();
        EXPECT_EQ(info.GetStatus(1, 1), c.centre) << c.name;
    }
}

TEST(ImageModuleInfo, JudgesSharpenedValuesAnew) {
    std::vector<uint8_t> grey(25, 100);
    grey[12] = 90;
    ImageModuleInfo info({5, 5}, grey);
    // Both 100 and 90 lie above the light level, so each module is firmly light before sharpening.
    info.AssignModuleVotes({.threshold = 50, .light = 80, .brightestDark = 30, .meanDark = 20, .darkerDark = 10});
    info.ResolveUncertainModules();
    EXPECT_EQ(info.GetStatus(2, 2), MCS_LIGHT);
    info.SharpenModuleValues();
    EXPECT_EQ(info.GetGreyValue(0, 0), 100) << "even areas stay";
    // 9 * 90 - 8 * 100 = 10: the slight dip becomes a dark value.
    EXPECT_EQ(info.GetGreyValue(2, 2), 10);
    EXPECT_EQ(info.GetStatus(2, 2), MCS_UNCERTAIN);
}

TEST(ImageModuleInfo, ReadsDotsOnACheckerboard) {
    const std::vector<uint8_t> grey = {40,  200, 210, 205,   //
                                       200, 50,  200, 60,    //
                                       210, 200, 45,  200};  //
    ImageModuleInfo info({3, 4}, grey);
    // The position outside the grid is to be ignored. The dark samples 40 and 50 and their light
    // neighbours of 200 give a mean dark level of 45 and a threshold of 125.
    info.SetCheckerboardModules(1, {{0, 0}, {1, 1}, {7, 7}});
    EXPECT_EQ(info.GetStatus(0, 1), MCS_LIGHT);
    EXPECT_EQ(info.GetStatus(1, 0), MCS_LIGHT);
    // Neither on a light position nor listed as dark, so it stays open until the votes are
    // resolved.
    EXPECT_EQ(info.GetStatus(2, 2), MCS_UNCERTAIN);
    info.ResolveUncertainModules();
    EXPECT_EQ(info.GetStatus(2, 2), MCS_DARK);
    // Grey 60 is 15 above the mean dark level, and the contrast of 155 is just wide enough for
    // this to decide.
    EXPECT_EQ(info.GetStatus(1, 3), MCS_DARK);
    EXPECT_EQ(info.GetStatus(0, 2), MCS_LIGHT);
}

}  // namespace
}  // namespace orvane::lvx
