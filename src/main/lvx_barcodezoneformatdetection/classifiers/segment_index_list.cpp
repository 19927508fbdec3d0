/*
 * Checks whether all finder values stand in one gap-free stretch of a value list, and reports the
 * gaps before that stretch and the places spanned. The first occurrence of the first finder's
 * value picks the stretch, and the others are searched only inside it.
 */
#include "main/lvx_barcodezoneformatdetection/classifiers/segment_index_list.h"

#include <algorithm>

namespace orvane::lvx {

bool FindIdInSegmentIndexList(const std::vector<DataBarFinderItem>& finders, const std::vector<int>& values, int& span,
                              int& gapsBefore) {
    constexpr int kNoStart = 99, kNoEnd = -1;
    span = gapsBefore = 0;
    if (finders.empty()) return false;
    const auto first = std::find(values.begin(), values.end(), finders[0].value);
    gapsBefore = static_cast<int>(std::count(values.begin(), first, kSegmentGap));
    if (first == values.end()) return false;

    const int count = static_cast<int>(values.size()), place = static_cast<int>(first - values.begin());
    const auto isStart = [&](int i) { return i == 0 || values[i - 1] == kSegmentGap; };
    const auto isEnd = [&](int i) { return i == count - 1 || values[i + 1] == kSegmentGap; };
    const auto findFromFirst = [&](int value) {
        for (int step : {1, -1}) {
            for (int i = place + step; i >= 0 && i < count && values[i] != kSegmentGap; i += step) {
                if (values[i] == value) return i;
            }
        }
        return -1;
    };

    int start = isStart(place) ? std::min(place, kNoStart) : kNoStart, end = isEnd(place) ? place : kNoEnd;
    bool areTogether = true;
    for (size_t k = 1; k < finders.size(); ++k) {
        const int found = findFromFirst(finders[k].value);
        if (found < 0) {
            areTogether = false;
            break;
        }
        if (isStart(found)) start = std::min(start, found);
        if (isEnd(found)) end = std::max(end, found);
    }
    // Covers the stretch only if finders stood on both its first and last place: places 0 to 3
    // give 4, but with neither met the result is -1 - 99 + 1 = -99.
    span = end - start + 1;
    return areTogether;
}

}  // namespace orvane::lvx
