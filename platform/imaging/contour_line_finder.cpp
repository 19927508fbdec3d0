#include "platform/imaging/contour_line_finder.h"

#include <algorithm>
#include <cmath>
#include <cstdint>

#include "platform/base/linefit.h"

namespace orvane {
namespace {

using Point = OVPoint_<int>;

constexpr float kMaxDeviation = 1.5f;  // pixels between a contour and its straight pieces

// Pixels between a point and a segment, by the larger of two measures: across the segment and beyond its ends.
// A thin stroke's contour comes back on itself, so a point beyond the end is no part of the line.
class DistanceToSegment {
public:
    DistanceToSegment(const Point& a, const Point& b)
        : mX(a.x), mY(a.y), mAlongX(b.x - a.x), mAlongY(b.y - a.y), mLength(std::hypot(mAlongX, mAlongY)) {
        if (mLength == 0) return;
        mAlongX /= mLength;
        mAlongY /= mLength;
    }
    float operator()(const Point& p) const {
        const float x = p.x - mX, y = p.y - mY;
        if (mLength == 0) return std::max(std::abs(x), std::abs(y));
        const float along = mAlongX * x + mAlongY * y;
        return std::max(std::abs(mAlongX * y - mAlongY * x), std::max(-along, along - mLength));
    }

private:
    float mX, mY, mAlongX, mAlongY, mLength;
};

// Between two points of the unrolled contour.
struct Piece {
    int32_t start, end;
    int pointCount() const { return end - start + 1; }
};

// Finds the lines of one contour after the other in the same buffers.
class ContourLineFinder {
public:
    ContourLineFinder(const ContourLineLimits& limits, std::vector<OV_ContourLine>& lines)
        : mLimits(limits), mLines(lines) {}

    void Find(ContourPoints contour, int contourId, bool isHole) {
        if (static_cast<int>(contour.size()) < mLimits.leastContourPoints) return;
        mContour = contour;
        CollectCorners();
        UnrollContour(ChooseStart());
        CutIntoPieces();
        for (Piece& piece : mPieces) MoveEndsOffCorners(piece);
        if (mLimits.joinStraight) JoinNeighbours();
        for (const Piece& piece : mPieces) AppendLine(piece, contourId, isHole);
    }

private:
    struct Corner {
        Point point;
        int32_t index;  // in the contour, later in the unrolled one
    };

    int pointCount() const { return static_cast<int>(mContour.size()); }
    const Point& At(int32_t index) const { return mUnrolled[index]; }

    // Only where the contour turns can it be farthest from a line.
    void CollectCorners() {
        mCorners.clear();
        Point before = mContour.back(), here = mContour.front();
        for (int32_t i = 0; i < pointCount(); ++i) {
            const Point next = mContour[i + 1 < pointCount() ? i + 1 : 0];
            if (next.x - here.x != here.x - before.x || next.y - here.y != here.y - before.y) {
                mCorners.push_back({here, i});
            }
            before = here;
            here = next;
        }
    }

    int FindFarthestFrom(int corner) const {
        const Point from = mCorners[corner].point;
        int64_t largest = -1;
        int farthest = corner;
        for (int i = 0; i < static_cast<int>(mCorners.size()); ++i) {
            const int64_t x = mCorners[i].point.x - from.x, y = mCorners[i].point.y - from.y;
            if (x * x + y * y <= largest) continue;
            largest = x * x + y * y;
            farthest = i;
        }
        return farthest;
    }

    static constexpr int kLongContour = 20000;  // points
    bool isLong() const { return pointCount() > kLongContour; }

    int ChooseStart() const { return isLong() ? 0 : FindFarthestFrom(FindFarthestFrom(0)); }

    // Two rounds of the contour from that corner on, so that no piece runs over the end.
    void UnrollContour(int startCorner) {
        mStart = mCorners[startCorner].index;
        mUnrolled.resize(2 * mContour.size());
        for (int round : {0, 1}) {
            std::rotate_copy(mContour.begin(), mContour.begin() + mStart, mContour.end(),
                             mUnrolled.begin() + round * pointCount());
        }
        std::rotate(mCorners.begin(), mCorners.begin() + startCorner, mCorners.end());
        for (Corner& corner : mCorners) {
            corner.index -= mStart;
            if (corner.index < 0) corner.index += pointCount();
        }
        mCorners.push_back({mCorners.front().point, pointCount()});
    }

