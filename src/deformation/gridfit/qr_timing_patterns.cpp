/*
 * Follows a timing pattern from one finder pattern to the other and records each module border
 * together with the line group that crosses there. The walk goes about a module at a time: it
 * looks at the lines around the estimated place, moves onto a crossing line or else a change of
 * ink, and corrects its heading from nearby lines. TraceTimingPatterns picks the pair of finder
 * patterns for each axis and stores the points and groups, which the joining of borders and the
 * line lists use later. It needs the finder patterns' anchors, spans and angles to be known.
 */
#include <algorithm>
#include <cmath>
#include <utility>

#include "deformation/gridfit/qr_grid.h"
#include "pipeline/geometry_helpers.h"
#include "platform/base/mathutils.h"

namespace orvane::lvx {
namespace {

constexpr int kNone = GroupedLine::kNone;

// Makes angles near zero fit for averaging: 350 becomes -10, so together with 10 the mean is 0 and
// not 180.
int SignedAngle(int angle) { return angle > 180 ? angle - 360 : angle; }

// How a timing pattern leaves the finder pattern where the walk begins. Sizes are pixels.
struct TimingStart {
    OVPoint_<int> place;
    int angle;
    int along, across;  // size of a module
    int stepLength;
};

// Goes along a timing pattern from module border to module border.
class TimingPatternWalk {
public:
    // Probe sizes follow the module but never drop below one pixel: 12 pixels give a radius of 3
    // and an offset of 4, while 2 pixels give 1 and 1. The starting place is the first point, so
    // the last point can be read at any time.
    TimingPatternWalk(const LineContext& context, int axis, const TimingStart& start, const OVPoint_<int>& end)
        : mContext(context),
          mAxis(axis),
          mAlong(float(start.along)),
          mAcross(float(start.across)),
          mStepLength(start.stepLength),
          mProbeRadius(start.along < 4 ? 1 : start.along / 4),
          mProbeOffset(start.along < 3 ? 1 : start.along / 3),
          mEnd(end),
          mStep(start.place, start.angle, start.along),
          mPoints{start.place} {}

    void Run() {
        constexpr int kMostSteps = 180;  // there are 177 modules in the largest code
        for (int steps = 0; steps < kMostSteps && !mContext.IsNeedExiting(); ++steps) {
            mPlace = mStep.GetEndPoint();
            // Leaving the image ends the walk without the end point, so the number of points shows
            // that it is incomplete.
            if (!mContext.IsInImage(mStep.GetStartPoint()) && !mContext.IsInImage(mPlace)) return;
            CollectLines();
            // Checked before the crossing is taken, so that the far finder pattern's own border is
            // not recorded as a timing border.
            if (HasArrived()) {
                mPoints.push_back(mEnd);
                return;
            }
            if (mCrossing.line != kNone) {
                mPlace = PlaceOnCrossing(mContext.lines[mCrossing.line]);
                mPoints.push_back(mPlace);
                mGroups.push_back(mContext.GroupOf(mCrossing.line));
            } else {
                // This may add a point but never a group, so afterwards the two lists no longer
                // match one to one.
                LookForChange();
            }
            // The next step starts at the corrected place, or at the estimated one if nothing was
            // found, so a missing border does not stop the walk.
            mStep = {mPlace, ChooseHeading(), double(mStepLength)};
        }
    }

    std::vector<OVPoint_<int>> TakePoints() { return std::move(mPoints); }  // both ends and the borders between
    std::vector<int> TakeGroups() { return std::move(mGroups); }            // what crosses at those borders

private:
    struct NearLine {
        int line = kNone;
        float distance = 0;
    };

    bool HasArrived() const {
        constexpr float kAtEnd = 0.2f;  // modules
        // Having passed the end gives a negative difference and counts as arrival too.
        if (float(mEnd[mAxis] - mPlace[mAxis]) < kAtEnd * mAlong) return true;
        return mCrossing.line != kNone &&
               PointToSegmentDistance(mEnd, mContext.lines[mCrossing.line]) < kAtEnd * mAlong;
    }

