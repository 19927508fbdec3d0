/*
 * Moves the corners of a part of a low row of bars to the ends of the whole row. Two rays leave
 * the corners of a side and are turned step by step; where both cross runs of like widths, the
 * number of matching runs gets a vote. Pairs with the winning number stay in mPairs, and
 * PlaceCorners picks from them the ends that suit the shape of the quad. Both sides must be swept
 * before that, and the rows are measured last, along the final corners.
 */
#include "localization/locators/scans/stacked_zone_builder.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <map>

#include "pipeline/geometry_helpers.h"
#include "platform/base/mathutils.h"
#include "platform/base/ovlinesegmentalgorithm.h"
#include "platform/base/ovquad.h"
#include "platform/imaging/ink.h"

namespace orvane::lvx {
namespace {

constexpr int kThickBars = 40;
constexpr double kLineLength = 100;  // of segments that stand for their line
constexpr int kLeastDominant = 20;   // matching runs that make a row certain

using Histogram = std::map<int, int>;  // number of matching runs to votes

// Where both rays of a side end when they see the same runs.
struct RayPair {
    OVPoint_<int> matched[2];  // top, bottom
    int count = 0;
};

// Drops counts far below a large one that was seen often, and answers the most frequent of the rest, or -1.
int PickDominantCount(Histogram& histogram, int votes) {
    constexpr float kLeastShare = 0.3f;
    // The votes are those of the former winner, so a larger count takes over once it has 60
    // percent of them and at least three. With 5 votes for 10 runs, the former winner, and 4 for
    // 20 runs, 20 becomes the anchor, and 10 is dropped because it lies below 16.
    const float least = std::max(3.0f, 0.6f * votes);
    const auto anchor = std::find_if(histogram.rbegin(), histogram.rend(),
                                     [=](const auto& entry) { return static_cast<float>(entry.second) >= least; });
    if (anchor != histogram.rend()) {
        // The anchor's own entry is never below 0.8 of itself, so the loop stops before the map is
        // empty.
        const int anchorCount = anchor->first;
        while (histogram.begin()->first < 0.8f * anchorCount) histogram.erase(histogram.begin());
    }
    int total = 0, best = -1, bestVotes = 0;
    for (const auto& [count, entryVotes] : histogram) {
        total += entryVotes;
        // The map runs upwards, so at equal votes the larger count wins.
        if (entryVotes < bestVotes) continue;
        best = count;
        bestVotes = entryVotes;
    }
    // An empty histogram ends here with 0 > 0 and gives -1.
    return bestVotes > kLeastShare * total ? best : -1;
}

// Serves a single call of Build: the sweeps append to mPairs, and a second call would mix its
// pairs with the old ones.
class StackedRow {
public:
    StackedRow(const OVMatrix& binary, const OVQuadPoints& corners, int quietLimit, int angle)
        : mBinary(binary),
          mLastRow(binary.GetRows() - 1),
          mLastColumn(binary.GetCols() - 1),
          mQuad(corners),
          mQuietLimit(quietLimit),
          mAngle(angle) {}

    RowPairFindings Build(OVQuadPoints& corners) {
        RowPairFindings findings;
        // PlaceCorners takes the nearest pair of each side, so it needs the pairs that a
        // successful sweep guarantees.
        if (!SweepSide(0) || !SweepSide(1) || !PlaceCorners(corners)) return findings;
        if (mQuietLimit >= kThickBars) MoveOntoBars(corners);
        // Both rows run from left to right, so their lists of widths have the same order.
        for (const OV_LineSegment& row :
             {OV_LineSegment(corners[0], corners[1]), OV_LineSegment(corners[3], corners[2])}) {
            MeasureRow(row, findings);
        }
        findings.isMatched = true;
        return findings;
    }

private:
    // From the first bar to the last, as the decoders expect it.
    void MeasureRow(const OV_LineSegment& row, RowPairFindings& findings) const {
        const SideLine line(mBinary, row.GetStartPoint(), row.GetEndPoint(), mQuietLimit >= kThickBars);
        auto first = line.runs.begin(), behindLast = line.runs.end();
        if (first != behindLast && first->colour == kPaper) ++first;
        if (first != behindLast && behindLast[-1].colour == kPaper) --behindLast;
        // A line without a bar adds no list, so a matched result can hold fewer than two.
        if (first == behindLast) return;
        std::vector<int>& widths = findings.runLists.emplace_back();
        for (auto run = first; run != behindLast; ++run) widths.push_back(run->length);
        findings.ends.push_back(
            {OVPoint_<int>(first->startX, first->startY), OVPoint_<int>(behindLast[-1].endX, behindLast[-1].endY)});
    }

