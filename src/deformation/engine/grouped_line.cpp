/*
 * Implements a grid line as an ordered chain of contour segments with traced points beyond both
 * ends, and the walker that finds where two such lines cross. Positions are given along the line's
 * direction, 0 for x and 1 for y, and answers are the coordinate across it. The code relies on
 * segments being ordered by rising position, and on traced points being stored from the chain
 * outwards. Segments are indices into the shared context, whose lineInfos must name the owning
 * group, so whatever changes a chain updates both. For crossings, each line first needs a tracer
 * made from its final points.
 */
#include "deformation/engine/grouped_line.h"

#include <algorithm>
#include <climits>
#include <cmath>

#include "deformation/engine/line_records.h"
#include "pipeline/geometry_helpers.h"
#include "platform/base/mathutils.h"

namespace orvane::lvx {
namespace {

// Keeps the entries of `first` and appends those of `second` that it doesn't hold.
std::vector<int> Joined(const std::vector<int>& first, const std::vector<int>& second) {
    std::vector<int> joined = first;
    for (int value : second) {
        if (std::find(first.begin(), first.end(), value) == first.end()) joined.push_back(value);
    }
    return joined;
}

}  // namespace

float PointToSegmentDistance(const OVPoint_<int>& point, const OV_LineSegmentEnhanced& segment, bool* isBeside) {
    const OVPoint_<int>&a = segment.GetStartPoint(), &b = segment.GetEndPoint();
    const double length = a.DistanceTo(b);
    // Computed in double because products of pixel coordinates could overflow an int.
    const double dot = (double(b.x) - a.x) * (double(point.x) - a.x) + (double(b.y) - a.y) * (double(point.y) - a.y);
    const double foot = length > 0 ? dot / length : 0;
    const bool lies = foot >= 0 && foot <= length;
    if (isBeside) *isBeside = lies;
    if (lies) return std::abs(segment.CalcDistanceToPoint(point));
    // Beyond the ends, the distance goes to the nearer end point. For a segment from (0,0) to
    // (10,0) and the point (13,4), the foot is at 13, so the result is 5 and isBeside is false.
    return float(point.DistanceTo(foot < 0 ? a : b));
}

float CrossCoordinateAt(const OV_LineSegmentEnhanced& line, int axis, double along) {
    const OVPoint_<int>& start = line.GetStartPoint();
    // A segment square to the axis has no single answer; its start is used, which also avoids a
    // division by zero.
    if (start[axis] == line.GetEndPoint()[axis]) return float(start[1 - axis]);
    return axis == 0 ? line.CalcY(along) : line.CalcX(along);
}

int AngleDifference(int a, int b) {
    // The second remainder makes negative differences positive, giving 0 to 359 before the fold to
    // -179 to 180. So 10 and 350 give 20, 350 and 10 give -20, and opposite angles give 180.
    const int difference = ((a - b) % 360 + 360) % 360;
    return difference > 180 ? difference - 360 : difference;
}

void SortUnique(std::vector<int>& values) {
    std::sort(values.begin(), values.end());
    values.erase(std::unique(values.begin(), values.end()), values.end());
}

// The first line sets the direction for good, and the group takes ownership of that line at once.
GroupedLine::GroupedLine(LineContext* context, int id, int line)
    : context(context), id(id), direction(context->lines[line].GetLineDirectionStatus()), segments{line} {
    context->lineInfos[line].groupIndex = id;
}

const OVPoint_<int>& GroupedLine::FirstPoint() const { return FirstSegment().GetStartPoint(); }
const OVPoint_<int>& GroupedLine::LastPoint() const { return LastSegment().GetEndPoint(); }
const OV_ContourLine& GroupedLine::FirstSegment() const { return context->lines[segments.front()]; }
const OV_ContourLine& GroupedLine::LastSegment() const { return context->lines[segments.back()]; }

// Returns a reference into the traced points or a contour line, so it must not be held while those
// points are replaced.
const OVPoint_<int>& GroupedLine::OuterPoint(bool atStart) const {
    const std::vector<OVPoint_<int>>& traced = atStart ? startPoints : endPoints;
    return traced.empty() ? EndPoint(atStart) : traced.back();
}

const OVPoint_<int>& GroupedLine::ChainPoint(size_t index) const {
    // Even indices are segment starts and odd ones segment ends: index 5 is the end of segment 2.
    // Hence the stretch from an odd index to the next is a gap between segments.
    return context->lines[segments[index / 2]].GetVertex(int(index % 2));
}

std::vector<OVPoint_<int>> GroupedLine::PolylinePoints() const {
    // Start points are stored outwards, so they are reversed to make the whole polyline run in
    // rising order.
    std::vector<OVPoint_<int>> points(startPoints.rbegin(), startPoints.rend());
    for (size_t i = 0; i < ChainPointCount(); ++i) points.push_back(ChainPoint(i));
    points.insert(points.end(), endPoints.begin(), endPoints.end());
    return points;
}

bool GroupedLine::IsShortPiece() const {
    constexpr float kShortestModules = 0.7f;
    return segments.size() == 1 && FirstSegment().GetRealLength() < kShortestModules * context->moduleSize;
}

void GroupedLine::AppendSegment(int line) {
    segments.push_back(line);
    context->lineInfos[line].groupIndex = id;
}

void GroupedLine::PrependSegment(int line) {
    segments.insert(segments.begin(), line);
    context->lineInfos[line].groupIndex = id;
}

// Takes over the other group's segments, and on the joined side its traced points, blockers and
// links. What this group had there described the gap that is now closed; the opposite side stays
// untouched. The absorbed group isn't cleared, and LinkGroupEnds still reads its start links
// afterwards.
void GroupedLine::MergeGroup(int group, bool atFront) {
    group = context->Representative(group);
    if (group < 0 || group == id) return;
    GroupedLine& other = context->groups[group];
    // The absorbed group stays in the list under this id, which leads old indices to the group
    // that holds its lines.
    other.id = id;
    for (int line : other.segments) context->lineInfos[line].groupIndex = id;
    if (atFront) {
        segments.insert(segments.begin(), other.segments.begin(), other.segments.end());
        startPoints = other.startPoints;
        startBlockers = other.startBlockers;
        startLinks = other.startLinks;
        neighbourLinesA = Joined(other.neighbourLinesA, neighbourLinesA);
        neighbourLinesB = Joined(other.neighbourLinesB, neighbourLinesB);
    } else {
        segments.insert(segments.end(), other.segments.begin(), other.segments.end());
        endPoints = other.endPoints;
        endBlockers = other.endBlockers;
        endLinks = other.endLinks;
        neighbourLinesA = Joined(neighbourLinesA, other.neighbourLinesA);
        neighbourLinesB = Joined(neighbourLinesB, other.neighbourLinesB);
    }
    referenceNeighbours.insert(referenceNeighbours.end(), other.referenceNeighbours.begin(),
                               other.referenceNeighbours.end());
    // Both groups may have had the same reference, so duplicates are removed.
    SortUnique(referenceNeighbours);
}

// The result says whether the bridge was long enough to search, not whether a line was added.
bool GroupedLine::TryExtendWith(const OV_LineSegmentEnhanced& bridge, bool atFront) {
    if (bridge.GetPixelLength() < 2) return false;
    for (int line : FindCandidateSegments(bridge, atFront)) {
        const int group = context->GroupOf(line);
        if (group == id) continue;
        if (group >= 0) context->groups[group].id = id;
        // Each line goes outside the one before it, so candidates have to come in order from the
        // chain outwards.
        if (atFront) {
            PrependSegment(line);
        } else {
            AppendSegment(line);
        }
    }
    return true;
}

// The piece of the chain, segment or gap, that holds this place; the first or last segment beyond the ends.
OV_LineSegmentEnhanced GroupedLine::ChainPieceAt(int along) const {
    // Stops at the first piece that ends at or after the place. With chain points at 0, 10, 14 and
    // 30, place 12 gives the gap from 10 to 14, -5 the first segment and 50 the last.
    size_t piece = 0;
    while (ChainPoint(piece + 1)[direction] < along && piece + 2 < ChainPointCount()) ++piece;
    return {ChainPoint(piece), ChainPoint(piece + 1)};
}

float GroupedLine::DistanceToPoint(const OVPoint_<int>& point) const {
    constexpr float kBeyond = -1;
    const int along = point[direction];
    // Traced extensions don't count here. Callers must test for the negative value before they use
    // the distance.
    if (along < FirstPoint()[direction] || along > LastPoint()[direction]) return kBeyond;
    return PointToSegmentDistance(point, ChainPieceAt(along));
}

float GroupedLine::AverageDistanceTo(const GroupedLine& other) const {
    float sum = 0;
    int count = 0;
    // Measures from the midpoints of the other group's segments, so swapping the groups can change
    // the result. Each segment weighs the same whatever its length, and those beyond this chain
    // are left out.
    for (int line : other.segments) {
        const float distance = DistanceToPoint(context->lines[line].GetMidPoint());
        if (distance < 0) continue;
        sum += distance;
        ++count;
    }
    return count == 0 ? -1 : sum / count;
}

int GroupedLine::GetCoordAt(int along) const {
    const OVPoint_<int>&first = OuterPoint(true), &last = OuterPoint(false);
    // Beyond the outer points the coordinate of the nearest one is held, so sorting and
    // interpolation get a usable number there.
    if (along < first[direction]) return first[1 - direction];
    if (along > last[direction]) return last[1 - direction];
    const std::vector<OVPoint_<int>> points = PolylinePoints();
    size_t piece = 0;
    while (points[piece + 1][direction] < along) {
        if (piece + 2 >= points.size()) return kNoCoordinate;
        ++piece;
    }
    // Cuts off the fraction, whereas GetExtendedCoordAt rounds: 3.7 becomes 3 here and 4 there.
    return MathUtils::truncate(CrossCoordinateAt({points[piece], points[piece + 1]}, direction, along));
}

// Unlike GetCoordAt, this reports where the line is unknown. Up to one module beyond the chain,
// the end segment is prolonged; farther out the traced points decide, and past the last of them
// the result is kNoCoordinate.
int GroupedLine::GetExtendedCoordAt(int along) const {
    const int step = context->roundedModuleSize;
    const bool isBefore = along < FirstPoint()[direction] - step;
    if (!isBefore && along <= LastPoint()[direction] + step) {
        return MathUtils::round(CrossCoordinateAt(ChainPieceAt(along), direction, along));
    }
    OVPoint_<int> previous = EndPoint(isBefore);
    for (const OVPoint_<int>& point : isBefore ? startPoints : endPoints) {
        if (isBefore ? point[direction] <= along : point[direction] >= along) {
            return MathUtils::round(CrossCoordinateAt({previous, point}, direction, along));
        }
        previous = point;
    }
    return kNoCoordinate;
}

float GroupedLine::ChainLength() const {
    double length = 0;
    // Gaps between segments count as length here, while PointsAtFractions leaves them out.
    for (size_t i = 0; i + 1 < ChainPointCount(); ++i) length += ChainPoint(i).DistanceTo(ChainPoint(i + 1));
    return float(length);
}

bool GroupedLine::PointAtFraction(OVPoint_<int>& out, float fraction) const {
    // Written as a negation so that NaN is refused too.
    if (!(fraction >= 0 && fraction <= 1) || segments.empty()) return false;
    const double target = double(ChainLength()) * fraction;
    double walked = 0;
    for (size_t i = 0; i + 1 < ChainPointCount(); ++i) {
        const OVPoint_<int>&from = ChainPoint(i), &to = ChainPoint(i + 1);
        const double length = from.DistanceTo(to);
        walked += length;
        // The last piece is accepted even if rounding leaves the target slightly beyond it.
        if (walked < target && i + 2 < ChainPointCount()) continue;
        // Measured back from the piece's end. With pieces of 10, 4 and 26 and fraction 0.5, the
        // target is 20 and walked reaches 40 in the third piece, so rest is 20 / 26 and the point
        // lies 6 into that piece.
        const double rest = length > 0 ? std::clamp((walked - target) / length, 0.0, 1.0) : 0;
        out = {MathUtils::round(float(to.x * (1 - rest) + from.x * rest)),
               MathUtils::round(float(to.y * (1 - rest) + from.y * rest))};
        return true;
    }
    return false;
}

// Shares are steps, not positions, and the result has one point more than there are shares. For a
// total of 40 and shares 0.25, 0.25 and 0.5, the points lie at 0, 10, 20 and the end. The last
// point is always the chain's own, so the final share isn't measured when there are several.
std::vector<OVPoint_<int>> GroupedLine::PointsAtFractions(const std::vector<float>& shares) const {
    std::vector<OVPoint_<int>> points{FirstPoint()};
    if (shares.empty()) return points;
    double total = 0, walked = 0;
    for (int line : segments) total += context->lines[line].GetRealLength();
    double target = total * shares.front();
    for (int line : segments) {
        const OVPoint_<int>&from = context->lines[line].GetStartPoint(), &to = context->lines[line].GetEndPoint();
        // The tiny minimum keeps the division below defined for a segment without length.
        const double length = std::max<double>(context->lines[line].GetRealLength(), 1e-6);
        for (; target <= walked + length && points.size() < shares.size();
             target += total * shares[points.size() - 1]) {
            const double share = (target - walked) / length;
            points.emplace_back(MathUtils::round(float(from.x + (to.x - from.x) * share)),
                                MathUtils::round(float(from.y + (to.y - from.y) * share)));
        }
        walked += length;
    }
    // Rounding can leave a target just past the last segment; such points fall on the chain's end.
    points.resize(shares.size(), LastPoint());
    points.push_back(LastPoint());
    return points;
}

void GroupedLine::InterpolateExtensionPoints(int position, const GroupedLine& before, int positionBefore,
                                             const GroupedLine& after, int positionAfter) {
    const int span = positionAfter - positionBefore;
    if (span == 0) return;
    const auto pointAt = [&](int along) {
        // Weighted by place in the sorted list, which assumes even spacing between the anchors.
        // For anchors at positions 2 and 5 with coordinates 100 and 160, position 3 gets (160 * 1
        // + 100 * 2) / 3 = 120. The 64-bit products can't overflow.
        const int64_t cross = (int64_t{after.GetCoordAt(along)} * (position - positionBefore) +
                               int64_t{before.GetCoordAt(along)} * (positionAfter - position)) /
                              span;
        return direction == 0 ? OVPoint_<int>(along, int(cross)) : OVPoint_<int>(int(cross), along);
    };
    // A step of 0 would keep the loops below from moving.
    const int step = std::max(context->roundedModuleSize, 1), last = context->Size(direction) - 1;
    startPoints.clear();
    // The last step is shortened to land on the border: from a first point at 25 with step 10, the
    // points are at 15, 5 and 0. A chain that begins less than a step from the border gets none.
    for (int along = FirstPoint()[direction] - step; along >= 0; along = along - step < 1 ? 0 : along - step) {
        startPoints.push_back(pointAt(along));
        // Zero would follow zero forever without this.
        if (along == 0) break;
    }
    endPoints.clear();
    for (int along = LastPoint()[direction] + step; along <= last; along = std::min(along + step, last)) {
        endPoints.push_back(pointAt(along));
        if (along == last) break;
    }
}

// Copies the polyline, so later changes to the group don't reach the tracer.
GroupLineSegmentTracer::GroupLineSegmentTracer(const GroupedLine& group)
    : mPoints(group.PolylinePoints()), mAxis(group.direction) {}

void GroupLineSegmentTracer::RestartWhenStuck() {
    // Only a tracer whose last move hit an end goes back to the first piece; otherwise it
    // continues from where it stands.
    if (mCanMove) return;
    mPosition = 0;
    mCanMove = true;
}

bool GroupLineSegmentTracer::Advance() {
    // A piece runs from mPosition to the next point, so the last one starts two before the size.
    mCanMove = mPosition + 2 < mPoints.size();
    if (mCanMove) ++mPosition;
    return mCanMove;
}

bool GroupLineSegmentTracer::StepBack() {
    mCanMove = mPosition > 0;
    if (mCanMove) --mPosition;
    return mCanMove;
}

bool GroupLineSegmentTracer::MoveTowards(const GroupLineSegmentTracer& other, const GroupedLine& otherGroup) {
    const size_t before = mPosition;
    // This reference keeps naming the old point while the position moves on, because the points
    // themselves don't change.
    const OVPoint_<int>& next = mPoints[mPosition + 1];
    // A line that was stopped before it got here still tells the way.
    const int traced = otherGroup.GetExtendedCoordAt(next[1 - mAxis]);
    const int target = traced == GroupedLine::kNoCoordinate ? otherGroup.GetCoordAt(next[1 - mAxis]) : traced;
    // The target is where the other line passes at this piece's end. Pieces that end short of it
    // can't hold the crossing, so they are skipped.
    if (next[mAxis] < target) {
        while (mCanMove && mPoints[mPosition + 1][mAxis] < target) Advance();
    }
    OVPoint_<int> crossing;
    // A crossing before the start of the piece means that the walker went too far, so it goes back
    // one.
    if (CalcLinesIntersection(CurrentPiece(), other.CurrentPiece(), crossing) &&
        crossing[mAxis] < mPoints[mPosition][mAxis]) {
        StepBack();
        // The piece stepped back to may not lead forward along the axis; then the walker returns
        // to the one it came from.
        if (mPoints[mPosition + 1][mAxis] <= mPoints[mPosition][mAxis] && mCanMove) Advance();
    }
    // Intersect stops once neither walker changes its position in its turn.
    return mPosition != before;
}

// Lets both walkers approach the crossing in turn, each aiming at where the other line lies. Both
// groups need a tracer beforehand. Lines of the same direction give false and INT_MIN coordinates.
bool GroupedLine::Intersect(const GroupedLine& other, OVPoint_<int>& out) {
    constexpr int kMostMoves = 52;
    if (direction == other.direction) {
        out = {INT_MIN, INT_MIN};
        return false;
    }
    // This group's own walker stays where it got to: its crossings are asked for in order.
    GroupLineSegmentTracer& own = *tracer;
    // A copy, so the other line's tracer stays as it was for the crossings with other lines.
    GroupLineSegmentTracer others = *other.tracer;
    own.RestartWhenStuck();
    others.RestartWhenStuck();
    bool ownMoved = true, othersMoved = true;
    // The cap ends a search in which the two walkers keep stepping back and forth.
    for (int move = 0; move < kMostMoves && (own.CanMove() || others.CanMove()) && (ownMoved || othersMoved); ++move) {
        if (move % 2 == 0) {
            ownMoved = own.MoveTowards(others, other);
        } else {
            othersMoved = others.MoveTowards(own, *this);
        }
    }
    if (CalcLinesIntersection(own.CurrentPiece(), others.CurrentPiece(), out)) return true;
    // Callers that ignore the result still get a point on this line.
    out = own.CurrentPiece().GetMidPoint();
    return false;
}

}  // namespace orvane::lvx
