/*
 * Joins contour lines end to end into closed loops with four corners. A trace starts at a
 * candidate that is still free, repeatedly steps to the nearest line that begins where the current
 * one is left, and records a side and a corner whenever the direction changes. It succeeds when it
 * returns to its first line with four corners, or, if allowed, when three corners are found and
 * the last line nearly reaches the first. Lines have to be oriented along their axes beforehand,
 * because the side, the corner and the direction of travel are derived from which end of a line is
 * entered.
 */
#include "localization/shapes/contour_quads.h"

#include <algorithm>
#include <cstdint>
#include <cstdlib>

#include "pipeline/geometry_helpers.h"

namespace orvane::lvx {
namespace {

constexpr int kNone = -1;

// Computed in 64 bits, since a difference of 50000 pixels squared already exceeds a 32-bit int.
int64_t SquaredDistance(const OVPoint_<int>& a, const OVPoint_<int>& b) {
    const int64_t dx = int64_t{a.x} - b.x, dy = int64_t{a.y} - b.y;
    return dx * dx + dy * dy;
}

// Holds references to the lines and candidates, so both must outlive it. The quad, the corner
// count and the exit flag belong to the trace under way and are reset for each start.
class QuadTracer {
public:
    QuadTracer(const std::vector<OV_ContourLine>& lines, const std::vector<int>& candidates, int mostGap,
               bool closesLastCorner)
        : mLines(lines),
          mCandidates(candidates),
          mGap(std::max(mostGap, 1)),
          mClosesLastCorner(closesLastCorner),
          mIsFree(candidates.size(), true) {}

    std::vector<LineQuad> Run() {
        constexpr int kCorners = 4;
        std::vector<LineQuad> quads;
        for (size_t start = 0; start < mCandidates.size(); ++start) {
            // Lines taken by an earlier trace are not started from again, even if that trace
            // failed.
            if (!mIsFree[start]) continue;
            mQuad = {};
            mCornerCount = 0;
            mExitsAtStart = false;
            int line = mCandidates[start], last = line;
            do {
                last = line;
                // The start is still marked free here, which is what lets the trace come back to
                // it. A fifth corner ends the loop without a result.
                line = TraceNextLine(line);
            } while (line != kNone && line != mCandidates[start] && mCornerCount <= kCorners);
            // Without a next line, the last one has not been recorded yet, so it is handed to
            // CloseAfter.
            const bool isClosed = line == mCandidates[start] ? mCornerCount == kCorners
                                                             : line == kNone && mClosesLastCorner && CloseAfter(last);
            if (isClosed) quads.push_back(mQuad);
            mIsFree[start] = false;
        }
        return quads;
    }

private:
    struct Continuation {
        size_t candidate;
        int64_t squaredDistance;
        bool entersAtEnd;
        bool reachesOut;  // an end lies outside the window
    };

    // The window is a square: with a gap of 4, an offset of (4, 4) is still near.
    bool IsNear(const OVPoint_<int>& a, const OVPoint_<int>& b) const {
        return std::abs(a.x - b.x) <= mGap && std::abs(a.y - b.y) <= mGap;
    }

    // The next line of the loop, kNone when there is none or the way isn't clear.
    int TraceNextLine(int index) {
        const OV_ContourLine& line = mLines[size_t(index)];
        const OVPoint_<int>& exit = mExitsAtStart ? line.GetStartPoint() : line.GetEndPoint();
        std::vector<Continuation> found = FindContinuations(index, exit);
        if (found.empty()) return kNone;
        const auto nearest = std::min_element(found.begin(), found.end(),
                                              [](auto& a, auto& b) { return a.squaredDistance < b.squaredDistance; });
        const auto isLevel = [this](const Continuation& entry) {
            return mLines[size_t(mCandidates[entry.candidate])].GetLineDirectionStatus() == 0;
        };
        const std::ptrdiff_t levelCount = std::count_if(found.begin(), found.end(), isLevel);
        // With both level and upright lines to choose from, the way is ambiguous unless the
        // nearest lies wholly within the window. One level and one upright line with a long
        // nearest one end the trace; two level ones don't.
        if (nearest->reachesOut && levelCount > 0 && levelCount < std::ssize(found)) return kNone;

        const int next = mCandidates[nearest->candidate];
        mIsFree[nearest->candidate] = false;
        const bool turns = mLines[size_t(next)].GetLineDirectionStatus() != line.GetLineDirectionStatus();
        // Records the line being left, not the next one. AddLine still needs the old exit flag, so
        // the flag changes afterwards.
        AddLine(index, turns, nearest->entersAtEnd, exit);
        // A line entered at its end is left at its start.
        mExitsAtStart = nearest->entersAtEnd;
        return next;
    }

