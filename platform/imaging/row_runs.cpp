#include "platform/imaging/row_runs.h"

#include <algorithm>
#include <memory>
#include <utility>

namespace orvane {
namespace {

// Where runs begin, counted from the first pixel; the number of pixels closes the list. A place is noted for every
// pixel and only kept where the colour changes: nobody can foresee where bars end, branches least of all.
int FindRunStarts(const unsigned char* first, int count, int step, int* starts) {
    int runs = 1;
    starts[0] = 0;
    bool isInk = *first != 0;
    for (int i = 1; i < count; ++i) {
        const bool isNextInk = first[i * step] != 0;
        starts[runs] = i;
        runs += isNextInk != isInk;
        isInk = isNextInk;
    }
    starts[runs] = count;
    return runs;
}

}  // namespace

std::vector<SegmentInfo> CutRow(const OVMatrix& image, int y, int fromX, int toX) {
    const bool isBackwards = toX < fromX;
    int left = fromX, right = toX;
    if (isBackwards) std::swap(left, right);
    left = std::max(left, 0);
    right = std::min(right, image.GetCols() - 1);
    if (image.empty() || image.type() != OVMatrix::k8U || y < 0 || y >= image.GetRows() || left > right) return {};

    const int firstX = isBackwards ? right : left, step = isBackwards ? -1 : 1;
    const unsigned char* const first = image.ptr(y) + firstX;
    const int pixels = right - left + 1;
    const auto starts = std::make_unique_for_overwrite<int[]>(pixels + 1);
    const int count = FindRunStarts(first, pixels, step, starts.get());
    std::vector<SegmentInfo> runs(count);
    int colour = *first != 0 ? 255 : 0;
    for (int i = 0; i < count; ++i) {
        SegmentInfo& run = runs[i];
        run.index = i;
        run.startOffset = starts[i];
        run.endOffset = starts[i + 1] - 1;
        run.length = starts[i + 1] - starts[i];
        run.startX = firstX + step * run.startOffset;
        run.endX = firstX + step * run.endOffset;
        run.startY = run.endY = y;
        run.colour = colour;
        colour = 255 - colour;
    }
    return runs;
}

}  // namespace orvane
