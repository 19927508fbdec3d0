/*
 * Puts contour lines that continue each other across small gaps together into longer lines. Two
 * grids, one of line starts and one of line ends, yield the candidates near the open ends of a
 * growing chain of parts. Chains are seeded with the longest lines first, and a flag for each
 * input line keeps it from being used twice. A chain of one part comes out as a copy of its input
 * line, a longer one as a new line between the outer ends of its first and last part.
 */
#include <algorithm>
#include <cmath>
#include <cstdint>
#include <numeric>

#include "platform/imaging/contour_line_finder.h"

namespace orvane {
namespace {

using Point = OVPoint_<int>;

double Length(const OV_ContourLine& line) { return line.GetStartPoint().DistanceTo(line.GetEndPoint()); }

// Finds line ends near a point: one list of lines for each cell of a few pixels.
class LineEndGrid {
public:
    // The lists are linked through indices: mFirst holds the head for each cell, mNext the line
    // that follows, and -1 ends a list. `reach` divides, so it must be above zero.
    LineEndGrid(const std::vector<OV_ContourLine>& lines, int vertex, int width, int height, int reach)
        : mReach(reach),
          mColumns(width / reach + 1),
          mRows(height / reach + 1),
          mFirst(static_cast<size_t>(mColumns) * mRows, -1),
          mNext(lines.size(), -1) {
        // Runs backwards because a line is put at the head of its list; the lists then read in
        // rising order of line index.
        for (int32_t line = static_cast<int32_t>(lines.size()) - 1; line >= 0; --line) {
            const Point& p = lines[line].GetVertex(vertex);
            // A vertex outside the image has no cell, so its line is not found as a neighbour
            // through this grid.
            if (p.x < 0 || p.y < 0 || p.x >= width || p.y >= height) continue;
            int32_t& first = mFirst[static_cast<size_t>(p.y / reach) * mColumns + p.x / reach];
            mNext[line] = first;
            first = line;
        }
    }

    // Reads the cell of p and the cells around it, which hold the vertices within mReach pixels.
    // Farther ones turn up too, so the visitor must check the distance: with a reach of 6, x = 17
    // lies in column 2, and columns 1 to 3 cover x from 6 to 23.
    template <class Visit>
    void VisitNear(const Point& p, const Visit& visit) const {
        const int column = p.x / mReach, row = p.y / mReach;
        for (int y = std::max(row - 1, 0); y <= std::min(row + 1, mRows - 1); ++y) {
            for (int x = std::max(column - 1, 0); x <= std::min(column + 1, mColumns - 1); ++x) {
                for (int32_t line = mFirst[static_cast<size_t>(y) * mColumns + x]; line >= 0; line = mNext[line]) {
                    visit(line);
                }
            }
        }
    }

private:
    int mReach, mColumns, mRows;
    std::vector<int32_t> mFirst, mNext;
};

class LineJoiner {
public:
    // Lines and contours are kept by reference and must outlive the joiner. A widest gap of 0
    // still gets cells of one pixel, since the grids divide by their reach.
    LineJoiner(const std::vector<OV_ContourLine>& lines, const OVContourImgBase& contours, int widestGap)
        : mLines(lines),
          mContours(contours),
          mWidestGap(widestGap),
          mStarts(lines, 0, contours.GetWidth(), contours.GetHeight(), std::max(widestGap, 1)),
          mEnds(lines, 1, contours.GetWidth(), contours.GetHeight(), std::max(widestGap, 1)),
          mIsTaken(lines.size(), false) {}

    // Good for one call on an object, as the taken flags are not reset.
    std::vector<OV_ContourLine> Join() {
        std::vector<int32_t> order(mLines.size());
        std::iota(order.begin(), order.end(), 0);
        // Stable, so that lines of equal length are tried in their input order.
        std::stable_sort(order.begin(), order.end(),
                         [&](int32_t a, int32_t b) { return Length(mLines[a]) > Length(mLines[b]); });
        std::vector<OV_ContourLine> joined;
        joined.reserve(mLines.size());
        for (int32_t line : order) {
            if (mIsTaken[line]) continue;
            mIsTaken[line] = true;
            mParts.assign(1, line);
            // Grows the end until nothing fits, then tries the start. After a success there the
            // end gets another try, because a longer chain may admit a wider gap.
            while (Extend(true) || Extend(false)) {
            }
            joined.push_back(mParts.size() == 1 ? mLines[line] : MakeJoinedLine());
        }
        return joined;
    }

private:
    const Point& start() const { return mLines[mParts.front()].GetStartPoint(); }
    const Point& end() const { return mLines[mParts.back()].GetEndPoint(); }

    // Adds the nearest free line that continues the chain at one side. Starts are searched near
    // the chain's end and ends near its start, which keeps the parts in one sense.
    bool Extend(bool atEnd) {
        int32_t nearest = -1;
        double leastGap = mWidestGap;
        const Point& from = atEnd ? end() : start();
        (atEnd ? mStarts : mEnds).VisitNear(from, [&](int32_t line) {
            const double gap = from.DistanceTo(mLines[line].GetVertex(atEnd ? 0 : 1));
            // An equal gap passes only while nothing has been found: a gap of exactly mWidestGap
            // counts, and of two equally near lines the first one visited stays.
            if (mIsTaken[line] || gap > leastGap || (nearest >= 0 && gap == leastGap)) return;
            if (!Continues(line, atEnd, gap)) return;
            nearest = line;
            leastGap = gap;
        });
        if (nearest < 0) return false;
        mIsTaken[nearest] = true;
        mParts.insert(atEnd ? mParts.end() : mParts.begin(), nearest);
        return true;
    }

