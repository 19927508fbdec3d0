#pragma once

#include <vector>

#include "oned/oned_records.h"

namespace orvane::lvx {

// Sub-pixel edges by element of the row, whichever way the list runs.
class EdgeView {
public:
    EdgeView(const std::vector<DeblurredElementInfo>& edges, bool reversed) : mEdges(edges), mReversed(reversed) {}

    int GetCount() const { return static_cast<int>(mEdges.size()); }
    // From the leading edge of the elements to the trailing one; 0 beyond the list.
    float SpanOf(int firstElement, int lastElement) const {
        const int first = mReversed ? GetCount() - 1 - lastElement : firstElement;
        const int last = mReversed ? GetCount() - 1 - firstElement : lastElement;
        return first >= 0 && first <= last && last < GetCount() ? mEdges[last].endPos - mEdges[first].startPos : 0;
    }
    int TenthsOf(int firstElement, int lastElement) const {
        return static_cast<int>(10 * SpanOf(firstElement, lastElement));
    }

private:
    const std::vector<DeblurredElementInfo>& mEdges;
    bool mReversed;
};

}  // namespace orvane::lvx
