#include "localization/broken_bar_rows.h"

#include <gtest/gtest.h>

#include <opencv2/core.hpp>

#include "pipeline/format_groups.h"
#include "testing/binary_picture.h"

namespace orvane::lvx {
namespace {

using namespace orvane::testing;

constexpr int kWidth = 400, kHeight = 120, kTop = 30, kBottom = 90;

OVRef<LVX_CodeArea> MakeArea(int left, int right, int top, int bottom) {
    const auto area = MakeOVRefOfObject<LVX_CodeArea>(kWidth, kHeight);
    area->SetVertices({{{right, bottom}, {left, bottom}, {left, top}, {right, top}}});
    area->formats.groups = BFG_LINEAR;
    area->contourLocatorValues = {1, 2, 3, 4};
    return area;
}

TEST(BrokenBarRows, PiecesOfOneCodeAreJoined) {
    constexpr int kPitch = 10, kBar = 4;
    struct Case {
        const char* name;
        cv::Rect missing;             // ink that is gone
        int start, end, top, bottom;  // of the second piece, the first one ends at 150
        int left, right;              // of the joined row
        size_t count;
    };
    for (const Case& c : std::vector<Case>{
             {"blot", {152, 50, 36, 20}, 190, 360, kTop, kBottom, 40, 360, 1},
             {"scratch along the bars' upper ends", {160, 45, 200, 4}, 160, 360, 49, kBottom, 40, 360, 1},
             {"another code beside it", {152, 0, 76, kHeight}, 230, 360, kTop, kBottom, 40, 150, 2},
             {"shorter bars in the middle", {152, 0, 4, 0}, 160, 360, 50, 70, 40, 150, 2},
         }) {
        cv::Mat ink = cv::Mat::zeros(kHeight, kWidth, CV_8U);
        for (int x = 40; x < 360; x += kPitch) ink(cv::Rect(x, kTop, kBar, kBottom - kTop)).setTo(255);
        ink(c.missing).setTo(0);
        std::vector<OVRef<LVX_CodeArea>> areas{MakeArea(c.start, c.end, c.top, c.bottom),
                                               MakeArea(40, 150, kTop, kBottom)};
        JoinBrokenRows(areas, *BinaryImage(ink));
        ASSERT_EQ(areas.size(), c.count) << c.name;
        const OVQuadPoints& corners = areas.back()->GetVertices();
        EXPECT_NEAR(corners[0].DistanceTo(corners[1]), c.right - c.left, 4) << c.name;
        EXPECT_NEAR(corners[1].DistanceTo(corners[2]), kBottom - kTop, 4) << c.name;
    }
}

}  // namespace
}  // namespace orvane::lvx
