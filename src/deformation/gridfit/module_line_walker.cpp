/*
 * Follows a row or column of alternating modules step by step, noting a point at each change of
 * colour, and then uses such points to find and join the line groups beside the walk.
 * WalkModuleLine hands the work to a Walker, whose steps look for crossing lines first and probe
 * the image for ink when none fits. AttachTraceToGroup takes the finished points, picks a first
 * group near their beginning and extends it for as long as matching groups follow.
 */
#include "deformation/gridfit/module_line_walker.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "pipeline/geometry_helpers.h"
#include "platform/base/mathutils.h"

namespace orvane::lvx {
namespace {

constexpr int kNone = GroupedLine::kNone;

// Keeps the context and the walk by reference, so both must outlive it. Run moves the trace out,
// which makes a Walker good for one walk only.
class Walker {
public:
    // With modules of 12 pixels the probe radius is 3 and the offset 4, or -4 on a backward walk.
    // The lower limits keep all sizes at 1 or more for tiny modules.
    Walker(const LineContext& context, const ModuleLineWalk& walk)
        : mContext(context),
          mWalk(walk),
          mAxis(walk.axis),
          mSign(walk.forward ? 1 : -1),
          mModule(std::max(context.roundedModuleSize, 1)),
          mProbeRadius(mModule < 4 ? 1 : mModule / 4),
          mProbeOffset((mModule < 3 ? 1 : mModule / 3) * mSign),
          mPlace(walk.start),
          mStepLength(mModule) {
        mStep = {mPlace, context.GetOrientationAt(mPlace, mAxis), double(mModule)};
    }

    ModuleLineTrace Run() {
        constexpr int kMostSteps = 150;
        for (int steps = 0; steps < kMostSteps; ++steps) {
            // An exit request returns the points so far without setting endedNormally, whereas
            // running out of steps counts as a normal end.
            if (mContext.IsNeedExiting()) return std::move(mTrace);
            if (const std::optional<bool> end = Step()) {
                mTrace.endedNormally = *end;
                return std::move(mTrace);
            }
        }
        mTrace.endedNormally = true;
        return std::move(mTrace);
    }

private:
    struct Crossing {
        int line;
        float score;
    };

    // Whether the walk ended normally, nothing while it goes on.
    std::optional<bool> Step() {
        const OV_Quad window = MakeWindow();
        if (IsOutsideImage(window)) return true;
        // Has to precede HasArrived, which looks at whether there are crossings.
        CollectLines(window);
        if (HasArrived()) return true;
        if (mCrossings.empty() || !TakeCrossing()) {
            LookForChange();
        } else if (mWalk.stopGroup != kNone &&
                   mContext.GroupOf(mCrossings.front().line) == mContext.Representative(mWalk.stopGroup)) {
            return true;
        }
        // One lost module and two misses beside the walk are tolerated; the next of either kind
        // makes the walk fail.
        if (mGapCount > 1 || mMissCount > 2) return false;
        // No change for more than two modules means the pattern has stopped. That is a normal end
        // if the points cover enough of the way: for a distance of 200 to the target, 160 will do
        // and 150 won't.
        if (!mTrace.points.empty() && std::abs(mTrace.points.back()[mAxis] - mPlace[mAxis]) > 2 * mModule) {
            const double covered = mTrace.points.back().DistanceTo(mTrace.points.front());
            return covered >= 0.8 * mWalk.start.DistanceTo(mWalk.target);
        }
        return MoveOn() ? std::nullopt : std::optional(false);
    }

    OV_Quad MakeWindow() const {
        const int along = MathUtils::truncate(0.5 * mModule), across = MathUtils::truncate(0.6 * mModule);
        return mAxis == 0 ? BoxAround(mPlace, along, across) : BoxAround(mPlace, across, along);
    }

    bool IsOutsideImage(const OV_Quad& window) const {
        return std::all_of(window.GetVertices().begin(), window.GetVertices().end(), [this](const OVPoint_<int>& p) {
            return p.x < 0 || p.y < 0 || p.x > mContext.Width() || p.y > mContext.Height();
        });
    }

