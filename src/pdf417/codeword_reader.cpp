/*
 * Reads one PDF417 codeword from a row of a binary image, beginning near a given column and going
 * in either direction. The search is first clipped to the image and its start moved to an edge.
 * One pixel per module is then sampled, and where that gives no symbol the runs of ink and paper
 * are measured and matched by width instead. Both ways collect in scanning order and turn the
 * result round for a right-to-left search, because symbols are looked up with their first bar in
 * front. Nothing is kept from one call to the next.
 */
#include "pdf417/codeword_reader.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>
#include <numeric>

#include "pdf417/symbol_decoding.h"
#include "platform/imaging/ink.h"

namespace matrixcore::pdf417 {
namespace {

using orvane::kInk;

constexpr int kModules = 17, kElements = 8;

int CalcWidthTolerance(const PDF417ScanningContext& context, const CodewordSearch& search) {
    constexpr double kShare = 0.06;
    const double share = (search.minWidth + search.maxWidth) * 0.5 * kShare + 0.5;
    return static_cast<int>(std::max(share, double(context.widthTolerance)));
}

}  // namespace

// Left to right, the first pass backs out of the ink and the second goes right to the first ink
// pixel, the codeword's first bar. Right to left, the first pass goes right through the paper to
// the next bar and the second returns through its ink to the last pixel of the closing space.
int AlignCodewordStart(const PDF417ScanningContext& context, const unsigned char* pixels, int width,
                       const CodewordSearch& search, int start) {
    bool leftToRight = search.leftToRight;
    int x = std::clamp(start, 0, width - 1);
    for (int pass = 0; pass < 2; ++pass) {
        const int step = leftToRight ? -1 : 1;
        while ((leftToRight ? x >= search.minColumn : x < search.maxColumn) && (pixels[x] == kInk) == leftToRight) {
            // An edge this far off likely belongs to another element, so the caller's start is
            // handed back as it came.
            if (std::abs(start - x) > context.widthTolerance) return start;
            x += step;
            if (x < 0 || x >= width) {
                // Puts the position back on a real column, since the second pass reads the pixel
                // there at once.
                x = x < 0 ? 0 : std::min(search.maxColumn - 1, width - 1);
                break;
            }
        }
        leftToRight = !leftToRight;
    }
    return x;
}

bool HasAllowedWidth(const PDF417ScanningContext& context, const CodewordSearch& search, int width) {
    const int tolerance = CalcWidthTolerance(context, search);
    return width >= search.minWidth - tolerance && width <= search.maxWidth + tolerance;
}

std::vector<int> MeasureElementWidths(const unsigned char* pixels, const CodewordSearch& search, int start,
                                      int elements) {
    // The bound is the first column past the search in scanning direction, which the loop must not
    // read.
    const int step = search.leftToRight ? 1 : -1, bound = search.leftToRight ? search.maxColumn : search.minColumn - 1;
    std::vector<int> widths(elements);
    bool isBar = search.leftToRight;
    int element = 0, x = start;
    while (x != bound && element < elements && x >= search.minColumn && x < search.maxColumn) {
        if ((pixels[x] == kInk) == isBar) {
            ++widths[element];
            x += step;
        } else {
            // The position stays, so the same pixel is counted for the next element. A start on
            // the wrong colour therefore gives a first width of 0.
            ++element;
            isBar = !isBar;
        }
    }
    const bool isComplete = element == elements || (element == elements - 1 && x == bound);
    return isComplete ? widths : std::vector<int>();
}

namespace {

// The first module sampled ends up in the highest of the 17 bits. Read from right to left that is
// the codeword's last module, so the bits have to be mirrored before the lookup.
int ReversePattern(int pattern) {
    int reversed = 0;
    for (int i = 0; i < kModules; ++i) reversed |= (pattern >> i & 1) << (kModules - 1 - i);
    return reversed;
}

struct ReadSymbol {
    CodewordPair pair;
    int width = 0;
    int cluster = -1;
};

// Samples the middle of each module: quick, and right wherever the module width is.
bool ReadByModuleGrid(const PDF417ScanningContext& context, const unsigned char* pixels, const CodewordSearch& search,
                      int start, ReadSymbol& read) {
    const int step = search.leftToRight ? 1 : -1;
    const auto columnOf = [](float x) { return static_cast<int>(std::lround(x)); };
    const auto isInside = [&search](int x) { return x >= search.minColumn && x < search.maxColumn; };
    // Half a module in is the middle of the first module. With modules of 4 pixels and a start at
    // 100, the samples fall on 102, 106 and so on up to 166, and x is left at 170.
    float x = static_cast<float>(start) + static_cast<float>(step) * context.moduleWidth / 2;
    bool isBar = search.leftToRight;
    std::array<int, kElements> counts{};
    int element = 0, pattern = 0;
    for (int i = 0; i < kModules; ++i, x += static_cast<float>(step) * context.moduleWidth) {
        const int column = columnOf(x);
        if (!isInside(column)) return false;
        if (element < kElements && (pixels[column] == kInk) != isBar) {
            ++element;
            isBar = !isBar;
        }
        if (element < kElements) ++counts[element];
        pattern = pattern << 1 | (isBar ? 1 : 0);
    }
    const bool isLastBar = !search.leftToRight;
    int end = columnOf(x);
    // The sample after the 17th module must already show the neighbour's colour: ink after a
    // closing space, or paper beyond the first bar when reading leftwards.
    if (!isInside(end) || (pixels[end] == kInk) == isLastBar) return false;
    // Walks back to the last pixel of the codeword, by about a module at most. In the example
    // above, 170 goes back to 167, and the width is 167 - 100 + 1 = 68, which is 17 modules of 4.
    for (int i = columnOf(context.moduleWidth); (pixels[end] == kInk) != isLastBar; --i) {
        end -= step;
        if (i <= 0 || !isInside(end)) return false;
    }
    read.width = std::abs(end - start) + 1;
    if (!HasAllowedWidth(context, search, read.width)) return false;
    if (!search.leftToRight) {
        std::reverse(counts.begin(), counts.end());
        pattern = ReversePattern(pattern);
    }
    read.cluster = ClusterOfCounts(counts);
    read.pair = LookupCodewordBySymbol(pattern);
    return read.pair.value >= 0 && read.pair.symbol >= 0;
}

// Works from whole runs, so it needs no exact module width. True means that the total width is
// acceptable; whether a symbol matched is told by the pair alone.
bool ReadByElementWidths(const PDF417ScanningContext& context, const unsigned char* pixels,
                         const CodewordSearch& search, int start, ReadSymbol& read) {
    std::vector<int> widths = MeasureElementWidths(pixels, search, start, kElements);
    if (widths.empty() || widths.back() == 0) return false;
    int total = std::accumulate(widths.begin(), widths.end(), 0);
    if (search.shrinkLast && total > search.maxWidth + CalcWidthTolerance(context, search)) {
        // Cuts the last space so that the total becomes the mean width. With 66 to 70 allowed, a
        // total of 90 and a last width of 26, it loses 90 - 68 = 22 and keeps 4. A space that
        // would vanish makes the reading fail.
        widths.back() -= total - (search.minWidth + search.maxWidth) / 2;
        if (widths.back() < 1) return false;
        total = std::accumulate(widths.begin(), widths.end(), 0);
    }
    if (!HasAllowedWidth(context, search, total)) return false;
    if (!search.leftToRight) std::reverse(widths.begin(), widths.end());
    DecodeCodewordFromWidths(read.pair, widths, &read.cluster, nullptr, search.allowClosest);
    read.width = total;
    return true;
}

}  // namespace

OVRef<Codeword> ReadCodewordAt(const PDF417ScanningContext& context, const OVMatrix& image,
                               const CodewordSearch& search, int startColumn, int imageRow) {
    auto codeword = orvane::MakeOVRefOfObject<Codeword>();
    if (imageRow < 0 || imageRow >= image.GetRows()) return codeword;
    CodewordSearch inside = search;
    inside.minColumn = std::max(search.minColumn, 0);
    inside.maxColumn = std::min(search.maxColumn, image.GetCols());
    const unsigned char* pixels = image.ptr(imageRow);
    const int start = AlignCodewordStart(context, pixels, image.GetCols(), inside, startColumn);
    ReadSymbol read;
    if (!ReadByModuleGrid(context, pixels, inside, start, read)) {
        // The failed attempt may have left a width, cluster or pair behind.
        read = {};
        if (imageRow < 1 || !ReadByElementWidths(context, pixels, inside, start, read)) return codeword;
    }
    codeword->value = read.pair.value;
    codeword->symbol = read.pair.symbol;
    codeword->cluster = read.cluster;
    codeword->startX = search.leftToRight ? start : start - read.width;
    codeword->endX = codeword->startX + read.width;
    codeword->imageRow = imageRow;
    // Stricter than the test for acceptance, which also grants the 6 percent share. With widths 60
    // to 80 and a context tolerance of 2, a width of 83 is accepted but marked as out of
    // tolerance.
    codeword->widthInTolerance = read.width >= search.minWidth - context.widthTolerance &&
                                 read.width <= search.maxWidth + context.widthTolerance;
    return codeword;
}

}  // namespace matrixcore::pdf417