    // Corners go round from the top left: side 1 has corner 1 at the top and 3 - 1 = 2 at the
    // bottom.
    int CornerOf(int side, int row) const { return row == 0 ? side : 3 - side; }
    const OV_LineSegmentEnhanced& EdgeOf(int side) const { return mQuad.GetEdges()[side == 0 ? 3 : 1]; }

    // Follows the reading angle to the outer column of the side. If the ray leaves the image above
    // or below before that, the point on the first or last row is taken instead.
    OVPoint_<int> FindExit(const OVPoint_<int>& corner, int side) const {
        const OV_LineSegmentEnhanced ray(corner, mAngle + (side == 0 ? 180 : 0), kLineLength);
        const int column = side == 0 ? 0 : mLastColumn;
        const int y = MathUtils::truncate(ray.CalcY(column));
        if (y >= 0 && y <= mLastRow) return {column, y};
        const int row = y < 0 ? 0 : mLastRow;
        return {MathUtils::truncate(ray.CalcX(row)), row};
    }

    // Turns the rays from both corners of a side until they no longer run across the bars. False when the side has no
    // place for them.
    bool SweepSide(int side) {
        // kMostTurns counts steps of at least three degrees, not degrees.
        constexpr int kMostTurns = 100, kMostMisses = 2, kAlongEdge = 10;
        constexpr float kShortestRay = 15.0f;
        Histogram histogram;
        int best = -1;
        OVPoint_<int> corners[2], exits[2];
        for (int row : {0, 1}) {
            corners[row] = mQuad.GetVertices()[CornerOf(side, row)];
            exits[row] = FindExit(corners[row], side);
        }
        // Votes and winner carry over from one sense to the other. The second sense starts with a
        // turn, because the first has already compared the unturned rays.
        for (int sense : {-1, 1}) {
            OVPoint_<int> ends[2] = {exits[0], exits[1]};
            int turn = 0;
            if (sense == 1) {
                if (!TurnProbeRays(ends, corners, sense)) continue;
                turn = 1;
            }
            for (int misses = 0; std::abs(turn) < kMostTurns; turn += sense) {
                const OV_LineSegmentEnhanced top(corners[0], ends[0]);
                if (top.GetRealLength() < kShortestRay) return false;
                const RayPair pair = CompareRays(side, corners, ends, std::abs(turn));
                misses = Vote(side, pair, histogram, best) ? 0 : misses + 1;
                // Misses end a sense only when the winner has enough runs to be certain; otherwise
                // later angles may still show more of the row.
                if ((misses >= kMostMisses && best >= kLeastDominant) ||
                    top.CalcAngleBetweenLines(EdgeOf(side), 90) <= kAlongEdge || !TurnProbeRays(ends, corners, sense)) {
                    break;
                }
            }
        }
        KeepDominantPairs(side, histogram, best);
        return !mPairs[side].empty();
    }

    RayPair CompareRays(int side, const OVPoint_<int> (&corners)[2], const OVPoint_<int> (&ends)[2], int turns) const {
        constexpr int kMostLeaning = 15;
        // A quarter of the quiet limit, but not less than 6: a limit of 40 gives 10.
        const int tolerance = std::max(6, mQuietLimit >> 2);
        SideLine lines[2];
        for (int row : {0, 1}) {
            lines[row] = SideLine(mBinary, corners[row], ends[row], mQuietLimit >= kThickBars);
            // Slanting rays cross the same gap over a longer way, so the limit grows with the
            // turns: 40 becomes 50 after 20 of them.
            lines[row].EndBeforeWideRun(mQuietLimit + turns / 2);
        }
        SideLine &a = lines[0], &b = lines[1];
        if (a.last <= 0 || b.last <= 0) return {};
        const SideAlignment alignment = AlignSideEnds(a, b, tolerance);
        if (alignment == SideAlignment::kApart || std::min(a.last, b.last) <= 0) return {};

        RayPair pair;
        // Counting stops at the first runs that differ, so the matched points lie at the end of
        // the last bar both rays share.
        while (pair.count <= std::min(a.last, b.last) &&
               IsSameWidth(a.runs[pair.count].length, b.runs[pair.count].length)) {
            ++pair.count;
        }
        if (pair.count == 0) return pair;
        // A row ends on a bar.
        int last = pair.count - 1;
        if (a.runs[last].colour == kPaper) {
            --last;
            --pair.count;
        }
        if (last < 0) return {};
        for (int row : {0, 1}) pair.matched[row] = {lines[row].runs[last].endX, lines[row].runs[last].endY};
        const OV_LineSegmentEnhanced end(pair.matched[0], pair.matched[1]);
        // A count of 0 makes Vote refuse the pair, since the line through both ends has to lie
        // nearly along the side edge.
        if (end.CalcAngleBetweenLines(EdgeOf(side), 90) > kMostLeaning) pair.count = 0;
        return pair;
    }

