/*
 * Cuts a stretch of an image row into runs of ink and paper, eight pixels at a time. FindRunStarts
 * lists the colour changes from left to right, and CutRow makes segments of them in the direction
 * asked for. Only the first pixel's colour is read there, as the runs alternate.
 */
#include "platform/imaging/row_runs.h"

#include <algorithm>
#include <bit>
#include <cstdint>
#include <cstring>
#include <memory>
#include <utility>

#include "platform/imaging/ink.h"

namespace orvane {
namespace {

constexpr int kPixelsOfWord = 8;
static_assert(std::endian::native == std::endian::little, "the first pixel of a word is its lowest byte");

// The highest bit of each byte tells whether the pixel is ink.
std::uint64_t InkOfWord(const unsigned char* pixels) {
    constexpr std::uint64_t kHighest = 0x8080808080808080;
    std::uint64_t word;
    std::memcpy(&word, pixels, kPixelsOfWord);
    // Adding 0x7F to the low seven bits carries into the highest bit for any value but 0 and never
    // into the next byte: 0x01 gives 0x80, 0x00 gives 0x7F. The OR brings back pixels from 0x80
    // up.
    return (((word & ~kHighest) + ~kHighest) | word) & kHighest;
}

// Where runs begin, counted from the left pixel; the number of pixels closes the list.
int FindRunStarts(const unsigned char* pixels, int count, int* starts) {
    int runs = 1, i = 1;
    starts[0] = 0;
    for (; i + kPixelsOfWord <= count; i += kPixelsOfWord) {
        // The second word starts one pixel earlier, so a bit is set where a pixel differs from its
        // left neighbour.
        std::uint64_t changes = InkOfWord(pixels + i) ^ InkOfWord(pixels + i - 1);
        // Bit 23 lies in byte 2, which makes the start i + 2.
        for (; changes != 0; changes &= changes - 1) starts[runs++] = i + std::countr_zero(changes) / kPixelsOfWord;
    }
    for (; i < count; ++i) {
        if ((pixels[i] != 0) != (pixels[i - 1] != 0)) starts[runs++] = i;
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
    const int pixels = right - left + 1;
    // Room for a run per pixel and the closing entry.
    const auto starts = std::make_unique_for_overwrite<int[]>(pixels + 1);
    const int count = FindRunStarts(image.ptr(y) + left, pixels, starts.get());
    if (isBackwards) {
        // With 10 pixels, 0, 3, 10 turns into 10, 3, 0 and then into 0, 7, 10, the offsets from
        // the right end.
        std::reverse(starts.get(), starts.get() + count + 1);
        for (int i = 0; i <= count; ++i) starts[i] = pixels - starts[i];
    }
    std::vector<SegmentInfo> runs(count);
    int colour = image.ptr(y)[firstX] != 0 ? kInk : kPaper;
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
        colour = kInk - colour;
    }
    return runs;
}

}  // namespace orvane
