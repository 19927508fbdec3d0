#include "decode/bar_sharpness.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <vector>

#include "platform/imaging/ov_transform.h"

namespace orvane::lvx {
namespace {

constexpr int kModule = 10, kHeight = 40, kMargin = 30, kWidth = 400;  // of the zone in the region

struct View {
    double scale = 1;
    int x = 0;          // of the region's origin in the image
    double spread = 0;  // of the ink at each side of a bar, in modules
};

void AddTo(BarSharpness& sharpness, const View& view) {
    const int size = static_cast<int>((kWidth + 2 * kMargin) * view.scale) + view.x;
    OVMatrix binary(size, size, OVMatrix::k8U);
    for (int start = 0, i = 0; start < kWidth; start += (2 + i % 4) * kModule, ++i) {
        const double left = kMargin + start - view.spread * kModule, right = left + (1 + 2 * view.spread) * kModule;
        const int first = static_cast<int>(std::lround(left * view.scale)) + view.x;
        const int end = static_cast<int>(std::lround(right * view.scale)) + view.x;
        for (int y = 0; y < size; ++y) std::fill(binary.ptr(y) + first, binary.ptr(y) + end, 255);
    }
    const auto toImage = OVTransform::GetIdentityMatrix();
    OVTransform::AddScaleTimeToOperateMat(*toImage, view.scale, view.scale);
    OVTransform::AddShiftToOperateMat(*toImage, -view.x, 0);
    LVX_CodeArea area(size, size);
    const int length = static_cast<int>(kWidth * view.scale);
    area.SetVertices({{{0, 0}, {length, 0}, {length, kHeight}, {0, kHeight}}});
    area.moduleSize = static_cast<float>(kModule * view.scale);
    sharpness.AddImage(binary, area, *toImage);
}

TEST(BarSharpness, ImagesAgreeOnlyOnTheSameBars) {
    struct Case {
        const char* name;
        View other;
        bool isSharp;
    };
    for (const Case& c : std::vector<Case>{{"the same image", {}, true},
                                           {"larger, and elsewhere in its image", {1.5, 70, 0}, true},
                                           {"a tenth of a module more ink", {1, 0, 0.1}, false},
                                           {"less ink in a larger image", {2, 0, -0.1}, false}}) {
        BarSharpness sharpness(OV_Quad({kMargin, kMargin}, {kMargin + kWidth, kMargin},
                                       {kMargin + kWidth, kMargin + kHeight}, {kMargin, kMargin + kHeight}));
        AddTo(sharpness, {});
        EXPECT_FALSE(sharpness.IsSharp()) << "one image alone tells nothing";
        AddTo(sharpness, c.other);
        EXPECT_EQ(sharpness.IsSharp(), c.isSharp) << c.name;
    }
}

}  // namespace
}  // namespace orvane::lvx
