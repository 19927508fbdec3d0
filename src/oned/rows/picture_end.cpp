#include "oned/rows/picture_end.h"

#include <algorithm>

namespace orvane::lvx {

// A zone's picture has the same margin on all sides, as far as the photograph reaches.
bool RunsOutOfPicture(const LVX_CodeArea& area) {
    const int right = area.imageWidth - 1, bottom = area.imageHeight - 1;
    int before = right, behind = right, above = bottom, below = bottom;
    for (const OVPoint_<int>& corner : area.GetVertices()) {
        before = std::min(before, corner.x);
        behind = std::min(behind, right - corner.x);
        above = std::min(above, corner.y);
        below = std::min(below, bottom - corner.y);
    }
    const auto [near, far] = std::minmax(before, behind);
    const bool isTurned = above == 0 && below == 0;  // such pictures are as high as the bars
    const int beside = isTurned ? far : std::min(above, below);
    return 3 * near < 2 * std::min(far, beside) && 4 * std::min(far, beside) > 3 * std::max(far, beside);
}

}  // namespace orvane::lvx
