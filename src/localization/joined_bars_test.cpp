#include "localization/joined_bars.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <climits>
#include <opencv2/imgproc.hpp>

#include "testing/binary_picture.h"
#include "testing/symbol_picture.h"

namespace orvane::lvx {
namespace {

using namespace orvane::testing;

std::vector<OVRef<LVX_CodeArea>> Locate(const cv::Mat& image) {
    std::vector<OVRef<LVX_CodeArea>> areas;
    LocateJoinedBars(OVContourImg(Binarize(image), INT_MAX, nullptr, 1), areas);
    return areas;
}

TEST(JoinedBars, AScratchAcrossAllBarsLeavesTheirOutline) {
    std::mt19937 random(TestSeed(1));
    DrawnSymbol symbol = DrawSymbol({"37", "0123456", {"--guarddescent=0"}}, 30);
    ASSERT_EQ(symbol.error, "");
    EXPECT_TRUE(Locate(MakePicture(symbol, {}, random).image).empty()) << "single bars are none";
    cv::line(symbol.modules, {0, 10}, {symbol.modules.cols - 1, 18}, 0);
    for (double degrees : {0, 45, 90, 200}) {
        const SymbolPicture picture = MakePicture(symbol, {.degrees = degrees}, random);
        const auto areas = Locate(picture.image);
        ASSERT_EQ(areas.size(), 1u) << degrees;
        Corners found;
        std::transform(areas[0]->GetVertices().begin(), areas[0]->GetVertices().end(), found.begin(),
                       [](const OVPoint_<int>& p) { return cv::Point2f(p.x + 0.5f, p.y + 0.5f); });
        EXPECT_LT(LargestCornerDistance(picture.corners, found), picture.modulePixels) << degrees;
        // The first edge runs across the bars.
        EXPECT_GT(areas[0]->GetEdges()[0].GetRealLength(), areas[0]->GetEdges()[1].GetRealLength()) << degrees;
    }
}

TEST(JoinedBars, LettersAndMatrixCodesAreNone) {
    std::mt19937 random(TestSeed(1));
    PageDrawer page(1200, 1000);
    page.AddTextBlock({40, 40, 1100, 400}, 90, random);
    page.Add(DrawSymbol({"58", "A QR code of some length", {}}), {.modulePixels = 6}, {300, 700}, random);
    page.Add(DrawSymbol({"71", "A DataMatrix code of some length", {}}), {.modulePixels = 6}, {800, 700}, random);
    EXPECT_TRUE(Locate(page.Finish(0.5, 0, 0, random)).empty());
}

}  // namespace
}  // namespace orvane::lvx