    void CollectLines(const OV_Quad& window) {
        mCrossings.clear();
        mParallel = kNone;
        const int cross = 1 - mAxis;
        for (int index : mContext.FindLinesIn(window)) {
            const OV_ContourLine& line = mContext.lines[index];
            const OVPoint_<int>&start = line.GetStartPoint(), &end = line.GetEndPoint();
            if (line.GetLineDirectionStatus() == mAxis) {
                const bool isBeside =
                    start[mAxis] - 0.5f * mModule < mPlace[mAxis] && mPlace[mAxis] < end[mAxis] + 0.5f * mModule;
                // The first parallel line that fits is kept. It later serves as the rail that
                // holds the walk in its row.
                if (mParallel == kNone && isBeside && std::abs(line.CalcDistanceToPoint(mPlace)) < 0.6f * mModule) {
                    mParallel = index;
                }
                continue;
            }
            if (mPlace[cross] < start[cross] - 0.3f * mModule || mPlace[cross] > end[cross] + 0.3f * mModule) continue;
            const float distance = PointToSegmentDistance(mPlace, line);
            if (mTrace.points.empty()) {
                // Before the first point a line should lie ahead. One slightly behind is accepted
                // too, as the start may already be just past the first edge.
                const float ahead = mSign * (CrossCoordinateAt(line, cross, mPlace[cross]) - mPlace[mAxis]);
                if (distance < 0.7f * mModule && (ahead >= 0 || distance < 0.2f * mModule)) {
                    mCrossings.push_back({index, distance});
                }
            } else {
                // The distance from the last point keeps the edge just noted from being taken
                // again, and as the score it puts the next edge along the way first.
                const float fromLast = PointToSegmentDistance(mTrace.points.back(), line);
                if (distance < 0.5f * mModule && fromLast > 0.5f * mStepLength) mCrossings.push_back({index, fromLast});
            }
        }
        std::stable_sort(mCrossings.begin(), mCrossings.end(), [](auto& a, auto& b) { return a.score < b.score; });
    }

    bool HasArrived() const {
        const auto isBehind = [this](const OVPoint_<int>& p) {
            // The sign lets one comparison serve both directions: walking backward, place 99 is
            // past a target at 100. A coordinate of -1 means that no limit is set.
            return p[mAxis] != -1 && mSign * p[mAxis] < mSign * mPlace[mAxis];
        };
        // A crossing still in the window is taken before the target ends the walk, so the last
        // edge isn't lost.
        if (mWalk.stopGroup == kNone && mCrossings.empty() && isBehind(mWalk.target)) return true;
        if (isBehind(mWalk.stopLimit)) return true;
        return mPlace[mAxis] < 0 || mPlace[mAxis] >= mContext.Size(mAxis);
    }

    // Half a module off the line beside the walk, on the walk's side.
    float CoordinateBesideParallel(int besideWhenEqual) const {
        const float cross = CrossCoordinateAt(mContext.lines[mParallel], mAxis, mPlace[mAxis]);
        const int own = mPlace[1 - mAxis];
        const float half = 0.5f * mModule;
        if (own == cross) return cross + besideWhenEqual * half;
        return own < cross ? cross - half : cross + half;
    }

    OVPoint_<int> PlaceOnCrossing(const OV_ContourLine& line) const {
        const float length = line.GetRealLength();
        // A line about as long as a module is the edge of a single one, so its middle is the
        // middle of the row. A longer edge spans several modules and its middle could pull the
        // walk out of the row.
        if (length > 0.4f * mModule && length < 1.1f * mModule) return line.GetMidPoint();
        OVPoint_<int> place = mPlace;
        if ((mParallel == kNone || length < mModule) && CalcLinesIntersection(line, mStep, place)) return place;
        if (mParallel == kNone) return mPlace;
        const int cross = 1 - mAxis, side = line.GetMidPoint()[cross] - mPlace[cross];
        const float coordinate = CoordinateBesideParallel((side > 0) - (side < 0));
        place[cross] = MathUtils::truncate(coordinate + 0.5f);
        place[mAxis] = MathUtils::truncate(CrossCoordinateAt(line, cross, coordinate) + 0.5f);
        return place;
    }

    // The offset carries the walk's sign, so a negated mProbeOffset looks at what has just been
    // passed in either direction.
    bool IsInkAt(OVPoint_<int> place, int offset) const {
        place[mAxis] += offset;
        return mContext.HasForegroundNear(place, mProbeRadius);
    }