    void CutIntoPieces() {
        constexpr int kPieceOfLongContour = 4096;
        const int last = static_cast<int>(mCorners.size()) - 1;
        mKeptCorners.assign(1, 0);
        if (isLong()) {  // bounds the work on a contour that winds through the whole picture
            for (int first = 0; first < last; first += kPieceOfLongContour) {
                Simplify(first, std::min(first + kPieceOfLongContour, last));
            }
        } else {
            const int opposite = FindFarthestFrom(0);
            Simplify(0, opposite);
            Simplify(opposite, last);
        }
        mPieces.clear();
        for (size_t i = 0; i + 1 < mKeptCorners.size(); ++i) {
            mPieces.push_back({mCorners[mKeptCorners[i]].index, mCorners[mKeptCorners[i + 1]].index});
        }
    }

    // Keeps the corners that straight pieces need: the farthest from the chord, then those of both halves.
    void Simplify(int first, int last) {
        mOpenEnds.assign(1, last);
        while (!mOpenEnds.empty()) {
            const int end = mOpenEnds.back();
            const int farthest = FindFarthestFromChord(first, end);
            if (farthest >= 0) {
                mOpenEnds.push_back(farthest);
                continue;
            }
            mKeptCorners.push_back(end);
            mOpenEnds.pop_back();
            first = end;
        }
    }

    int FindFarthestFromChord(int first, int last) const {  // -1: all are near
        const DistanceToSegment distanceTo(mCorners[first].point, mCorners[last].point);
        float largest = kMaxDeviation;
        int farthest = -1;
        for (int i = first + 1; i < last; ++i) {
            const float distance = distanceTo(mCorners[i].point);
            if (distance <= largest) continue;
            largest = distance;
            farthest = i;
        }
        return farthest;
    }

    // A rounded corner belongs to neither side of it; ends on it would turn the edges of a narrow bar into diagonals.
    void MoveEndsOffCorners(Piece& piece) const {
        constexpr int kLeastPoints = 8, kLeastReach = 3, kPointsPerStepOfReach = 20;
        constexpr double kOnLine = 0.6;
        const int count = piece.pointCount();
        if (count < kLeastPoints) return;
        const LineFit line = FitMiddle(piece);
        const OVPoint_<double> centre = line.GetCentre(), direction = line.GetDirection();
        const int reach = std::max(kLeastReach, count / kPointsPerStepOfReach);
        const auto isOnLine = [&](int32_t index) {
            return std::abs(Cross(direction, At(index).Real() - centre)) <= kOnLine;
        };
        const Piece old = piece;
        for (int i = 0; i <= reach; ++i) {
            if (!isOnLine(old.start + i)) continue;
            piece.start = old.start + i;
            break;
        }
        for (int i = 0; i <= reach; ++i) {
            if (!isOnLine(old.end - i)) continue;
            piece.end = old.end - i;
            break;
        }
        if (piece.start >= piece.end) piece = old;
    }

    LineFit FitMiddle(const Piece& piece) const {  // without an eighth of the points at each end
        const int32_t skipped = piece.pointCount() / 8;
        LineFit fit;
        for (int32_t i = piece.start + skipped; i <= piece.end - skipped; ++i) fit.Add(At(i));
        return fit;
    }

    bool IsStraight(const Piece& piece) const {
        const DistanceToSegment distanceTo(At(piece.start), At(piece.end));
        for (int32_t i = piece.start + 1; i < piece.end; ++i) {
            if (distanceTo(At(i)) > kMaxDeviation) return false;
        }
        return true;
    }

