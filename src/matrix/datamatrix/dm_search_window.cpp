/*
 * Places the four borders of the window in which a DataMatrix symbol is searched, starting from
 * its code area. For each side it scans lines from a margin inside the area to a margin outside.
 * The left and bottom sides are treated as solid bars and end where ink runs out; the top and
 * right sides are treated as timing patterns, whose regular runs also supply a module width for
 * placing the border. Rows and columns share one scanning code through strides.
 */
#include <algorithm>
#include <cmath>
#include <cstddef>

#include "matrix/datamatrix/dm_corner_detector.h"
#include "matrix/datamatrix/dm_run_helpers.h"
#include "platform/base/mathutils.h"
#include "platform/imaging/ink.h"

namespace orvane::lvx {
namespace {

// The image as lines that run along one side of the symbol: rows for top and bottom, columns for left and right.
struct SideLines {
    const uint8_t* first;
    // Byte steps. For rows the next line is a row's bytes away and the next pixel 1; for columns
    // the two are swapped, so the same loops read the image sideways.
    ptrdiff_t nextLine, nextPixel;
    const uint8_t* PixelAt(int line, int position) const { return first + line * nextLine + position * nextPixel; }
    uint8_t At(int line, int position) const { return *PixelAt(line, position); }
};

struct SideSearch {
    int from, until, step;     // lines, inside to outside; `until` is the last one
    int areaBorder;            // of the code area
    int begin, end;            // positions that lie in the code area
    int innerBegin, innerEnd;  // without the corners
    int quietLimit;            // fewer ink pixels make a quiet line

