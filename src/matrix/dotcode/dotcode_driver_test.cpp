#include "matrix/dotcode/dotcode_driver.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <opencv2/imgproc.hpp>
#include <random>
#include <string>

#include "matrix/dotcode/dotcode_grid_fit.h"
#include "testing/picture_matrix.h"
#include "testing/symbol_picture.h"

namespace orvane::lvx {
namespace {

constexpr int kDrawnPixels = 20;  // a module, as the encoder is asked

// A unit with a DotCode symbol, and the dots that were located in it.
struct Unit {
    Unit(const std::string& text, testing::Look look, std::mt19937& random) {
        const auto symbol = testing::DrawSymbol({"115", text, {"--scale=10", "--dotsize=0.8"}});
        const float moduleSize = static_cast<float>(look.modulePixels);
        look.modulePixels /= kDrawnPixels;
        look.marginModules = 2 * kDrawnPixels;
        const auto picture = testing::MakePicture(symbol, look, random);
        image = testing::ToMatrix(picture.image);
        for (int i = 0; i < 4; ++i) vertices[i].Set(int(picture.corners[i].x), int(picture.corners[i].y));
        LocateDots(symbol.modules, picture.corners);
        hints.refinedBounds = &bounds;
        request.image = image.get();
        request.vertices = &vertices;
        request.moduleSize = request.initialModuleSize = moduleSize;
        request.hints = &hints;
    }

    void LocateDots(const cv::Mat& drawn, const testing::Corners& corners) {
        rows = (drawn.rows + kDrawnPixels / 2) / kDrawnPixels;
        columns = (drawn.cols + kDrawnPixels / 2) / kDrawnPixels;
        const float right = float(columns), bottom = float(rows);
        const cv::Point2f grid[4] = {{0, 0}, {right, 0}, {right, bottom}, {0, bottom}};
        const cv::Mat toImage = cv::getPerspectiveTransform(grid, corners.data());
        for (int y = 0; y < rows; ++y) {
            for (int x = 0; x < columns; ++x) {
                const int middle = kDrawnPixels * 2 / 5;
                if (drawn.at<uint8_t>(kDrawnPixels * y + middle, kDrawnPixels * x + middle) > 128) continue;
                const cv::Mat p = toImage * (cv::Mat_<double>(3, 1) << x + 0.45, y + 0.45, 1);
                bounds.marks.emplace_back(int(p.at<double>(0) / p.at<double>(2)),
                                          int(p.at<double>(1) / p.at<double>(2)));
            }
        }
    }

    OVRef<LVXSamplerResult> FitGrid() const {
        LVX_CodeArea area(image->GetCols(), image->GetRows());
        area.SetVertices(vertices);
        area.moduleSize = request.initialModuleSize;
        area.refinedBounds = bounds;
        return FitDotGridFromMarks(*image, area, &hints);
    }

    OVRef<OVMatrix> image;
    OVQuadPoints vertices;
    CodeAreaRefinedBounds bounds;
    DecodeHints hints;
    DotCodeDecodeRequest request;
    int rows = 0, columns = 0;
};

TEST(DotCodeDriver, ReadsWithAndWithoutLocatedDots) {
    std::mt19937 random(testing::TestSeed(6));
    for (const testing::Look& look : {testing::Look{.modulePixels = 6},
                                      {.modulePixels = 8, .degrees = 10},
                                      {.modulePixels = 12, .degrees = -12},
                                      {.modulePixels = 20, .perspective = 0.03}}) {
        for (bool hasMarks : {false, true}) {
            const std::string text = "DOTS " + std::to_string(random());
            Unit unit(text, look, random);
            if (!hasMarks) unit.bounds.marks.clear();
            ASSERT_TRUE(DecodeDotCodeArea(&unit.request)) << look.modulePixels << ", dots located: " << hasMarks;
            EXPECT_EQ(unit.request.result->text, text) << look.modulePixels << ", dots located: " << hasMarks;
        }
    }
}

TEST(DotCodeGridFit, FindsTheSizeOfTheSymbol) {
    std::mt19937 random(testing::TestSeed(6));
    for (const double degrees : {0, 12, -12}) {
        Unit unit("15 ROWS", {.modulePixels = 12, .degrees = degrees}, random);
        const auto fitted = unit.FitGrid();
        ASSERT_TRUE(fitted) << degrees;
        const auto& sizes = fitted->GetSampleValues();
        EXPECT_NE(std::find(sizes.begin(), sizes.end(), std::pair(unit.rows, unit.columns)), sizes.end()) << degrees;
    }
}

TEST(DotCodeGridFit, EndsOnMarksThatAreNoSymbol) {
    LVX_CodeArea area(800, 800);
    area.SetVertices({{{0, 0}, {799, 0}, {799, 799}, {0, 799}}});
    area.moduleSize = 3;
    const OVMatrix image(800, 800, OVMatrix::k8U, 255);
    std::mt19937 random(testing::TestSeed(6));
    std::vector<OVPoint_<int>> dense, chance;
    for (int y = 1; y < 800; y += 3) {
        for (int x = 1; x < 800; x += 3) dense.emplace_back(x, y);
    }
    for (int i = 0; i < 2000; ++i) chance.emplace_back(random() % 800, random() % 800);
    for (const auto& marks : {dense, chance, {}, {{400, 400}}, {{400, 400}, {400, 400}}}) {
        area.refinedBounds.marks = marks;
        EXPECT_FALSE(FitDotGridFromMarks(image, area, nullptr)) << marks.size();
    }
}

}  // namespace
}  // namespace orvane::lvx