    bool TryJoin(Piece& piece, const Piece& next) const {
        const Piece joined{piece.start, next.end};
        if (next.start - piece.end > mLimits.widestGap || joined.pointCount() > pointCount()) return false;
        // Most neighbours meet at a corner, which the points between them show at once.
        const DistanceToSegment distanceTo(At(joined.start), At(joined.end));
        if (distanceTo(At(piece.end)) > kMaxDeviation || distanceTo(At(next.start)) > kMaxDeviation) return false;
        if (!IsStraight(joined)) return false;
        piece = joined;
        return true;
    }

    void JoinNeighbours() {
        if (mPieces.size() < 2) return;
        size_t last = 0;
        for (size_t i = 1; i < mPieces.size(); ++i) {
            if (!TryJoin(mPieces[last], mPieces[i])) mPieces[++last] = mPieces[i];
        }
        mPieces.resize(last + 1);
        if (last == 0) return;
        const Piece first{mPieces[0].start + pointCount(), mPieces[0].end + pointCount()};
        if (TryJoin(mPieces[last], first)) mPieces.erase(mPieces.begin());
    }

    void AppendLine(const Piece& piece, int contourId, bool isHole) {
        const Point &first = At(piece.start), &second = At(piece.end);
        const int64_t x = second.x - first.x, y = second.y - first.y;
        if (x * x + y * y < int64_t{mLimits.leastLength} * mLimits.leastLength) return;
        const int start = (piece.start + mStart) % pointCount(), end = (piece.end + mStart) % pointCount();
        OV_ContourLine& line = mLines.emplace_back();
        line.InitContourStrLine(first, second, start, end, pointCount(), isHole);
        line.SetStartEndContourIds(contourId, contourId);
        line.SetChainPlace(0, {contourId, start, -1});
        line.SetChainPlace(1, {contourId, end, +1});
        line.MeasureDeviation(mContour);
    }

    const ContourLineLimits& mLimits;
    std::vector<OV_ContourLine>& mLines;
    ContourPoints mContour;
    int32_t mStart = 0;  // where the unrolled contour begins
    std::vector<Point> mUnrolled;
    std::vector<Corner> mCorners;
    std::vector<int> mKeptCorners, mOpenEnds;
    std::vector<Piece> mPieces;
};

int64_t SquaredLength(const OV_ContourLine& line) {
    const int64_t x = line.GetEndPoint().x - line.GetStartPoint().x, y = line.GetEndPoint().y - line.GetStartPoint().y;
    return x * x + y * y;
}

void KeepLongest(std::vector<OV_ContourLine>& lines, size_t count) {
    if (lines.size() <= count) return;
    std::vector<int32_t> order(lines.size());
    for (size_t i = 0; i < order.size(); ++i) order[i] = static_cast<int32_t>(i);
    std::nth_element(order.begin(), order.begin() + count, order.end(), [&](int32_t a, int32_t b) {
        const int64_t lengthA = SquaredLength(lines[a]), lengthB = SquaredLength(lines[b]);
        return lengthA != lengthB ? lengthA > lengthB : a < b;
    });
    order.resize(count);
    std::sort(order.begin(), order.end());
    for (size_t i = 0; i < count; ++i) {
        if (static_cast<size_t>(order[i]) != i) lines[i] = std::move(lines[order[i]]);
    }
    lines.resize(count);
}

}  // namespace

std::vector<OV_ContourLine> FindContourLines(const OVContourImgBase& contours, const ContourLineLimits& limits) {
    constexpr size_t kContoursBetweenTimeChecks = 1024;
    const std::vector<ContourPoints>& points = contours.GetContourSet();
    const std::vector<TracedBorder>& borders = contours.GetTracedContours().GetBorders();
    const auto* timed = dynamic_cast<const OVContourImg*>(&contours);

    std::vector<OV_ContourLine> lines;
    ContourLineFinder finder(limits, lines);
    for (size_t i = 0; i < points.size(); ++i) {
        if (timed && i % kContoursBetweenTimeChecks == 0 && timed->IsNeedExiting()) break;
        finder.Find(points[i], static_cast<int>(i), borders[i].IsHole());
    }
    KeepLongest(lines, static_cast<size_t>(std::max(limits.mostLines, 0)));
    return lines;
}

}  // namespace orvane