    // Whether the line goes on where the parts end. A gap as long as a piece is a light module between dark ones: the
    // side of a timing pattern must not become solid.
    bool Continues(int32_t line, bool atEnd, double gap) const {
        constexpr double kMaxTurn = 0.0524;  // sine of 3 degrees
        const OV_ContourLine& next = mLines[line];
        const double nextLength = Length(next), length = start().DistanceTo(end());
        // The shorter of the two sets the limit: a chain of 30 pixels and a line of 8 may be at
        // most 4 apart.
        if (gap > std::min(nextLength, length) / 2) return false;

        // The cross product is the sine of the turn times both lengths, so the limit is scaled by
        // them instead of dividing. A line without length has a dot product of 0 and is turned
        // down.
        const double x = double(end().x) - start().x, y = double(end().y) - start().y;
        const double nextX = double(next.GetEndPoint().x) - next.GetStartPoint().x;
        const double nextY = double(next.GetEndPoint().y) - next.GetStartPoint().y;
        // Lines in the same sense have their ink on the same side.
        if (x * nextX + y * nextY <= 0 || std::abs(x * nextY - y * nextX) > kMaxTurn * length * nextLength)
            return false;
        const Point& newStart = atEnd ? start() : next.GetStartPoint();
        const Point& newEnd = atEnd ? next.GetEndPoint() : end();
        // A line that lies within the chain's span would not lengthen it.
        return newStart.DistanceTo(newEnd) > length && LieOnLine(newStart, newEnd, line);
    }

    bool LieOnLine(const Point& newStart, const Point& newEnd, int32_t added) const {
        const OV_LineSegmentEnhanced joint(newStart, newEnd);
        // One pixel up to a length of 128, 1.25 at 160, and 1.5 from 192 on.
        const double allowed = std::clamp(joint.GetRealLength() / 128.0, 1.0, 1.5);
        const auto isNear = [&](int32_t part) {
            return std::abs(joint.CalcDistanceToPoint(mLines[part].GetStartPoint())) <= allowed &&
                   std::abs(joint.CalcDistanceToPoint(mLines[part].GetEndPoint())) <= allowed;
        };
        // The earlier parts are tested again, since small turns that each pass alone could add up
        // to a bend.
        return isNear(added) && std::all_of(mParts.begin(), mParts.end(), isNear);
    }

    OV_ContourLine MakeJoinedLine() const {
        const OV_ContourLine &first = mLines[mParts.front()], &last = mLines[mParts.back()];
        const int startContour = first.GetStartContourId(), endContour = last.GetEndContourId();
        int startIndex, endIndex, ignored;
        first.GetStartEndIndexsOfContour(startIndex, ignored);
        last.GetStartEndIndexsOfContour(ignored, endIndex);

        std::vector<OV_ContourLine::ContainedLineInfo> infos;
        int pointCount = 0;
        OV_ContourLine::Deviation worst;
        for (int32_t part : mParts) {
            const OV_ContourLine& line = mLines[part];
            // `part` is the index in the input lines, so it stays meaningful only beside that
            // vector.
            OV_ContourLine::ContainedLineInfo info{0, 0, part, line.GetStartContourId()};
            line.GetStartEndIndexsOfContour(info.startIndex, info.endIndex);
            infos.push_back(info);
            pointCount += line.GetPointCount();
            worst.meanPositive = std::max(worst.meanPositive, line.deviation.meanPositive);
            worst.maxPositive = std::max(worst.maxPositive, line.deviation.maxPositive);
            worst.meanNegative = std::max(worst.meanNegative, line.deviation.meanNegative);
            worst.maxNegative = std::max(worst.maxNegative, line.deviation.maxNegative);
        }

        const std::vector<ContourPoints>& contours = mContours.GetContourSet();
        // The outer two parts decide this. The range check keeps an id that names no contour from
        // being used as an index below.
        const bool isOnOneContour =
            startContour == endContour && startContour >= 0 && startContour < static_cast<int>(contours.size());
        const int contourPoints = isOnOneContour ? static_cast<int>(contours[startContour].size()) : 0;
        OV_ContourLine joined;
        joined.InitContourStrLine(first.GetStartPoint(), last.GetEndPoint(), startIndex, endIndex, contourPoints,
                                  first.GetStatus());
        joined.SetStartEndContourIds(startContour, endContour);
        // Needs the initialised line, whose own point count includes the points in the gaps;
        // across contours the parts' counts are added up.
        joined.SetContainedLineInfos(std::move(infos), isOnOneContour ? joined.GetPointCount() : pointCount);
        joined.SetChainPlace(0, first.GetChainPlace(0));
        joined.SetChainPlace(1, last.GetChainPlace(1));
        if (isOnOneContour) {
            joined.MeasureDeviation(contours[startContour]);
        } else {
            // No single contour could be measured here, so the line takes the worst deviation of
            // its parts for each side.
            worst.startContourId = startContour;
            worst.endContourId = endContour;
            joined.deviation = worst;
        }
        return joined;
    }

    const std::vector<OV_ContourLine>& mLines;
    const OVContourImgBase& mContours;
    int mWidestGap;
    LineEndGrid mStarts, mEnds;
    std::vector<bool> mIsTaken;
    std::vector<int32_t> mParts;  // of the line that is being joined, in its order
};

}  // namespace

std::vector<OV_ContourLine> JoinContourLines(const std::vector<OV_ContourLine>& lines, const OVContourImgBase& contours,
                                             int widestGap) {
    return LineJoiner(lines, contours, widestGap).Join();
}

}  // namespace orvane
