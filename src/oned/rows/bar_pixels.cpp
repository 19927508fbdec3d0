/*
 * Tells whether the straight line between two points of a binary image stays on ink. It walks
 * along the pixels, counts those that aren't bar and gives up as soon as they exceed a tenth of
 * the line.
 */
#include "oned/rows/bar_pixels.h"

#include <algorithm>
#include <cstdlib>

#include "pipeline/pixel_walk.h"
#include "platform/imaging/ink.h"

namespace orvane::lvx {

bool IsLineMostlyBar(const OVMatrix& image, OVPoint_<int> a, OVPoint_<int> b, bool isThin) {
    constexpr float kLargestSpaceShare = 0.1f;
    const int length = std::max(std::abs(b.x - a.x), std::abs(b.y - a.y)) + 1;
    // Rounded down: a line of 25 pixels may cross two spaces, one of nine pixels none.
    const int mostSpaces = static_cast<int>(kLargestSpaceShare * float(length));
    int spaces = 0;
    // Most lines lie inside the image, where no pixel needs a check of its own.
    if (!isThin && image.isValidPoint(a) && image.isValidPoint(b)) {
        const uint8_t* const pixels = image.ptr(0);
        const ptrdiff_t step = image.GetStep();
        WalkPixels(a, b, true, [&](int x, int y) {
            spaces += pixels[y * step + x] != kInk;
            return spaces <= mostSpaces;
        });
        return spaces <= mostSpaces;
    }
    int previous = a.x;  // column
    WalkPixels(a, b, true, [&](int x, int y) {
        // For a thin bar, ink one column beside the line also counts, provided it is within a
        // column of the previous pixel.
        const auto continues = [&](int column) {
            return IsBarPixel(image, column, y) && std::abs(column - previous) < 2;
        };
        const bool isFirst = x == a.x && y == a.y;
        const bool isBar = IsBarPixel(image, x, y) || (isThin && !isFirst && (continues(x - 1) || continues(x + 1)));
        spaces += !isBar;
        previous = x;
        return spaces <= mostSpaces;
    });
    return spaces <= mostSpaces;
}

}  // namespace orvane::lvx
