/*
 * Redraws bars of the block image between straight edges that were found in the other images.
 * RepairBarEdges walks over the ink runs on the middle row, gets slant and edge lines for each,
 * and passes the pairs to PlaceEdges, which settles colours and positions, and to RedrawBetween,
 * which divides the space into bars and spaces and paints them. Painting works in place, so its
 * order matters. Small modules may be widened at the end, and the image reference is dropped if
 * too much was painted.
 */
#include "decode/modes/bar_edge_repair.h"

#include <algorithm>
#include <cstdlib>

#include "decode/modes/bar_edge_lines.h"
#include "platform/imaging/ink.h"

namespace orvane::lvx {
namespace {

// A third answer beside ink and paper, so it must equal neither.
constexpr uint8_t kUnclear = 100;

using Line = OV_LineSegmentEnhanced;

bool IsInside(const OVMatrix& image, const OVPoint_<int>& point) {
    return point.x >= 0 && point.x < image.GetCols() && point.y >= 0 && point.y < image.GetRows();
}

// The line's middle third, about 16 of its pixels.
std::vector<OVPoint_<int>> SampleMiddle(Line line) {
    line.StretchLength(LSPA_MIDDLE, -0.6667, LSLTM_FRACTION);
    // Rounded down to a multiple of 16: a line of 100 pixels leaves a third of 33, so 32, which is
    // sampled at every second pixel.
    const int length = line.GetPixelLength() & ~15;
    std::vector<OVPoint_<int>> points;
    line.Pixelate(points, 0, length > 16 ? std::max(1, length >> 4) : 1);
    return points;
}

// On which side of the pixel the other colour is nearer: -1 left, 1 right, 0 neither.
int SideOfOtherColour(const uint8_t* pixels, int columns, int x, int range) {
    // The left side is tried first at each distance and reaches one pixel further: a range of 10
    // looks 6 to the left and 5 to the right.
    const int half = range >> 1;
    for (int distance = 1; distance <= half + 1; ++distance) {
        if (x - distance >= 0 && pixels[x - distance] != pixels[x]) return -1;
        if (distance <= half && x + distance < columns && pixels[x + distance] != pixels[x]) return 1;
    }
    return 0;
}

// The colour outside of an edge: paper, ink, or unclear.
uint8_t ClassifyEdgeColour(const OVMatrix& image, const Line& line, int range, bool isRightEdge) {
    int paperOutside = 0, inkOutside = 0;
    const auto points = SampleMiddle(line);
    for (const OVPoint_<int>& point : points) {
        if (!IsInside(image, point)) continue;
        const uint8_t* pixels = image.ptr(point.y);
        // For a left edge, paper lies outside if an ink pixel has paper on its left or a paper
        // pixel has ink on its right. A right edge is the mirror image, hence the swap below.
        const int side = SideOfOtherColour(pixels, image.GetCols(), point.x, range);
        if (side == 0) continue;
        ((pixels[point.x] == kInk) == (side < 0) ? paperOutside : inkOutside) += 1;
    }
    if (isRightEdge) std::swap(paperOutside, inkOutside);
    // Fewer than half of the samples on one side decide nothing; of 16, 8 are enough.
    if (points.size() / 2.0 > std::max(paperOutside, inkOutside)) return kUnclear;
    return paperOutside > inkOutside ? kPaper : kInk;
}

// What most of a module beside the line shows.
uint8_t BandColourBesideLine(const OVMatrix& image, Line line, int width, bool isRightEdge) {
    const int step = width < 8 ? 1 : width >> 3;
    const int outwards = isRightEdge ? LSTD_LEFT : LSTD_RIGHT, back = isRightEdge ? LSTD_RIGHT : LSTD_LEFT;
    // Begins at the far side of the band and steps back towards the edge. A width of 16 gives 8
    // passes of 2 pixels.
    line.TranslateBasedOnDirection(outwards, width - (isRightEdge ? 1 : 0));
    int samples = 0, paper = 0;
    for (int pass = 0; pass < width / step; ++pass) {
        if (pass > 0) line.TranslateBasedOnDirection(back, step);
        for (const OVPoint_<int>& point : SampleMiddle(line)) {
            ++samples;
            // Samples outside the image count as paper, and a tie goes to paper as well.
            paper += !IsInside(image, point) || image.ptr(point.y)[point.x] == kPaper;
        }
    }
    return samples / 2.0 > paper ? kInk : kPaper;
}

double ShareOfColour(const OVMatrix& image, const Line& line, uint8_t colour) {
    std::vector<OVPoint_<int>> points;
    line.Pixelate(points);
    if (points.empty()) return 0;
    const auto hits = std::count_if(points.begin(), points.end(), [&](const OVPoint_<int>& point) {
        // Points outside the image are never hits but still lower the share.
        return IsInside(image, point) && image.ptr(point.y)[point.x] == colour;
    });
    return double(hits) / points.size();
}

// Moves the line to where the colour begins. True when it lies there.
bool SlideLineToColour(const OVMatrix& image, Line& line, uint8_t colour, int width, bool rightwards) {
    constexpr double kEnough = 0.35, kLeast = 0.1, kNone = 0.01;
    double share = ShareOfColour(image, line, colour);
    if (share > kEnough) return true;
    const int step = width < 4 ? 1 : width >> 2;
    // A module of 10 is searched in 5 steps of 2 pixels, a module of 5 in 3 steps of 1.
    int steps = std::max(2, static_cast<int>(width * (width < 6 ? 0.6 : 1.0) / step));
    const int mostSteps = std::max(2, 2 * width / step);
    Line moved = line;
    // A new place must show more than 10% of the colour and beat the best so far. If none does,
    // the line stays where it was.
    double best = std::max(share, kLeast);
    bool isFound = false;
    for (int i = 0; i < steps; ++i) {
        // While there is practically no paper, the search goes on, up to about two modules.
        if (colour == kPaper && share < kNone) steps = std::min(steps + 1, mostSteps);
        ShiftLineX(moved, rightwards ? step : -step);
        if (!IsInside(image, moved.GetStartPoint()) || !IsInside(image, moved.GetEndPoint())) break;
        share = ShareOfColour(image, moved, colour);
        if (share <= best) continue;
        best = share;
        line = moved;
        isFound = true;
        if (share > kEnough) break;
    }
    return isFound;
}

// A band of so many pixels right of the line.
void PaintAlongLine(OVMatrix& image, Line line, int width, uint8_t colour) {
    const int left = std::min(line.GetStartPoint().x, line.GetEndPoint().x);
    const int right = std::max(line.GetStartPoint().x, line.GetEndPoint().x);
    // Skips the whole band if it would reach the last column: with 100 columns and a width of 5, a
    // line ending at 94 is painted and one at 95 isn't. This also keeps the fill within the row.
    if (width < 1 || left < 0 || right + width >= image.GetCols()) return;
    ClampLineToWidth(line, image.GetCols());
    std::vector<OVPoint_<int>> points;
    line.Pixelate(points);
    for (const OVPoint_<int>& point : points) {
        if (IsInside(image, point)) std::fill_n(image.ptr(point.y) + point.x, width, colour);
    }
}

// One pair of edges and what is painted between them.
struct Redrawing {
    Line left, right;
    uint8_t leftColour = kPaper, rightColour = kPaper;  // outside
    int start = 0, end = 0;                             // on the middle row, both within
    int Span() const { return end - start + 1; }
};

// The edge itself is asked first; the band beside it decides only when that is unclear.
uint8_t ColourOutside(const OVMatrix& block, const Line& line, int moduleWidth, bool isRightEdge) {
    const uint8_t colour = ClassifyEdgeColour(block, line, moduleWidth, isRightEdge);
    return colour == kUnclear ? BandColourBesideLine(block, line, moduleWidth, isRightEdge) : colour;
}

Redrawing PlaceEdges(const OVMatrix& block, const Line& left, const Line& right, int row, int moduleWidth,
                     bool slides) {
    Redrawing edges{left, right};
    edges.leftColour = ColourOutside(block, left, moduleWidth, false);
    edges.rightColour = ColourOutside(block, right, moduleWidth, true);
    // The element next to an edge has the opposite colour of what lies outside, and the lines
    // slide inwards until they meet it.
    const auto inner = [](uint8_t outer) { return outer == kPaper ? kInk : kPaper; };
    bool isRightMoved = false;
    if (slides) {
        SlideLineToColour(block, edges.left, inner(edges.leftColour), moduleWidth, true);
        isRightMoved = SlideLineToColour(block, edges.right, inner(edges.rightColour), moduleWidth, false);
    }
    edges.start = RoundHalfUp(edges.left.CalcX(row));
    // A right line as fitted lies just behind the element, hence the 1. After sliding it stands on
    // the element's last pixel.
    edges.end = RoundHalfUp(edges.right.CalcX(row)) - (isRightMoved ? 0 : 1);
    return edges;
}

// Bars and spaces alternate from the colour on one side to that on the other.
int CountModules(const Redrawing& edges, double ratio) {
    const int count = RoundHalfUp(ratio);
    // Equal colours on both sides need an odd count, different ones an even count. Between paper
    // and paper, a ratio of 2.3 rounds to 2 and becomes 3, while 1.7 also rounds to 2 but becomes
    // 1.
    const bool needsOdd = edges.leftColour == edges.rightColour;
    if ((count % 2 != 0) == needsOdd) return count;
    return count <= ratio ? count + 1 : count - 1;
}

int RedrawBetween(OVMatrix& block, Redrawing edges, const ThresholdStatistics& statistics, int moduleWidth,
                  const RunEdges& measured) {
    const int columns = block.GetCols(), span = edges.Span();
    const bool hasElementWidth = measured.elementWidth >= 1;
    const int count = CountModules(edges, hasElementWidth ? 1.0 : double(span) / moduleWidth);
    if (count < 1 || span < 1) return 0;

    // Near the image border with paper outside, the edge on that side is the less certain one. The
    // opposite edge then stays fixed and takes no part of the spare pixels.
    const bool isAtLeft = edges.leftColour == kPaper && (edges.start <= moduleWidth || edges.start < columns >> 3);
    const bool isAtRight = edges.rightColour == kPaper &&
                           (edges.end >= columns - moduleWidth - 1 || edges.end >= columns - (columns >> 3));
    int width = moduleWidth;
    if (count > 1) {
        width = span / count;
        // With a module of 6, a span of 23 and 4 elements, 23 / 4 gives 5 with 3 left over, half a
        // module, so the width becomes 6.
        if (width < moduleWidth && span % count >= 0.5 * moduleWidth) ++width;
    }
    if ((count > 1 || hasElementWidth) && !isAtRight) {
        // Negative when the width was rounded up; the start then moves left.
        const int spare = span - width * count;
        ShiftLineX(edges.left, isAtLeft ? spare : spare >> 1);
    }

    // Edges were measured on the inner rows, but painting covers the outer ones.
    Line start = SpanRows(edges.left, statistics.outerTop, statistics.outerBottom);
    if (count == 1 && measured.elementWidth > 0 && measured.elementWidth < moduleWidth) {
        // Clears the place first, as the bar is thinner than a module. With a module of 10 and a
        // width of 7, it then starts 2 pixels further in.
        PaintAlongLine(block, start, moduleWidth + 1, edges.leftColour);
        ShiftLineX(start, static_cast<int>(moduleWidth - measured.elementWidth + 1) >> 1);
        width = static_cast<int>(measured.elementWidth);
    }
    int barWidth = width, spaceWidth = width;
    if (measured.thinWidth > 0 && edges.leftColour == kInk && count > 1) {
        // The series starts with a space here, so bars are the smaller half. A span of 31 with 3
        // elements and a thin width of 3 gives spaces of 14 around a bar of 3.
        const int bars = count >> 1;
        barWidth = static_cast<int>(measured.thinWidth);
        spaceWidth = RoundHalfUp((span - bars * measured.thinWidth) / (count - bars));
    }
    bool isBar = edges.leftColour == kPaper;
    for (int i = 0; i < count; ++i, isBar = !isBar) {
        const int band = isBar ? barWidth : spaceWidth;
        PaintAlongLine(block, start, band, isBar ? kInk : kPaper);
        ShiftLineX(start, band);
    }
    return count;
}

int RedrawBarsBetweenLines(OVMatrix& block, const RunEdges& edges, const ThresholdStatistics& statistics, int row,
                           int moduleWidth) {
    constexpr int kLeastLength = 4;
    int painted = 0;
    for (size_t i = 0; i + 1 < edges.lines.size(); i += 2) {
        const Line &left = edges.lines[i], &right = edges.lines[i + 1];
        if (std::min(left.GetPixelLength(), right.GetPixelLength()) < kLeastLength) continue;
        // Lines slide only if no element width was measured, that is, for wide runs.
        const Redrawing placed = PlaceEdges(block, left, right, row, moduleWidth, edges.elementWidth == 0);
        painted += RedrawBetween(block, placed, statistics, moduleWidth, edges);
    }
    return painted;
}

// Calls `use` for every bar run on the row. A single pixel that its neighbours above and below don't share ends none.
template <class Use>
void ForEachBarRun(const OVMatrix& image, int row, bool needsNeighbours, const Use& use) {
    // Both neighbouring rows are read below, so the first and the last row are left out.
    if (row < 1 || row + 1 >= image.GetRows()) return;
    const uint8_t *pixels = image.ptr(row), *above = image.ptr(row - 1), *below = image.ptr(row + 1);
    const auto alikeAt = [&](int x) { return (above[x] == pixels[x]) + (below[x] == pixels[x]); };
    uint8_t colour = pixels[0];
    int start = 0;
    // Stops one column early because the next pixel may be looked at. Ink that lasts to the right
    // border isn't reported, since no change of colour closes it.
    for (int x = 1; x + 1 < image.GetCols(); ++x) {
        if (pixels[x] == colour) continue;
        const int alike = alikeAt(x);
        if (needsNeighbours && (alike == 0 || (alike == 1 && alikeAt(x + 1) == 0))) continue;
        if (colour == kInk) use(BarRun{row, start, x});
        colour = pixels[x];
        start = x;
    }
}

// Thin bars of small modules grow by half a module on either side.
void WidenBarRuns(OVMatrix& block, const OVMatrix& high, const ThresholdStatistics& statistics, double module,
                  int middleRow) {
    // With a width of 3, a bar on columns 50 to 52 is painted from 49 to 51 and from 52 to 53, so
    // it grows by one pixel on each side.
    const int width = RoundHalfUp(module), half = width >> 1;
    ForEachBarRun(high, middleRow, false, [&](const BarRun& run) {
        const int angle = EstimateBarEdgeAngle(high, statistics, run.row, run.end - 1, width);
        if (!IsBarUpright(angle)) return;
        EdgeLines lines = FindRunGapLines(block, statistics, run, width, angle);
        if (lines.size() != 2) return;
        ShiftLineX(lines[0], -half);
        ShiftLineX(lines[1], -1);
        const int top = statistics.outerTop, bottom = statistics.outerBottom;
        PaintAlongLine(block, SpanRows(lines[0], top, bottom), width, kInk);
        PaintAlongLine(block, SpanRows(lines[1], top, bottom), half + 1, kInk);
    });
}

}  // namespace

void RepairBarEdges(const OVMatrix& grey, OVRef<OVMatrix>& blockImage, const OVMatrix& lowThresholdImage,
                    const OVMatrix& highThresholdImage, const LVX_CodeArea& area,
                    const ThresholdStatistics& statistics) {
    constexpr int kLeastHeight = 11, kMostPainted = 31;
    constexpr double kSmallModule = 4;
    const double module = area.moduleSize;
    // Written as a negation so that a module size that is not a number also returns here, with the
    // image unchanged.
    if (!(module >= 1) || statistics.innerBottom - statistics.innerTop < kLeastHeight) return;

    const int width = static_cast<int>(module + (statistics.flag ? 0.5 : 0.3));
    // For a module of 5, runs of 3 to 7 pixels are treated as narrow and those from 12 as wide.
    // Lengths between are left alone.
    const int wide = RoundHalfUp(2.4 * module), upper = std::min(width + 2, wide);
    const int lower = static_cast<int>(std::max(0.6 * module, 2.0));
    const int row = (statistics.innerTop + statistics.innerBottom) >> 1;
    OVMatrix& block = *blockImage;
    // Holds the block image by reference, so later runs are measured on what earlier ones have
    // painted. The runs themselves come from the high-threshold image, which isn't changed.
    const EdgeImages images{grey, lowThresholdImage, highThresholdImage, block, statistics};
    int painted = 0;
    ForEachBarRun(highThresholdImage, row, true, [&](const BarRun& run) {
        const bool isWide = run.Length() >= wide;
        if ((!isWide && (run.Length() < lower || run.Length() > upper)) || run.start < width) return;
        const int angle = EstimateBarEdgeAngle(highThresholdImage, statistics, row, run.end - 1, RoundHalfUp(module));
        // Also turns away the -1 of an unknown slant.
        if (!IsBarUpright(angle)) return;
        painted += RedrawBarsBetweenLines(block, AnalyseRunAcrossRows(images, run, width, angle, isWide), statistics,
                                          row, width);
    });
    if (statistics.flag && module < kSmallModule) WidenBarRuns(block, highThresholdImage, statistics, module, row);
    // Callers have to check for null afterwards. This must stay the last step, because the block
    // reference above depends on the image.
    if (painted > kMostPainted) blockImage = nullptr;
}

}  // namespace orvane::lvx
