/*
 * Runs the estimate on drawn symbols and on hand-made images, and compares the elements with the
 * known modules. The drawn tests cut a few rows from the middle of a picture, so that the profile
 * sees bars only, and use a fixed random seed to stay repeatable. The rest checks that a restored
 * estimate forgets later edits, that the scale stays bounded, and that a window search keeps
 * within the profile.
 */
#include <gtest/gtest.h>

#include <numeric>

#include "deblur/bars/oned_debluring.h"
#include "testing/linear_codes.h"
#include "testing/picture_matrix.h"

namespace orvane::lvx {
namespace {

using testing::DrawSymbol;
using testing::SymbolRequest;

// Lengths of the runs of equal modules in the first row: 1 1 0 1 gives {2, 1, 1}. The run that
// starts at column 0 is counted before the loop.
std::vector<int> ModuleRuns(const cv::Mat& modules) {
    std::vector<int> runs{1};
    for (int x = 1; x < modules.cols; ++x) {
        if (modules.at<uint8_t>(0, x) != modules.at<uint8_t>(0, x - 1)) runs.push_back(0);
        ++runs.back();
    }
    return runs;
}

TEST(EstimateElements, FindsTheBarsOfBlurredCodes) {
    struct Case {
        SymbolRequest request;
        double modulePixels, blurModules;
    };
    std::mt19937 random(1);
    for (const Case& c : std::vector<Case>{
             {{"13", "590123412345", {"--guarddescent=0"}}, 3, 0},
             {{"13", "590123412345", {"--guarddescent=0"}}, 4, 0.4},
             {{"20", "Hello 42", {}}, 2, 0.3},
             {{"20", "Hello 42", {}}, 12, 0.4},
             {{"8", "CODE 39", {}}, 4, 0.5},
         }) {
        const auto symbol = DrawSymbol(c.request, 20);
        const auto picture =
            testing::MakePicture(symbol, {.modulePixels = c.modulePixels, .blurModules = c.blurModules}, random);
        const auto row = picture.image.rowRange(picture.image.rows / 2 - 3, picture.image.rows / 2 + 3);
        OneD_Debluring engine(testing::ToMatrix(row));
        engine.EstimateElements(EstimateMode::kPlain);

        const std::vector<int> runs = ModuleRuns(symbol.modules);
        // One more than the runs, because BuildElementsFromEdges appends a closing record. The
        // last real bar is therefore at runs.size() - 1.
        ASSERT_EQ(engine.m_elements.size(), runs.size() + 1) << c.request.data << " " << c.modulePixels;
        // Elements are measured in the rescaled image: 12 pixels at a scale of 0.5 are 6 columns
        // per module.
        const double module = c.modulePixels * engine.m_curScale;
        EXPECT_NEAR(engine.m_elements[runs.size() - 1].end - engine.m_elements[0].start,
                    std::accumulate(runs.begin(), runs.end(), 0) * module, module);
        const float estimate = engine.EstimateModuleWidth(engine.m_elements, 0, 0.2f);
        EXPECT_NEAR(estimate, module, 0.45 * module);
    }
}

TEST(EstimateElements, RestoresTheLastEstimate) {
    std::mt19937 random(1);
    const auto picture = testing::MakePicture(DrawSymbol({"20", "AB", {}}, 20), {.modulePixels = 5}, random);
    OneD_Debluring engine(
        testing::ToMatrix(picture.image.rowRange(picture.image.rows / 2, picture.image.rows / 2 + 2)));
    engine.EstimateElements(EstimateMode::kPlain);
    const int start = engine.m_elements[3].start, end = engine.m_elements[3].end;
    engine.m_elements[3].start += 2;
    engine.m_elements[3].chosenModuleCount = 4;
    engine.m_elements[3].locked = true;
    // The start was moved by 2, but the result below is the saved start plus 1, not the moved one
    // plus 1. The module count and the lock are cleared as well.
    engine.EstimateElements(EstimateMode::kPlain, /*restoreOnly=*/true);
    EXPECT_EQ(engine.m_elements[3].start, start + 1);
    EXPECT_EQ(engine.m_elements[3].end, end);
    EXPECT_EQ(engine.m_elements[3].ModuleCount(), 0);
    EXPECT_FALSE(engine.m_elements[3].locked);
}

TEST(RefineElements, TinyEdgesDontBlowTheImageUp) {
    auto image = MakeOVRefOfObject<OVMatrix>(256, 1500, OVMatrix::k8U);
    for (int row = 0; row < 256; ++row) {
        uint8_t* pixels = image->ptr(row);
        std::fill_n(pixels, 1500, uint8_t(200));
        // Twelve dark columns, each one pixel wide with one light pixel between them, look like
        // modules far below the target width and so ask for enlargement.
        for (int x = 700; x < 724; x += 2) pixels[x] = 20;
    }
    OneD_Debluring engine(image);
    std::vector<EanUpcHypothesis> hypotheses;
    engine.RefineElements(hypotheses);
    EXPECT_LE(engine.m_curScale, 8);
    engine.EstimateElements(EstimateMode::kPlain);
    // Scales multiply from call to call, so a limit on the factor of a single call isn't enough;
    // the scale is checked again after a second pass over the same image.
    EXPECT_LE(engine.m_curScale, 8);
}

TEST(FindExtremeWindow, StaysInTheProfile) {
    auto image = MakeOVRefOfObject<OVMatrix>(1, 40, OVMatrix::k8U);
    for (int x = 0; x < 40; ++x) image->ptr(0)[x] = x >= 20 && x < 24 ? 0 : 200;
    OneD_Debluring engine(image);
    engine.ComputeProfile();
    // The window is 4 columns wide and fits the dark columns 20 to 23 exactly; the result is its
    // middle, 20 + 2.
    EXPECT_EQ(engine.FindExtremeWindow(2, 2, 15, 30, true), 22);
    // A start of 45 lies behind the 40 columns, so there is no answer.
    EXPECT_EQ(engine.FindExtremeWindow(2, 2, 45, 50, true), -1);
    // No window of 4 fits from 37 on, so the middle 37 + 2 = 39 is returned, which is also the
    // last column.
    EXPECT_EQ(engine.FindExtremeWindow(2, 2, 37, 39, true), 39);  // flush with the end
}

}  // namespace
}  // namespace orvane::lvx
