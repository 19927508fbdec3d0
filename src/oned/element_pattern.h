#pragma once

#include <cstddef>
#include <vector>

#include "platform/imaging/probe_line.h"

namespace orvane::lvx {

// The elements that a line crosses, to compare them with those of other lines.
class ElementPattern {
public:
    ElementPattern() = default;
    explicit ElementPattern(std::vector<SegmentInfo> elements);

    size_t GetCount() const { return mElements.size(); }
    // 0 to 100. `countTolerance`: by how much their numbers may differ, as a share.
    int CompareTo(const ElementPattern& other, float countTolerance = 0.25f) const;

private:
    std::vector<SegmentInfo> mElements, mSorted;  // in line order; longest first
};

}  // namespace orvane::lvx
