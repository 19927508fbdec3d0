/*
 * Turns an upright picture of a symbol into 30 x 33 bits by one of three routes: along detected
 * lines, by counting pitches from the best cluster, or by dividing the inked box evenly. The
 * routes share one layout, in which odd rows sit half a module further on and hold one module
 * less. Mirrored pictures are walked from the right, so the bits come out unmirrored. MakeResult
 * then leads the outline back to the zone's image through the picture's transform.
 */
#include "matrix/maxicode/maxicode_module_sampling.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstdlib>
#include <utility>

#include "matrix/maxicode/maxicode_decoder.h"
#include "platform/base/mathutils.h"
#include "platform/imaging/ink.h"

namespace orvane::lvx {
namespace {

using matrixcore::BitMatrix;
using matrixcore::ResultPoint;
using matrixcore::maxicode::kColumns;
using matrixcore::maxicode::kRows;

// Odd rows have 29 modules: column 29 fails 29 + 1 < 30 there, while an even row keeps it.
bool HasModule(int column, int row) { return row % 2 == 0 || column + 1 < kColumns; }

OVRef<LVXSamplerResult> MakeResult(const OVRef<BitMatrix>& bits, const MaxiCodePicture& picture,
                                   const OVQuadPoints& corners, float moduleSize) {
    const auto points = MakeOVRefOfObject<OVArray<OVRef<ResultPoint>>>(4);
    const OVQuadPoints inZone = picture.MapToZone(corners);
    for (int i = 0; i < 4; ++i) (*points)[i] = MakeOVRefOfObject<ResultPoint>(inZone[i].x, inZone[i].y);
    const auto result = MakeOVRefOfObject<LVXSamplerResult>(bits, points);
    result->moduleSize_ = moduleSize;
    return result;
}

// Most of the nine pixels around it; the middle stands in for those outside.
bool IsDarkAround(const OVMatrix& binary, int x, int y) {
    // Read unchecked, so the caller has to pass a point inside the image. In a corner of the image
    // five neighbours are missing and the middle counts six times, which lets it decide alone.
    const uint8_t middle = binary.ptr(y)[x];
    int dark = 0;
    for (int dy = -1; dy <= 1; ++dy) {
        for (int dx = -1; dx <= 1; ++dx) {
            const OVPoint_<int> p(x + dx, y + dy);
            dark += (binary.isValidPoint(p) ? binary.ptr(p.y)[p.x] : middle) == kInk;
        }
    }
    return dark > 4;
}

// How clearly the modules differ from neighbours of the other colour, 0 to 100.
int ScoreContrast(const BitMatrix& bits, const OVMatrix& grey) {
    int sum = 0;
    for (int y = 0; y < kRows; ++y) {
        for (int x = 0; x < kColumns; ++x) {
            const bool isDark = bits.get(x, y);
            int others = 0, count = 0;
            for (int ny = std::max(y - 1, 0); ny <= std::min(y + 1, kRows - 1); ++ny) {
                for (int nx = std::max(x - 1, 0); nx <= std::min(x + 1, kColumns - 1); ++nx) {
                    if (bits.get(nx, ny) == isDark) continue;
                    others += grey.ptr(ny)[nx];
                    ++count;
                }
            }
            // Without a neighbour of the other colour the module counts as fully clear, and the
            // division below can't meet a zero count.
            if (count == 0) {
                sum += 100;
                continue;
            }
            // Positive when a dark module is darker, or a light one lighter, than the mean of its
            // opposites. A dark 40 among light 140 differs by 100 and earns 76 points; from 115 on
            // it earns the full 100.
            const int difference = (grey.ptr(y)[x] - others / count) * (isDark ? -1 : 1);
            if (difference > 0) sum += std::min(100, (difference * difference * 500) >> 16);
        }
    }
    return std::min(100, sum / (kRows * kColumns));
}

float GetInkShare(const OVMatrix& binary, int x0, int y0, int x1, int y1) {
    const int area = (y1 - y0) * (x1 - x0);
    // Two boundaries that coincide give an empty cell, which counts as light instead of dividing
    // by zero.
    if (area <= 0) return 0;
    int ink = 0;
    for (int y = std::max(y0, 0); y < std::min(y1, binary.GetRows()); ++y) {
        const uint8_t* row = binary.ptr(y);
        for (int x = std::max(x0 + 1, 0); x < std::min(x1, binary.GetCols()); ++x) ink += row[x] == kInk;
    }
    return static_cast<float>(ink) / area;
}

OVRect_<int> FindDarkBoundingBox(const OVMatrix& binary) {
    constexpr int kDark = 235;
    int left = binary.GetCols(), top = -1, right = -1, bottom = -1;
    for (int y = 0; y < binary.GetRows(); ++y) {
        const uint8_t *row = binary.ptr(y), *end = row + binary.GetCols();
        const uint8_t* first = std::find_if(row, end, [](uint8_t pixel) { return pixel > kDark; });
        if (first == end) continue;
        const uint8_t* last = end - 1;
        while (*last <= kDark) --last;
        if (top < 0) top = y;
        bottom = y;
        left = std::min(left, static_cast<int>(first - row));
        right = std::max(right, static_cast<int>(last - row));
    }
    // An image without ink yields its full area, so the caller still gets a box to divide up.
    if (top < 0) return {0, 0, binary.GetCols(), binary.GetRows()};
    return {left, top, right - left + 1, bottom - top + 1};
}

}  // namespace

bool IsSymbolFillingImage(const MaxiCodePicture& picture) {
    constexpr float kTolerance = 0.085f;
    const MaxiCodeOrientation& clusters = picture.orientation;
    const int width = picture.binary->GetCols(), height = picture.binary->GetRows();
    // Relative to the first value, which must be positive: with a negative one the quotient could
    // not exceed zero and would pass. The return below tests for that first.
    const auto agrees = [](float a, float b) { return std::abs(a - b) / a < kTolerance; };
    return std::all_of(clusters.ranking.begin(), clusters.ranking.begin() + 4, [&](int cluster) {
        const OVPoint_<int>& module = kClusterAnchors[cluster];
        const OVPoint_<int>& point = clusters.points[cluster];
        const int x = clusters.mirrored ? width - point.x : point.x;
        // Each side of the cluster gives its own pitch, the distance to the edge over the modules
        // that should lie between. At x = 95 in 300 pixels, column 9 gives 95 / 9.5 = 10 before
        // and 205 / 20.5 = 10 behind; a margin on one side would pull the two apart.
        const float before = x / (module.x + 0.5f), behind = (width - x) / (kColumns - module.x - 0.5f);
        const float above = point.y / (module.y + 0.5f), below = (height - point.y) / (kRows - module.y - 0.5f);
        return before > 0 && above > 0 && agrees(before, behind) && agrees(above, below) &&
               agrees(before, picture.pitch.x) && agrees(above, picture.pitch.y);
    });
}

OVRef<LVXSamplerResult> SampleAlongGridLines(const MaxiCodePicture& picture, const MaxiCodeGrid& grid,
                                             OVRef<OVMatrix>& moduleGrey) {
    std::vector<int> columns[2] = {grid.evenColumns, grid.oddColumns};
    // Taken before the lists are reversed, so left stays the smaller one. The lists are read
    // without checks; SampleAround asks grid.IsComplete() first.
    const int left = columns[0].front(), right = columns[0].back(), top = grid.rows.front(), bottom = grid.rows.back();
    if (picture.orientation.mirrored) {
        for (std::vector<int>& lines : columns) std::reverse(lines.begin(), lines.end());
    }
    const OVMatrix &binary = *picture.binary, &grey = *picture.grey;
    if (!moduleGrey || moduleGrey->GetRows() < kRows || moduleGrey->GetCols() < kColumns) {
        moduleGrey = MakeOVRefOfObject<OVMatrix>(kRows, kColumns, grey.type());
    }

    // With 33 entries a row is sampled along one line of pixels, as y1 becomes y0 + 1; with 34 it
    // spans the gap to the next boundary.
    const bool areMiddles = grid.rows.size() == kRows;
    const auto bits = MakeOVRefOfObject<BitMatrix>(kColumns, kRows);
    for (int row = 0; row < kRows; ++row) {
        const std::vector<int>& lines = columns[row % 2];
        const int y0 = grid.rows[row], y1 = areMiddles ? y0 + 1 : grid.rows[row + 1];
        uint8_t* values = moduleGrey->ptr(row);
        for (int column = 0; column < kColumns; ++column) {
            values[column] = 0;
            if (!HasModule(column, row)) continue;
            // Reversed lines descend, so the pair is sorted to keep the cell's width positive in a
            // mirrored picture too.
            const auto [x0, x1] = std::minmax({lines[column], lines[column + 1]});
            values[column] =
                grey.ptr(std::min((y0 + y1) / 2, grey.GetRows() - 1))[std::min((x0 + x1) / 2, grey.GetCols() - 1)];
            if (GetInkShare(binary, x0, y0, x1, y1) > 0.5f) bits->set(column, row);
        }
    }
    const OVRef<LVXSamplerResult> result =
        MakeResult(bits, picture, {{{left, top}, {right, top}, {right, bottom}, {left, bottom}}}, picture.pitch.x);
    result->SetConfidence(ScoreContrast(*bits, *moduleGrey));
    return result;
}

OVRef<LVXSamplerResult> SampleFromClusterGrid(const MaxiCodePicture& picture, bool& leavesImage) {
    const int best = picture.orientation.ranking[0];
    const OVPoint_<int>& anchor = picture.orientation.points[best];
    const OVPoint_<int>& module = kClusterAnchors[best];
    const float pitchX = picture.pitch.x, pitchY = picture.pitch.y;
    const int sense = picture.orientation.mirrored ? -1 : 1;
    const OVMatrix& binary = *picture.binary;

    leavesImage = false;
    const auto bits = MakeOVRefOfObject<BitMatrix>(kColumns, kRows);
    for (int row = 0; row < kRows; ++row) {
        const int y = anchor.y + MathUtils::round((row - module.y) * pitchY);
        for (int column = 0; column < kColumns; ++column) {
            if (!HasModule(column, row)) continue;
            // Distance from the anchor in modules. Column 12 of an odd row is 3.5 from an anchor
            // in column 9, so at pitch 10 it lies 35 pixels to the right, or to the left when
            // mirrored.
            const float modules = column - module.x + (row % 2) * 0.5f;
            const int x = anchor.x + sense * MathUtils::round(modules * pitchX);
            if (!binary.isValidPoint({x, y})) {
                leavesImage = true;
            } else if (IsDarkAround(binary, x, y)) {
                bits->set(column, row);
            }
        }
    }

    const auto xOf = [&](int column) {
        // Half a pitch before the middle of a column is its edge, and column 30, one past the
        // last, gives the far side: 5 and 305 for an anchor at 100 in column 9 with pitch 10.
        // Mirroring swaps the two sides, hence the sorting below.
        return MathUtils::truncate(anchor.x + sense * (MathUtils::round((column - module.x) * pitchX) - pitchX / 2));
    };
    const auto yOf = [&](int row) {
        return MathUtils::truncate(MathUtils::round((row - module.y) * pitchY) + anchor.y - pitchY / 2);
    };
    const auto [left, right] = std::minmax({xOf(0), xOf(kColumns)});
    const int top = yOf(0), bottom = yOf(kRows);
    return MakeResult(bits, picture, {{{left, top}, {right, top}, {right, bottom}, {left, bottom}}}, pitchY);
}

OVRef<LVXSamplerResult> SampleWholeSymbol(const MaxiCodePicture& picture) {
    const OVMatrix& binary = *picture.binary;
    const OVRect_<int> box = FindDarkBoundingBox(binary);
    const int right = box.x + box.width - 1, bottom = box.y + box.height - 1;
    const auto bits = MakeOVRefOfObject<BitMatrix>(kColumns, kRows);
    for (int row = 0; row < kRows; ++row) {
        const int y = box.y + (row * box.height + box.height / 2) / kRows;
        for (int column = 0; column < kColumns; ++column) {
            // Multiplies before dividing, so rounding doesn't add up over the columns. In a box
            // 300 wide, column 0 is read at offset 5 in even rows and at 10 in odd ones, column 29
            // of an even row at 295.
            const int offset = (column * box.width + (row % 2) * box.width / 2 + box.width / 2) / kColumns;
            const int x = picture.orientation.mirrored ? right - offset : box.x + offset;
            if (HasModule(column, row) && binary.isValidPoint({x, y}) && IsDarkAround(binary, x, y)) {
                bits->set(column, row);
            }
        }
    }
    return MakeResult(bits, picture, {{{box.x, box.y}, {right, box.y}, {right, bottom}, {box.x, bottom}}},
                      static_cast<float>(box.height) / kRows);
}

}  // namespace orvane::lvx