    void AddPoint(const OVPoint_<int>& point, int group) {
        // Points and groups grow together and share their indices; kNone marks a point without a
        // line.
        mTrace.points.push_back(point);
        mTrace.groups.push_back(group);
        if (mWalk.sideProbe == SideProbe::kNone) return;
        OVPoint_<int> beside = point;
        beside[1 - mAxis] += mWalk.sideProbe == SideProbe::kSmaller ? -mModule : mModule;
        if (!mContext.HasForegroundNear(beside, mProbeRadius)) ++mMissCount;
    }

    // False when the colour before the line isn't the one to come: that happens once before a module counts as lost.
    bool TakeCrossing() {
        const int line = mCrossings.front().line, group = mContext.GroupOf(line);
        const OVPoint_<int> place = PlaceOnCrossing(mContext.lines[line]);
        // mExpectsInk starts as false: the side before the first edge should be light, and each
        // change noted flips it.
        if (IsInkAt(place, -mProbeOffset) == mExpectsInk) {
            mExpectsInk = !mExpectsInk;
        } else if (!mIsPending) {
            return false;
        } else {
            // A change was missed in between, so the start of the last step stands in for it. Two
            // changes leave the expected colour as it was, hence no flip here.
            AddPoint(mStep.GetStartPoint(), kNone);
            ++mGapCount;
        }
        mPlace = place;
        AddPoint(place, group);
        mIsPending = false;
        return true;
    }

    void LookForChange() {
        if (mParallel != kNone) mPlace[1 - mAxis] = MathUtils::truncate(CoordinateBesideParallel(-1) + 0.5f);
        // A change of colour can show without a line: when light is expected behind, ink ahead but
        // not behind is enough for a point.
        if (IsInkAt(mPlace, -mProbeOffset) == mExpectsInk && IsInkAt(mPlace, mProbeOffset) != mExpectsInk) {
            AddPoint(mPlace, kNone);
            mExpectsInk = !mExpectsInk;
            mIsPending = false;
        } else {
            mIsPending = true;
        }
    }

    bool MoveOn() {
        const std::vector<OVPoint_<int>>& points = mTrace.points;
        if (points.empty()) {
            mStepLength = mModule / 2;
        } else if (points.size() < 3) {
            mStepLength = mModule;
        } else {
            const OVPoint_<int>* last = &points.back();
            // Takes the spacing of the two points before the last one, hence the need for three:
            // after 100, 111 and 123 with modules of 12 pixels the step is 11. The module size
            // caps it, so a gap doesn't lengthen the stride.
            mStepLength = std::min(mModule, MathUtils::truncate(last[-1].DistanceTo(last[-2])));
        }
        const int orientation = mContext.GetOrientationAt(mPlace, mAxis);
        const int heading = mWalk.forward ? orientation : (orientation + 180) % 360;
        mStep = {mPlace, heading, double(std::max(mStepLength, 1))};
        const bool wasInside = mContext.IsInImage(mPlace);
        mPlace = mStep.GetEndPoint();
        // One step over the image border is allowed; a second one from outside to outside ends the
        // walk.
        return wasInside || mContext.IsInImage(mPlace);
    }

