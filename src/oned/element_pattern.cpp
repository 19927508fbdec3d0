/*
 * Compares two sequences of elements by likeness. The constructor keeps them in their given order
 * and also sorted from longest to shortest, so CompareTo can pass both views without sorting
 * again.
 */
#include "oned/element_pattern.h"

#include <algorithm>
#include <utility>

namespace orvane::lvx {

// mSorted copies the member, not the moved-from parameter, so mElements must be declared first.
// The stable sort keeps equal lengths in their original order.
ElementPattern::ElementPattern(std::vector<SegmentInfo> elements) : mElements(std::move(elements)), mSorted(mElements) {
    std::stable_sort(mSorted.begin(), mSorted.end(),
                     [](const SegmentInfo& a, const SegmentInfo& b) { return a.length > b.length; });
}

int ElementPattern::CompareTo(const ElementPattern& other, float countTolerance) const {
    constexpr float kWidthTolerance = 0.2f;
    // An empty pattern scores 0, even against another empty one.
    if (mElements.empty() || other.mElements.empty()) return 0;
    return OV_BinaryImageProbeLine::GetSimilarityScoreForSegmet(mElements, other.mElements, mSorted, other.mSorted,
                                                                countTolerance, kWidthTolerance, 2, false, false);
}

}  // namespace orvane::lvx
