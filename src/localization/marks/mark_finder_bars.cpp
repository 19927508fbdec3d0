/*
 * Finds solid bars in a zone, the rows of dots that have run together into one contour, and puts
 * single marks in their place so that the grid has its missing points. SplitFinderBarsIntoMarks
 * sorts contours by the zone's two directions with BarRange and IsDense, corrects the pitch from
 * the bars' lengths, and then walks along each bar. New marks go into the size class, the spatial
 * index and the caller's entries alike, which must agree on the numbering. The zone's pitches and
 * grid score may change on the way.
 */
#include "localization/marks/mark_finder_bars.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <numbers>

#include "localization/shapes/bar_line_geometry.h"
#include "platform/base/angles.h"

namespace orvane::lvx {
namespace {

struct FinderBar {
    int angle, length;  // degrees; pixels without the last mark
    OVPoint_<float> start;
};

// What a bar along one direction of the grid looks like.
struct BarRange {
    // The thickness is the extent of a mark across the bar. At 0 degrees that is its height, at 90
    // its width, and in between a mix of both. Heights of 4 to 6 pixels allow a bar along 0
    // degrees to be 3 to 6 thick, as the lower limit is eased by one pixel but kept at 1 or more.
    BarRange(const MarkSizeClass& marks, int degrees, int markPitch, int otherPitch)
        : direction(degrees), pitch(markPitch), longest(10 * otherPitch) {
        const double sine = std::abs(std::sin(ToRadians(degrees))), cosine = std::abs(std::cos(ToRadians(degrees)));
        thinnest = static_cast<float>(std::max(1.0, marks.minWidth * sine + marks.minHeight * cosine - 1));
        thickest = static_cast<float>(marks.maxHeight * cosine + marks.maxWidth * sine);
    }
    bool HasDirectionAndThickness(const OVRotatedRect& bar) const {
        // Turns the rectangle's angle into that of its longer side.
        const float angle = bar.angle + (bar.width >= bar.height ? 180 : 90);
        const int difference = std::abs(static_cast<int>(angle - direction));
        const float thickness = std::min(bar.width, bar.height);
        // A bar has no front or back, so 179 degrees fits a direction of 2 degrees: the difference
        // of 177 is as good as 3.
        return (difference < 6 || difference > 174) && thickness >= thinnest && thickness <= thickest;
    }
    bool HasLength(const OVRotatedRect& bar, float tolerance) const {
        const auto [thickness, length] = std::minmax(bar.width, bar.height);
        // Room for two marks at least: with a pitch of 5 and a thickness of 5, 10 pixels less the
        // tolerance.
        return length >= pitch + thickness - tolerance && length <= longest;
    }