    void CollectLines() {
        constexpr float kReach = 0.6f;  // modules
        mParallels.clear();
        // The finds of the last step must not leak into this one, as HasArrived and ChooseHeading
        // read them.
        mNearest = mCrossing = {};
        const OV_Quad window =
            BoxAround(mPlace, MathUtils::truncate(kReach * mAlong), MathUtils::truncate(kReach * mAcross));
        for (int index : mContext.FindLinesIn(window)) {
            const OV_ContourLine& line = mContext.lines[index];
            const float distance = PointToSegmentDistance(mPlace, line);
            if (line.GetLineDirectionStatus() == mAxis) {
                if (distance >= kReach * mAcross || !RunsBeside(line)) continue;
                mParallels.push_back({index, distance});
                if (mNearest.line == kNone || distance < mNearest.distance) mNearest = {index, distance};
            } else if (distance <= kReach * mAlong && CrossesAhead(line)) {
                // Measured from the last border and not from the estimated place, so that a step
                // that went too far does not skip a border.
                const float fromLast = float(line.GetMidPoint().DistanceTo(mPoints.back()));
                if (mCrossing.line == kNone || fromLast < mCrossing.distance) mCrossing = {index, fromLast};
            }
        }
    }

    // With modules of 10 pixels, a line from 100 to 130 counts for places between 95 and 135, and
    // it has to be longer than 4 pixels.
    bool RunsBeside(const OV_ContourLine& line) const {
        constexpr float kOverhang = 0.5f, kLeastLength = 0.4f;  // modules
        const float place = float(mPlace[mAxis]);
        return place > float(line.GetStartPoint()[mAxis]) - kOverhang * mAlong &&
               place < float(line.GetEndPoint()[mAxis]) + kOverhang * mAlong &&
               line.GetRealLength() > kLeastLength * mAlong;
    }

    bool CrossesAhead(const OV_ContourLine& line) const {
        constexpr float kOverhang = 0.3f, kLeastStep = 0.5f;  // modules
        const int cross = 1 - mAxis;
        const float place = float(mPlace[cross]);
        // The least step keeps the border just recorded from being found again: at 10 pixels a
        // line must lie more than 5 away from the last point.
        return place >= float(line.GetStartPoint()[cross]) - kOverhang * mAcross &&
               place <= float(line.GetEndPoint()[cross]) + kOverhang * mAcross &&
               PointToSegmentDistance(mPoints.back(), line) > kLeastStep * mAlong;
    }

    // In the middle of the timing pattern's row or column.
    OVPoint_<int> PlaceOnCrossing(const OV_ContourLine& line) const {
        constexpr float kShortest = 0.5f, kLongest = 1.2f;  // modules, of a line that has the pattern's width
        const float length = line.GetRealLength();
        // A line about one module long belongs to the pattern alone, so its middle is the middle
        // of the row. A longer one also borders neighbouring modules, and its middle may be far
        // off.
        if (length > kShortest * mAcross && length < kLongest * mAcross) return line.GetMidPoint();
        const int cross = 1 - mAxis;
        OVPoint_<int> place = mPlace;
        // If the step and the line do not meet, the line's middle is the only place left.
        if (!CalcLinesIntersection(line, mStep, place)) return line.GetMidPoint();
        float coordinate;
        if (mNearest.line == kNone || length < mAcross) {
            if (length <= mAcross) return place;
            const float half = 0.5f * mAcross, first = float(line.GetStartPoint()[cross]) + half,
                        last = float(line.GetEndPoint()[cross]) - half;
            // Keeps half a module from either end: a line from 100 to 130 with modules of 10
            // allows 105 to 125. A slanted line can span less than a module across, which would
            // put the upper limit below the lower one, and std::clamp does not allow that.
            coordinate = std::clamp(float(place[cross]), first, std::max(first, last));
        } else {
            coordinate = CoordinateBesideNearest(line, place[mAxis]);
        }
        place[cross] = MathUtils::round(coordinate);
        // Taken from the crossing line at the chosen coordinate, so that the point stays on the
        // border even if the line is slanted.
        place[mAxis] = MathUtils::round(CrossCoordinateAt(line, cross, coordinate));
        return place;
    }

    // Away from the line beside the pattern, on the side of the walk.
    float CoordinateBesideNearest(const OV_ContourLine& crossing, int along) const {
        constexpr float kShift = 0.35f;  // modules
        const OV_ContourLine& beside = mContext.lines[mNearest.line];
        const float shift = kShift * mAcross, coordinate = CrossCoordinateAt(beside, mAxis, along);
        const int side = mStep.CalcPointPositionStatus(beside.GetMidPoint());
        if (side == LSTD_LEFT || side == LSTD_RIGHT) {
            // The same side means opposite signs on the two axes, hence the comparison with the
            // axis. A line beside the pattern at 100 with modules of 10 leads to 103.5 or 96.5.
            return coordinate + ((side == LSTD_LEFT) == (mAxis == 0) ? shift : -shift);
        }
        // The line lies on neither side of the step, so the crossing line's middle tells which way
        // the pattern is.
        const float middle = float(crossing.GetMidPoint()[1 - mAxis]);
        return middle == coordinate ? coordinate : coordinate + (middle > coordinate ? shift : -shift);
    }

