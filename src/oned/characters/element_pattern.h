#pragma once

#include <cstddef>
#include <vector>

#include "platform/imaging/probe_line.h"

namespace orvane::lvx {

// The elements along a line. `firstColour`: the colour that the first one must have, 2 = any.
std::vector<SegmentInfo> GetRunsAlong(const OVMatrix& image, const OV_LineSegment& line, int firstColour = 2);
// From the first element of ink to the last one; there must be some.
OV_LineSegmentEnhanced GetInkSpan(const std::vector<SegmentInfo>& runs);

// The elements that a line crosses, to compare them with those of other lines.
class ElementPattern {
public:
    ElementPattern() = default;
    explicit ElementPattern(std::vector<SegmentInfo> elements);

    size_t GetCount() const { return mElements.size(); }
    // 0 to 100. `countTolerance`: by how much their numbers may differ, as a share.
    int CompareTo(const ElementPattern& other, float countTolerance = 0.25f) const;

private:
    std::vector<SegmentInfo> mElements;
};

}  // namespace orvane::lvx