    // 30 and 35 match, as 5 is within a fifth of 30. 10 and 13 don't, as 3 is above the allowance
    // of 2.
    static bool IsSameWidth(int a, int b) {
        const int difference = std::abs(a - b);
        return difference <= 1 || difference <= std::max(2.0f, 0.2f * std::min(a, b));
    }

    // False when the pair doesn't count.
    bool Vote(int side, const RayPair& pair, Histogram& histogram, int& best) {
        if (pair.count <= 0) return false;
        // The winner is chosen before the new pair gets its vote, and not until three pairs are
        // stored. When 20 leads, a pair of 15 runs is refused below.
        if (mPairs[side].size() > 2) best = PickDominantCount(histogram, best < 1 ? -1 : histogram[best]);
        if (pair.count < 0.8f * best) return false;
        ++histogram[pair.count];
        mPairs[side].push_back(pair);
        return true;
    }

    void KeepDominantPairs(int side, const Histogram& histogram, int best) {
        const auto found = histogram.find(best);
        // A larger count beats the winner with a fifth of its votes: if 20 has 10 votes and 24 has
        // 3, the pairs of 24 stay and those of 20 go.
        const float leastVotes = std::max(1.0f, 0.2f * (found == histogram.end() ? 0 : found->second));
        const auto largest = std::find_if(histogram.rbegin(), histogram.rend(), [=](const auto& entry) {
            return static_cast<float>(entry.second) >= leastVotes;
        });
        if (largest != histogram.rend()) best = largest->first;
        std::erase_if(mPairs[side], [=](const RayPair& pair) { return pair.count != best; });
    }

    // Turns both rays by the same angle; false when that isn't possible within the image.
    bool TurnProbeRays(OVPoint_<int> (&ends)[2], const OVPoint_<int> (&corners)[2], int sense) const {
        constexpr int kFirstTurn = 3, kMostSteps = 30;
        OV_LineSegmentEnhanced rays[2];
        int steps = 0;
        for (int row : {0, 1}) {
            // The second ray starts with the turn the first one needed: after two failed tries at
            // 3 and 4 degrees the first turns by 5, and so the second begins at 5. Both share the
            // limit of failed tries.
            int degrees = sense * (kFirstTurn + (row == 0 ? 0 : steps));
            for (rays[row] = {corners[row], ends[row]}; !rays[row].Rotate(LSPA_FIRST, degrees); degrees += sense) {
                if (++steps > kMostSteps) return false;
            }
        }
        const int angle = rays[0].GetAngle(360);
        // The ends change only after both rays have turned, so a failure leaves them as they were.
        for (int row : {0, 1}) ends[row] = FindRayExit(rays[row], angle);
        return true;
    }

    OVPoint_<int> FindRayExit(const OV_LineSegmentEnhanced& ray, int angle) const {
        // A line meets the border on both sides of its start. The exit ahead has nearly the ray's
        // own angle; differences above 269 cover the step from 359 to 0, such as 350 against 10.
        const auto isAhead = [&](const OVPoint_<int>& exit) {
            const int difference = std::abs(OV_LineSegmentEnhanced(ray.GetStartPoint(), exit).GetAngle(360) - angle);
            return difference < 90 || difference > 269;
        };
        for (int row : {0, mLastRow}) {
            const OVPoint_<int> exit(MathUtils::round(ray.CalcX(row)), row);
            if (exit.x >= 0 && exit.x <= mLastColumn && isAhead(exit)) return exit;
        }
        const OVPoint_<int> exit(0, MathUtils::round(ray.CalcY(0)));
        if (exit.y >= 0 && exit.y <= mLastRow && isAhead(exit)) return exit;
        return {mLastColumn, MathUtils::round(ray.CalcY(mLastColumn))};
    }