    // Where no line crosses, ink on one side only tells of a border.
    void LookForChange() {
        constexpr float kShift = 0.3f;  // modules off the line beside the pattern
        if (mNearest.line != kNone) {
            const int cross = 1 - mAxis;
            const float beside = CrossCoordinateAt(mContext.lines[mNearest.line], mAxis, mPlace[mAxis]);
            const float shift = float(mPlace[cross]) < beside ? -kShift : kShift;
            // The place is moved even if no border turns up, which keeps the walk from drifting
            // out of the pattern.
            mPlace[cross] = MathUtils::round(beside + shift * mAcross);
        }
        OVPoint_<int> before = mPlace, behind = mPlace;
        before[mAxis] -= mProbeOffset;
        behind[mAxis] += mProbeOffset;
        // Ink on both sides or on neither leaves no trace of a border, and no point is added.
        if (mContext.HasForegroundNear(before, mProbeRadius) != mContext.HasForegroundNear(behind, mProbeRadius)) {
            mPoints.push_back(mPlace);
        }
    }

    // Degrees: as the lines of the code run here, and those beside the pattern, the nearer the more.
    int ChooseHeading() const {
        // A negative orientation is replaced by 0, so it can be averaged like any other.
        const int field = SignedAngle(std::max(mContext.GetOrientationAt(mPlace, mAxis), 0));
        float sum = 0, weights = 0;
        for (const NearLine& entry : mParallels) {
            const int angle = mContext.lines[entry.line].CalcAngle() % 360;
            if (angle == 45) continue;  // of either direction
            // With modules of 10 pixels, lines at distances 2 and 5 weigh 8 and 5.
            const float weight = (mAxis == 0 ? mAcross : mAlong) - entry.distance;
            sum += weight * float(SignedAngle(angle));
            weights += weight;
        }
        // The field counts four fifths, so a single bad line turns the walk only a little: a line
        // at 5 degrees in a field of 0 gives 1. With no line beside, the axis itself steadies the
        // field: 84 degrees down the column gives (90 + 168) / 3 = 86.
        const int heading =
            weights > 0 ? (MathUtils::round(sum / weights) + 4 * field) / 5 : ((mAxis == 1 ? 90 : 0) + 2 * field) / 3;
        return heading < 0 ? heading + 360 : heading;
    }

    const LineContext& mContext;
    const int mAxis;
    const float mAlong, mAcross;  // size of a module
    const int mStepLength, mProbeRadius, mProbeOffset;
    const OVPoint_<int> mEnd;
    OV_LineSegmentEnhanced mStep;
    OVPoint_<int> mPlace;
    std::vector<NearLine> mParallels;
    NearLine mNearest;   // of those
    NearLine mCrossing;  // the first one behind the last border
    std::vector<OVPoint_<int>> mPoints;
    std::vector<int> mGroups;
};

}  // namespace

void ResistDeformationQRCode::TraceTimingPatterns() {
    // Prefers the pair at the top or left and returns true only if the opposite pair was traced
    // instead. If neither pair is complete, nothing is traced and the result is false. When only
    // the top left pattern is missing, both flags become true.
    const auto traceFirst = [this](int axis, int from, int to, int otherFrom, int otherTo) {
        const bool isUsual = mFinders[from].found && mFinders[to].found;
        if (isUsual) {
            TraceTimingPattern(from, to, axis);
        } else if (mFinders[otherFrom].found && mFinders[otherTo].found) {
            TraceTimingPattern(otherFrom, otherTo, axis);
            return true;
        }
        return false;
    };
    mTimingIsAtBottom = traceFirst(0, kTopLeft, kTopRight, kBottomLeft, kBottomRight);
    mTimingIsAtRight = traceFirst(1, kTopLeft, kBottomLeft, kTopRight, kBottomRight);
}

void ResistDeformationQRCode::TraceTimingPattern(int from, int to, int axis) {
    const FinderLines& finder = mFinders[from];
    // The span along the walk is that of its own axis, and the one across it is that of the other
    // axis.
    const TimingStart start{finder.anchors[axis], finder.angles[axis], finder.spans[axis], finder.spans[1 - axis],
                            finder.spans[0]};
    TimingPatternWalk walk(mContext, axis, start, mFinders[to].anchors[axis]);
    walk.Run();
    mTimingPoints[axis] = walk.TakePoints();
    mTimingGroups[axis] = walk.TakeGroups();
}

}  // namespace orvane::lvx