    const LineContext& mContext;
    const ModuleLineWalk& mWalk;
    // Initialised in this order, which matters because the probe sizes are computed from mSign and
    // mModule.
    const int mAxis, mSign, mModule, mProbeRadius, mProbeOffset;
    OVPoint_<int> mPlace;
    // The move that led to mPlace; the next step intersects it with the crossing line.
    OV_LineSegmentEnhanced mStep;
    int mStepLength;
    std::vector<Crossing> mCrossings;
    int mParallel = kNone;
    bool mExpectsInk = false;
    bool mIsPending = false;  // the last place didn't fit
    int mGapCount = 0, mMissCount = 0;
    ModuleLineTrace mTrace;
};

// The group beside one of the walk's first points, with an end near it.
int FindFirstGroup(const LineContext& context, const std::vector<OVPoint_<int>>& points, bool onSmallerSide,
                   int direction) {
    // Each try also reads the following point, so the caller must pass at least five.
    constexpr size_t kTries = 4;
    const int cross = 1 - direction;
    for (size_t i = 0; i < kTries; ++i) {
        int nearest = kNone;
        double nearestDistance = HUGE_VAL;
        for (int index : context.FindLinesIn(BoxAround(points[i], context.roundedModuleSize))) {
            const OV_ContourLine& line = context.lines[index];
            if (line.GetLineDirectionStatus() != direction) continue;
            const double toStart = points[i].DistanceTo(line.GetStartPoint()),
                         toEnd = points[i].DistanceTo(line.GetEndPoint());
            const OVPoint_<int>& end = toStart < toEnd ? line.GetStartPoint() : line.GetEndPoint();
            const bool isNearer =
                std::abs(points[i][direction] - end[direction]) <= std::abs(points[i + 1][direction] - end[direction]);
            // An end closer to the next point is left to the next try.
            if ((end[cross] < points[i][cross]) != onSmallerSide || !isNearer) continue;
            if (std::min(toStart, toEnd) >= nearestDistance) continue;
            nearest = index;
            nearestDistance = std::min(toStart, toEnd);
        }
        if (nearest != kNone) return context.GroupOf(nearest);
    }
    return kNone;
}

// By how close an end lies to half a module beside the walk.
int ScoreBesideWalk(const std::vector<OVPoint_<int>>& points, const OVPoint_<int>& end, bool onSmallerSide, int sign,
                    int direction, float moduleSize) {
    for (size_t k = 0; k + 1 < points.size(); ++k) {
        const int before = points[k][direction] - end[direction], after = points[k + 1][direction] - end[direction];
        // Finds the two points between which the end lies along the walk.
        if (sign * before >= 1 || sign * after < 0) continue;
        const OVPoint_<int>& nearest = std::abs(before) < std::abs(after) ? points[k] : points[k + 1];
        if ((end[1 - direction] < nearest[1 - direction]) != onSmallerSide) return 0;
        // With modules of 12 pixels a distance of 6 scores 100, 9 scores 50, and 12 or more scores
        // 0.
        const float halves = float(2 * end.DistanceTo(nearest)) / moduleSize;
        return std::max(0, 100 - MathUtils::round(std::abs(halves - 1) * 100));
    }
    return 0;
}

}  // namespace

ModuleLineTrace WalkModuleLine(const LineContext& context, const ModuleLineWalk& walk) {
    return Walker(context, walk).Run();
}

int AttachTraceToGroup(LineContext& context, const std::vector<OVPoint_<int>>& points, bool onSmallerSide, bool atEnd,
                       int direction) {
    constexpr size_t kFewestPoints = 5;
    constexpr int kLeastScore = 20;
    if (points.size() < kFewestPoints) return kNone;
    const int group = FindFirstGroup(context, points, onSmallerSide, direction);
    if (group == kNone) return kNone;

    const int sign = atEnd ? 1 : -1;
    GroupedLine& line = context.groups[group];
    for (int steps = context.MostSteps(); steps > 0; --steps) {
        const OVPoint_<int> end = line.EndPoint(!atEnd);
        int heading = context.GetOrientationAt(end, direction);
        if (!atEnd) heading = (heading + 180) % 360;
        const OVPoint_<int> place =
            OV_LineSegmentEnhanced(end, heading, MathUtils::truncate(context.moduleSize)).GetEndPoint();
        // Past the last point there is nothing to score against, so the group isn't extended
        // further.
        if (sign * place[direction] > sign * points.back()[direction]) break;

        const OV_Quad window = BoxAround(place, context.roundedModuleSize);
        int best = kNone, bestScore = kLeastScore;
        for (int other : context.FindGroupsIn(window, direction)) {
            const OVPoint_<int>& facingEnd = context.groups[other].EndPoint(atEnd);
            if (other == group || window.CalcPointPositionRelation(facingEnd) == QPR_OUTSIDE) continue;
            const int score = ScoreBesideWalk(points, facingEnd, onSmallerSide, sign, direction, context.moduleSize);
            // The first candidate has to beat kLeastScore, later ones the best so far; on a tie
            // the earlier one stays.
            if (score <= bestScore) continue;
            best = other;
            bestScore = score;
        }
        if (best == kNone) break;
        // Joining moves the end of the line outwards, and the next round goes on from there.
        line.MergeGroup(best, !atEnd);
    }
    return group;
}

}  // namespace orvane::lvx