    std::vector<Continuation> FindContinuations(int index, const OVPoint_<int>& exit) const {
        const OV_ContourLine& line = mLines[size_t(index)];
        const OVPoint_<int>& otherEnd = mExitsAtStart ? line.GetEndPoint() : line.GetStartPoint();
        std::vector<Continuation> found;
        for (size_t i = 0; i < mCandidates.size(); ++i) {
            if (!mIsFree[i] || mCandidates[i] == index) continue;
            const OV_ContourLine& next = mLines[size_t(mCandidates[i])];
            const OVPoint_<int>&start = next.GetStartPoint(), &end = next.GetEndPoint();
            const int64_t toStart = SquaredDistance(exit, start), toEnd = SquaredDistance(exit, end);
            // With both ends equally far there is no telling which way the line would be followed.
            if (toStart == toEnd) continue;
            const bool entersAtEnd = toEnd < toStart;
            // A line of the same direction must be followed the same way as the current one,
            // otherwise the trace would double back.
            const bool continuesBack =
                next.GetLineDirectionStatus() == line.GetLineDirectionStatus() && entersAtEnd != mExitsAtStart;
            const OVPoint_<int>& entry = entersAtEnd ? end : start;
            // An entry closer to the end where the current line began doesn't continue it; this
            // matters for lines shorter than the gap.
            if (continuesBack || !IsNear(entry, exit) ||
                SquaredDistance(entry, otherEnd) < SquaredDistance(entry, exit)) {
                continue;
            }
            found.push_back({i, std::min(toStart, toEnd), entersAtEnd, !IsNear(start, exit) || !IsNear(end, exit)});
        }
        return found;
    }

    void AddLine(int index, bool turns, bool nextEntersAtEnd, const OVPoint_<int>& exit) {
        if (!turns) {
            mQuad.lines.push_back({index, QS_CONTINUED});
            return;
        }
        // By side; whether the line is left at its end or at its start.
        constexpr int kCorners[4][2] = {{1, 0}, {2, 3}, {3, 0}, {2, 1}};
        const bool isLevel = mLines[size_t(index)].GetLineDirectionStatus() == 0;
        // The way the next line is followed tells the side: a level line followed by one going
        // down is the top, by one going up the bottom. Left at its end, the top yields corner 1,
        // the top right.
        const int side = isLevel ? (nextEntersAtEnd ? QS_BOTTOM : QS_TOP) : (nextEntersAtEnd ? QS_RIGHT : QS_LEFT);
        mQuad.lines.push_back({index, side});
        mQuad.corners[size_t(kCorners[side][mExitsAtStart])] = exit;
        ++mCornerCount;
    }

    // Three sides and a last one that nearly meets the first: the corner lies where both cross.
    bool CloseAfter(int last) {
        constexpr int kTurns = 3, kWidestMiss = 3;
        constexpr int kCornerOf[2][2] = {{0, 1}, {3, 2}};  // top or bottom, left or right
        if (mCornerCount != kTurns) return false;
        const OV_ContourLine &first = mLines[size_t(mQuad.lines.front().index)], &line = mLines[size_t(last)];
        const float miss = std::min(std::abs(first.CalcDistanceToPoint(line.GetStartPoint())),
                                    std::abs(first.CalcDistanceToPoint(line.GetEndPoint())));
        // With a gap of 4, the last line may stay up to 12 pixels off the first.
        if (miss > float(kWidestMiss * mGap)) return false;
        // The side numbers add up to 6, so subtracting the three recorded ones leaves the fourth:
        // top, right and bottom give 6 - 0 - 3 - 1 = 2, the left.
        int missing = QS_TOP + QS_BOTTOM + QS_LEFT + QS_RIGHT, firstSide = kNone;
        for (const LineQuad::Line& entry : mQuad.lines) {
            if (entry.side == QS_CONTINUED) continue;
            missing -= entry.side;
            if (firstSide == kNone) firstSide = entry.side;
        }
        // Repeated sides can push the result out of range, as right, bottom, right do with 6 - 7 =
        // -1. The missing side must also cross the first one, since the two share the last corner.
        if (missing < QS_TOP || missing > QS_RIGHT || (missing < QS_LEFT) == (firstSide < QS_LEFT)) return false;
        const int level = std::min(missing, firstSide), upright = std::max(missing, firstSide);
        mQuad.lines.push_back({last, missing});
        // If no intersection is found the caller drops the quad, so the line added above does no
        // harm.
        return CalcLinesIntersection(first, line, mQuad.corners[size_t(kCornerOf[level][upright - QS_LEFT])]);
    }

    const std::vector<OV_ContourLine>& mLines;
    const std::vector<int>& mCandidates;
    int mGap;
    bool mClosesLastCorner;
    // Indexed by position among the candidates, not by line index.
    std::vector<bool> mIsFree;
    LineQuad mQuad;
    int mCornerCount = 0;
    bool mExitsAtStart = false;  // of the current line
};

}  // namespace

int LineQuad::FindLine(int side) const {
    // Where several lines make up a side, the earlier pieces are marked as continued, so this
    // finds the piece that was left at the corner.
    const auto found = std::find_if(lines.begin(), lines.end(), [side](const Line& line) { return line.side == side; });
    return found == lines.end() ? kNone : found->index;
}

void OrientAlongAxes(std::vector<OV_ContourLine>& lines) {
    for (OV_ContourLine& line : lines) {
        // Level lines are compared by x, others by y. A level line from x = 30 to x = 10 is
        // reversed; equal coordinates leave it as it is.
        const int axis = line.GetLineDirectionStatus() == 0 ? 0 : 1;
        if (line.GetStartPoint()[axis] > line.GetEndPoint()[axis]) line.ReverseLine();
    }
}

std::vector<LineQuad> TraceLineQuads(const std::vector<OV_ContourLine>& lines, const std::vector<int>& candidates,
                                     int mostGap, bool closesLastCorner) {
    return QuadTracer(lines, candidates, mostGap, closesLastCorner).Run();
}

}  // namespace orvane::lvx