    bool IsBeyondArea(int line) const { return step < 0 ? line <= areaBorder : line >= areaBorder; }
};

struct LineRuns {
    int ink = 0;
    std::vector<int> runs;
};

// Counts the ink of a line and collects its runs, without those of the corners.
void MeasureLine(const SideLines& lines, const SideSearch& side, int line, LineRuns& out) {
    // A run is stored when its end is found, so one that reaches the end of the area is left out.
    // The first stored run may begin before innerBegin, and the last may end behind innerEnd if it
    // began between the two. With inner limits 10 and 90, ink from 88 to 94 is stored at x = 95
    // with length 7.
    out.runs.clear();
    int runStart = side.begin, ink = 0;
    const uint8_t* place = lines.PixelAt(line, side.begin);
    uint8_t colour = *place;
    for (int x = side.begin; x <= side.end; ++x, place += lines.nextPixel) {
        const uint8_t pixel = *place;
        ink += pixel == kInk;
        if (pixel == colour) continue;
        colour = pixel;
        const bool isInner = x > side.innerBegin && x <= side.innerEnd;
        const bool isLast = x > side.innerEnd && runStart >= side.innerBegin && runStart <= side.innerEnd;
        if (isInner || isLast) out.runs.push_back(x - runStart);
        runStart = x;
    }
    out.ink = ink;
}

// Just outside the last line with regular modules, or the quiet line where there is none.
int FindTimingBorder(const SideLines& lines, const SideSearch& side, int shortRunLimit, int lastLine) {
    float moduleWidth = 0;
    // A lastRegular of 0 stands for no regular line so far.
    int lastRegular = 0, border = side.areaBorder;
    const auto borderBehindModules = [&] {
        return MathUtils::truncate(
            std::clamp(float(lastRegular) + float(side.step) * moduleWidth / 3, 0.0f, float(lastLine)));
    };
    LineRuns measured;
    bool wasQuiet = false, metQuiet = false;
    for (int line = side.from; side.step < 0 ? line >= side.until : line <= side.until; line += side.step) {
        MeasureLine(lines, side, line, measured);
        // The first stored run covers innerBegin, so the pixel there gives its colour.
        // `moduleWidth` goes in as well as out: it is 0 until a line proves regular, so no specks
        // are merged before that, and later lines use the width found last.
        if (IsRegularTimingRuns(measured.runs, lines.At(line, side.innerBegin), shortRunLimit, moduleWidth)) {
            lastRegular = line;
        }
        const bool isQuiet = measured.ink < side.quietLimit;
        // Just the first line of a quiet stretch counts. Inside the code area it is provisional,
        // since a later stretch further out replaces it; at or past the area's border it ends the
        // search.
        if (isQuiet && !wasQuiet) {
            metQuiet = true;
            // A gap of more than a module means that irregular lines lay between, so the modules
            // give a better border than the quiet line.
            const bool isFar = lastRegular > 0 && float(std::abs(line - lastRegular)) > moduleWidth;
            border = isFar ? borderBehindModules() : line;
            if (side.IsBeyondArea(line)) return border;
        }
        wasQuiet = isQuiet;
    }
    return !metQuiet && lastRegular > 0 ? borderBehindModules() : border;
}

// The first line outside the solid bar. Once that has been met, more specks are overlooked.
int FindSolidBorder(const SideLines& lines, const SideSearch& side, int limitBehindBar) {
    // A line that is more than 90 percent ink is taken for the bar. Before one is met the lower
    // limit applies, so sparse lines inside the symbol are less easily mistaken for its outside.
    const float barInk = 0.9f * float(side.end - side.begin);
    int border = side.areaBorder, quietLimit = side.quietLimit;
    bool wasQuiet = false;
    for (int line = side.from; side.step < 0 ? line >= side.until : line <= side.until; line += side.step) {
        int ink = 0;
        for (int x = side.begin; x <= side.end; ++x) ink += lines.At(line, x) == kInk;
        if (float(ink) > barInk) quietLimit = limitBehindBar;
        const bool isQuiet = ink < quietLimit;
        if (isQuiet && !wasQuiet) {
            border = line;
            if (side.IsBeyondArea(line)) return border;
        }
        wasQuiet = isQuiet;
    }
    return border;
}

}  // namespace

DataMatrixSearchWindow FindDataMatrixSearchWindow(const DMSampler& sampler, int margin, const LVX_CodeArea& codeArea) {
    const OVMatrix& image = *sampler.image_;
    const int lastColumn = image.GetCols() - 1, lastRow = image.GetRows() - 1;
    const OVQuadPoints& p = codeArea.GetVertices();
    const int top = std::clamp((p[0].y + p[1].y) / 2, 0, lastRow), bottom = std::clamp(p[2].y, 0, lastRow);
    const int left = std::clamp((p[0].x + p[3].x) / 2, 0, lastColumn);
    const int right = std::clamp((p[1].x + p[2].x) / 2, 0, lastColumn);
    // Without any extent there is nothing to scan, so the borders are returned as they are.
    if (left >= right || top >= bottom) return {left, right, top, bottom};

    // The scans start this far inside the area, and the same positions cut the corners off the
    // runs of the crossing sides.
    const int leftIn = std::min(left + margin, lastColumn), rightIn = std::max(right - margin, 0);
    const int topIn = std::min(top + margin, lastRow), bottomIn = std::max(bottom - margin, 0);
    const int quietLimit = MathUtils::truncate(std::max(codeArea.moduleSize, 5.0f));
    // An area 100 pixels high gives 30 for the left side. The row limit below is doubled after
    // truncation: a width of 100 gives 15 and so 30, and it is at least 8.
    const int columnLimit = MathUtils::truncate(std::max(0.3f * float(bottom - top) + 0.5f, 4.0f));
    const int rowLimit = 2 * MathUtils::truncate(std::max(0.15f * float(right - left) + 0.5f, 4.0f));

    const ptrdiff_t rowBytes = ptrdiff_t(image.GetStep());
    const SideLines rows{image.ptr(0), rowBytes, 1}, columns{image.ptr(0), 1, rowBytes};
    const SideSearch above{topIn, std::max(top - margin, 0), -1, top, left, right, leftIn, rightIn, quietLimit};
    const SideSearch below{bottomIn,  std::min(bottom + margin, lastRow), 1, bottom, left, right, leftIn, rightIn,
                           quietLimit};
    const SideSearch before{leftIn, std::max(left - margin, 0), -1, left, top, bottom, topIn, bottomIn, quietLimit};
    const SideSearch behind{rightIn,   std::min(right + margin, lastColumn), 1, right, top, bottom, topIn, bottomIn,
                            quietLimit};
    // The order is left, right, top, bottom, as in the early return above.
    return {FindSolidBorder(columns, before, columnLimit),
            FindTimingBorder(columns, behind, sampler.shortRunLimit, lastColumn),
            FindTimingBorder(rows, above, sampler.shortRunLimit, lastRow), FindSolidBorder(rows, below, rowLimit)};
}

// Merging alters the caller's runs, even when the line is then refused. `moduleWidth` changes only
// on success.
bool IsRegularTimingRuns(std::vector<int>& runs, uint8_t firstColour, int shortRunLimit, float& moduleWidth) {
    MergeShortRuns(runs, shortRunLimit, moduleWidth, &firstColour);
    const size_t count = runs.size(), firstDark = firstColour == kInk ? 0 : 1;
    // Rounds up when the line starts dark: 7 runs from ink hold 4 dark ones, 7 from paper hold 3.
    // At least four dark runs also imply three light ones, so neither mean below divides by zero.
    const size_t darkCount = (count + 1 - firstDark) / 2;
    if (darkCount < 4) return false;

    float sums[2] = {};  // of the runs with even and odd numbers
    for (size_t i = 0; i < count; ++i) sums[i % 2] += float(runs[i]);
    const float meanDark = sums[firstDark] / float(darkCount),
                meanLight = sums[1 - firstDark] / float(count - darkCount);
    const float longest = 3 * (sums[0] + sums[1]) / float(count);
    if (float(runs.front()) > longest || float(runs.back()) > longest) return false;

    const auto lies = [](int run, float mean, float tolerance) {
        // For a mean of 8 and a tolerance of 0.3, runs from 5 to 10 pass.
        return run >= int((1 - tolerance) * mean) && run <= int((1 + tolerance) * mean + 0.5f);
    };
    for (size_t i = 0; i < count; ++i) {
        const bool isDark = i % 2 == firstDark, isOuter = i == 0 || i + 1 == count;
        // Light runs at either end may reach into the corner or the margin, so just the limit on
        // the longest run applies to them. Dark runs are checked wherever they stand.
        if (isDark ? !lies(runs[i], meanDark, 0.3f) : !isOuter && !lies(runs[i], meanLight, 0.4f)) return false;
    }
    moduleWidth = meanDark;
    return true;
}

}  // namespace orvane::lvx