    int direction, pitch, longest;
    float thinnest, thickest;
};

// As dense as a row of dots that touch each other.
bool IsDense(const OVRotatedRect& bar, double area, int pitch) {
    // The area is measured against that of round dots, one a pitch. A bar of 25 by 5 pixels with
    // pitch 5 counts as 5 dots of together 98 pixels, so it needs about 93; a thin or ragged
    // contour has less.
    constexpr double kLeastDensity = 0.95;
    const auto [thickness, length] = std::minmax(bar.width, bar.height);
    const int dots = static_cast<int>((length - thickness) / std::max(pitch, 1) + 1);
    return area / (dots * std::numbers::pi * thickness * thickness / 4) >= kLeastDensity;
}

// The start is the middle of a short side, and the angle has to lead from there into the bar. This
// relies on the order of the corners: 1 and 2 bound a side of the rectangle's width, 0 and 1 one
// of its height. A rectangle 5 wide and 30 high at 0 degrees gives the angle 90 and the length 25.
FinderBar MakeBar(const OVRotatedRect& rect) {
    OVQuadPoints corners;
    GetRotatedRectVertices(rect, corners);
    const bool isUpright = rect.width <= rect.height;
    const OVPoint_<int>&a = corners[1], &b = corners[isUpright ? 2 : 0];
    return {static_cast<int>(isUpright ? rect.angle + 90 : rect.angle),
            static_cast<int>(std::abs(rect.height - rect.width)),
            {(a.x + b.x) * 0.5f, (a.y + b.y) * 0.5f}};
}

// Of which the bars' lengths are multiples.
int RefinePitch(const std::vector<FinderBar>& bars, int pitch, int leastPitch) {
    constexpr int kSearched = 5, kGoodScore = 10;
    const int count = static_cast<int>(bars.size());
    // Mean distance of the lengths from the nearest multiple, in percent of the candidate. Lengths
    // 24 and 30 give 0 for 6, but 36 for 7.
    const auto score = [&](int candidate) {
        int error = 0;
        for (const FinderBar& bar : bars) {
            const int rest = bar.length % candidate;
            error += std::min(rest, candidate - rest);
        }
        return static_cast<int>(error * 100.0f / candidate / count + 0.5f);
    };
    int best = pitch, bestScore = score(pitch + kSearched);
    // Goes downwards and stops at the first good score, as a divisor of the true pitch would fit
    // equally well. For lengths 24 and 30 and a pitch of 7, it starts from 12, improves at 11, 10
    // and 8, and ends with 6. The test against 1 keeps the candidate from reaching 0, by which the
    // lengths couldn't be divided.
    for (int candidate = pitch + kSearched; bestScore >= kGoodScore && candidate >= leastPitch && candidate > 1;) {
        const int next = score(--candidate);
        if (next >= bestScore) continue;
        best = candidate;
        bestScore = next;
    }
    return best;
}

}  // namespace

void SplitFinderBarsIntoMarks(MarkMatrixLocatorContext& context, MarkSizeClass& sizeClass, const IndexRegion& region,
                              std::vector<int>& entries, CodeAreaRefinedBounds& zone) {
    constexpr size_t kTooManyBars = 30, kFewestToRefine = 5, kMostToRefine = 10;
    const int markSize = sizeClass.GetPeakSize();
    const IndexRegion cells = ToFinestLevel(context.index, region);
    const BarRange ranges[2] = {{sizeClass, zone.directionA, zone.pitchA, zone.pitchB},
                                {sizeClass, zone.directionB, zone.pitchB, zone.pitchB}};
    const std::vector<ContourPoints>& contours = context.contourImage->GetContourSet();
    std::vector<FinderBar> bars[2];
    // The index is just read here; marks are inserted after the bars of both directions have been
    // gathered.
    for (int column = cells.firstColumn; column <= cells.lastColumn; ++column) {
        for (int row = cells.firstRow; row <= cells.lastRow; ++row) {
            for (int contour : context.index.GetCell(row, column).contours) {
                const ContourPoints& points = contours[contour];
                const int count = static_cast<int>(points.size());
                // A cheap test before the rectangle is computed: a mark size of 5 lets 20 to 2560
                // points pass.
                if (count < 4 * markSize || count > 512 * markSize) continue;
                const OVRotatedRect rect = CalcMinAreaRectOfPoints({points.begin(), points.end()});
                // At least twice as long as thick: 5 by 10 stays, 5 by 9 goes.
                if (2 * std::min(rect.width, rect.height) > std::max(rect.width, rect.height)) continue;
                const int direction = ranges[0].HasDirectionAndThickness(rect)   ? 0
                                      : ranges[1].HasDirectionAndThickness(rect) ? 1
                                                                                 : -1;
                // The direction's index doubles as the tolerance, 0 pixels for the first and 1 for
                // the second.
                if (direction < 0 || !ranges[direction].HasLength(rect, static_cast<float>(direction))) continue;
                const double area = OVContour::CalcContourArea(points, false);
                if (IsDense(rect, area, ranges[direction].pitch)) bars[direction].push_back(MakeBar(rect));
            }
        }
    }

    const size_t entriesBefore = entries.size();
    const int side = context.index.GetBlockSide();
    // The region in pixels: columns 2 to 4 with cells of 16 give x = 32 and a width of 48.
    const OVRect_<int> box(cells.firstColumn * side, cells.firstRow * side,
                           (cells.lastColumn - cells.firstColumn + 1) * side,
                           (cells.lastRow - cells.firstRow + 1) * side);
    for (int direction : {0, 1}) {
        const std::vector<FinderBar>& found = bars[direction];
        // A reference, so a refined pitch is kept in the zone.
        int& pitch = direction == 0 ? zone.pitchA : zone.pitchB;
        if (found.size() >= kTooManyBars || pitch < 1) continue;
        if (found.size() >= kFewestToRefine && found.size() <= kMostToRefine) {
            pitch = RefinePitch(found, pitch, std::max(markSize, pitch / 2 + 1));
        }
        for (const FinderBar& bar : found) {
            const double dx = std::cos(ToRadians(bar.angle)), dy = std::sin(ToRadians(bar.angle));
            // As the length leaves out the last mark, the end is inclusive. A bar of 30 by 5
            // pixels has the length 25, and with pitch 5 gets 6 marks, at 2, 7, 12, 17, 22 and 27
            // pixels from its start.
            for (int i = 0; i <= bar.length / pitch; ++i) {
                const double distance = markSize / 2 + pitch * i;
                const OVPoint_<int> mark(static_cast<int>(bar.start.x + 0.5 + distance * dx),
                                         static_cast<int>(bar.start.y + 0.5 + distance * dy));
                if (mark.x < box.x || mark.x >= box.x + box.width || mark.y < box.y || mark.y >= box.y + box.height) {
                    continue;
                }
                // The number that the mark gets when it is appended below, so it has to be taken
                // before that.
                entries.push_back(static_cast<int>(sizeClass.marks.size()));
                context.index.InsertSelectedContourIntoSpatialIndex(entries.back(), mark);
                sizeClass.marks.push_back(mark);
            }
        }
    }
    const size_t added = entries.size() - entriesBefore;
    // Few additions confirm the grid, many would outweigh what it was found from. With 40 entries
    // before and 10 added, the score rises by 20, up to 100. The condition can't hold without
    // earlier entries, so the division is by more than zero.
    if (2 * added < entriesBefore) {
        zone.gridScore = std::min<int>(100, zone.gridScore + static_cast<int>(added * 100 / entries.size()));
    }
}

}  // namespace orvane::lvx
