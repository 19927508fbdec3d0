#include "decode/bar_sharpness.h"

#include <algorithm>
#include <cstdint>
#include <utility>

#include "platform/imaging/ov_transform.h"

namespace orvane::lvx {
namespace {

constexpr int kViewWidth = 1024, kViewHeight = 32;

int CountDifferences(const uint8_t* a, const uint8_t* b, int length) {
    int differences = 0;
    for (int x = 0; x < length; ++x) differences += a[x] != b[x];
    return differences;
}

// Whether the edges of the bars lie in the same places, in the mean.
bool ShowSameBars(const OVMatrix& a, const OVMatrix& b, float moduleWidth) {
    constexpr float kMostShift = 0.06f;  // modules; from 0.08 on another image makes some codes legible
    int differences = 0, edges = 0;
    for (int y = 0; y < kViewHeight; ++y) {
        differences += CountDifferences(a.ptr(y), b.ptr(y), kViewWidth);
        edges += CountDifferences(a.ptr(y), a.ptr(y) + 1, kViewWidth - 1);
    }
    return differences < kMostShift * moduleWidth * edges;
}

}  // namespace

void BarSharpness::AddImage(const OVMatrix& binary, const LVX_CodeArea& area, const OVMatrix& regionToImage) {
    constexpr OVQuadPoints kView{{{0, 0}, {kViewWidth, 0}, {kViewWidth, kViewHeight}, {0, kViewHeight}}};
    OVMatrix toView(regionToImage), view;
    if (mIsSharp || !toView.Invert()) return;
    OVTransform::AddPrespectiveMatToOperateMat(toView,
                                               *OVTransform::GetPerspectiveTransform(mZone.GetVertices(), kView));
    if (!OVTransform::OVWarpPerspective(binary, view, toView, kViewWidth, kViewHeight, OVTransform::kNearest)) return;
    const float length = area.GetEdges()[0].GetRealLength();
    const float moduleWidth = length > 0 ? area.moduleSize * kViewWidth / length : 0;
    mIsSharp = std::any_of(mViews.begin(), mViews.end(),
                           [&](const OVMatrix& known) { return ShowSameBars(view, known, moduleWidth); });
    mViews.push_back(std::move(view));
}

}  // namespace orvane::lvx