    // The corners of the row: the ends of those rays that lie nearest to where its middle line and side lines meet.
    bool PlaceCorners(OVQuadPoints& corners) const {
        OV_LineSegmentEnhanced sideLines[2];
        OVPoint_<int> centres[2];
        for (int side : {0, 1}) {
            std::vector<OVPoint_<int>> points;
            for (const RayPair& pair : mPairs[side]) points.insert(points.end(), pair.matched, pair.matched + 2);
            // Makes the first and last points the topmost and lowest, whose midpoint is the centre
            // of the side.
            std::stable_sort(points.begin(), points.end(), [](const auto& a, const auto& b) { return a.y < b.y; });
            if (!OVLineSegmentAlgorithm::FitLine(sideLines[side], points, mLastColumn + 1, mLastRow + 1)) return false;
            centres[side] = OV_LineSegmentEnhanced(points.front(), points.back()).GetMidPoint();
        }

        const int along = MeanSideAngle(sideLines);
        const OVQuadPoints& v = mQuad.GetVertices();
        // The sum of both side heights over 4 is half their mean: 40 and 44 give 21.
        const double halfHeight = std::round((v[1].DistanceTo(v[2]) + v[0].DistanceTo(v[3])) / 4);
        const OV_LineSegmentEnhanced centreLine(
            mQuad.GetCentralPoint(), OV_LineSegmentEnhanced(centres[0], centres[1]).GetAngle(360), kLineLength);
        for (int row : {0, 1}) {
            OV_LineSegmentEnhanced line = centreLine;
            line.TranslateBasedOnAngle(row == 0 ? along + 180 : along, halfHeight);
            for (int side : {0, 1}) {
                if (!CalcLinesIntersection(line, sideLines[side], corners[CornerOf(side, row)])) return false;
            }
        }
        for (int side : {0, 1}) {
            OVPoint_<int>&top = corners[CornerOf(side, 0)], &bottom = corners[CornerOf(side, 1)];
            const auto distance = [&](const RayPair& pair) {
                return pair.matched[0].DistanceTo(top) + pair.matched[1].DistanceTo(bottom);
            };
            // Top and bottom come from the same pair, so the corners are ends of bars that were
            // really seen, not the calculated crossings.
            const RayPair nearest =
                *std::min_element(mPairs[side].begin(), mPairs[side].end(),
                                  [&](const auto& a, const auto& b) { return distance(a) < distance(b); });
            top = nearest.matched[0];
            bottom = nearest.matched[1];
        }
        return true;
    }

    // From top to bottom, as the quad's left edge lies.
    int MeanSideAngle(const OV_LineSegmentEnhanced (&sideLines)[2]) const {
        int angles[2] = {sideLines[0].GetAngle(180), sideLines[1].GetAngle(180)};
        if (angles[0] > angles[1]) std::swap(angles[0], angles[1]);
        // Angles on both sides of the wrap are brought together first: 5 and 175 become 5 and -5
        // with a mean of 0, not 90.
        if (angles[0] < 30 && angles[1] > 150) angles[1] -= 180;
        const int mean = (angles[0] + angles[1]) >> 1;
        const int leftEdge = OV_LineSegmentEnhanced(mQuad.GetVertices()[0], mQuad.GetVertices()[3]).GetAngle(360);
        // Angles below 180 leave the sense open. With the left edge at 270, a mean of 90 is turned
        // to 270.
        return std::abs(mean - leftEdge) < 91 ? mean : mean + 180;
    }

    // Steps inwards over zero pixels, to the right from the left corners and to the left from the
    // right ones. A corner stays where it is when its row has nothing else up to the border.
    void MoveOntoBars(OVQuadPoints& corners) const {
        for (int i = 0; i < 4; ++i) {
            const int step = i == 0 || i == 3 ? 1 : -1;
            OVPoint_<int> p = corners[i];
            while (mBinary.isValidPoint(p) && mBinary.ptr(p.y)[p.x] == 0) p.x += step;
            if (mBinary.isValidPoint(p)) corners[i] = p;
        }
    }

    const OVMatrix& mBinary;
    const int mLastRow, mLastColumn;
    // Made from the corners before Build writes the new ones to the caller, so the sweeps and
    // PlaceCorners work with the old shape.
    const OV_Quad mQuad;
    const int mQuietLimit, mAngle;
    std::vector<RayPair> mPairs[2];  // left, right
};

}  // namespace

RowPairFindings BuildStackedZone(const OVMatrix& binary, OVQuadPoints& corners, int quietLimit, int angle) {
    // Starts the rays one pixel outside the given part. The shift stays in the caller's corners
    // even when nothing is matched.
    for (int i = 0; i < 4; ++i) corners[i].x += i == 0 || i == 3 ? -1 : 1;
    return StackedRow(binary, corners, quietLimit, angle).Build(corners);
}

}  // namespace orvane::lvx
