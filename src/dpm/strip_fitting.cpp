/*
 * Fits the lines of the strips to the grey picture, then continues the strips to the borders of
 * the code. Fitting goes through each axis in ascending order, since a strip starts from the
 * shifts of the ones before it. Extension steps outward by the pitch, fills gaps on its way up
 * and, where an axis had no strips, creates one and learns the pitch from those that follow. Added
 * strips are marked as fitted, so the fitting passes over them. Once both axes are extended,
 * border strips that look like blank ground are removed if a count is odd.
 */
#include "dpm/strip_fitting.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <utility>

#include "dpm/grid_line_refinement.h"
#include "dpm/mark_statistics.h"
#include "dpm/profile_measures.h"
#include "platform/base/mathutils.h"

namespace orvane::lvx {
namespace {

using Strips = std::vector<ModuleStrip>;

// Mean displacement of the strips before, separately for the start and the end of the lines.
struct TiltCorrection {
    int start = 0, end = 0;
};

// Strips before this one were moved by these amounts.
TiltCorrection CalcTilt(const Strips& strips, size_t index) {
    constexpr size_t kStripsBefore = 3;
    // Up to three strips before this one count; the first strip has none and gets no correction.
    const size_t first = index - std::min(index, kStripsBefore);
    const int count = static_cast<int>(index - first);
    if (count == 0) return {};
    int start = 0, end = 0;
    for (size_t i = first; i < index; ++i) {
        // A positive shift moves the leading line up but the trailing line down, so half their
        // difference is how far the middle of the strip moved. Two strips with shifts 2 and 0 sum
        // to 4, and 4 / (2 * 2) = 1. The division cuts small drifts off to 0.
        start += strips[i].edgeShifts[0] - strips[i].edgeShifts[2];
        end += strips[i].edgeShifts[1] - strips[i].edgeShifts[3];
    }
    return {start / (2 * count), end / (2 * count)};
}

void FitStrip(const DPMDecodeContext& context, Strips& strips, size_t index, int axis) {
    ModuleStrip& strip = strips[index];
    const TiltCorrection tilt = CalcTilt(strips, index);
    // The contrast inside the strip is the yardstick for its edges, so the limits adapt to pale
    // and strong prints alike. With a twoClass of 100, the inward search gets a limit of 50 and
    // the outward one 58.
    const ValuesContrast inside = MeasureBestInteriorLine(context.Grey(), strip, tilt.start, tilt.end, axis);
    const ContrastLimits limits{0.5f * inside.twoClass, 0, 0.45f * inside.extreme};
    const ContrastLimits flatLimits{0.58f * inside.twoClass, 0, 0.55f * inside.extreme};

    const int dot = MathUtils::truncate(context.standardizer.dotScale), pitch = context.pitches[axis][0];
    // Steps grow with the dot: none below 6 pixels, 1 at 6, 3 at 9. Outward, the room between dots
    // counts: dot 10 and pitch 16 give 0.7 * 6, cut to 4.
    const int inwardSteps = dot < 6 ? 0 : dot == 6 ? 1 : dot / 3;
    const int outwardSteps = pitch < 7 ? 1 : MathUtils::truncate(std::max(2.0, 0.7 * std::abs(pitch - dot)));
    const int towardHigher = axis == 0 ? LSTD_LARGER_X : LSTD_LARGER_Y;
    const int towardLower = axis == 0 ? LSTD_SMALLER_X : LSTD_SMALLER_Y;
    const auto findShift = [&](const OV_LineSegmentEnhanced& line, int inward, int outward) {
        // The search works on a copy, so the strip's own line stays put until both shifts are
        // known. Outward steps are tried only when the inward search reports no shift.
        OV_LineSegmentEnhanced probe = line;
        const int shift = StepUntilContrastChange(context.Grey(), probe, inwardSteps, inward, limits);
        return shift != 0 ? shift : StepUntilFlat(context.Grey(), probe, outwardSteps, outward, flatLimits);
    };
    const int leading = findShift(strip.leadingLine, towardHigher, towardLower);
    const int trailing = findShift(strip.trailingLine, towardLower, towardHigher);
    ShiftLine(strip.leadingLine, axis, leading, leading);
    // Inward is toward lower coordinates for the trailing line, hence the minus; edgeShifts keeps
    // the value without it, as CalcTilt expects.
    ShiftLine(strip.trailingLine, axis, -trailing, -trailing);
    strip.edgeShifts = {leading, leading, trailing, trailing};
    strip.fitted = true;
}

// Strips must be in ascending order. Each end of a border is treated by itself: a leading line at
// 48 and the trailing line before it at 53 both move to 50, while ends that leave a gap stay as
// they are.
void RemoveOverlaps(Strips& strips, int axis) {
    for (size_t i = 1; i < strips.size(); ++i) {
        OV_LineSegmentEnhanced &before = strips[i - 1].trailingLine, &line = strips[i].leadingLine;
        int shifts[2][2] = {};
        for (int end = 0; end < 2; ++end) {
            const int low = line.GetVertex(end)[axis], high = before.GetVertex(end)[axis];
            if (low >= high) continue;
            shifts[0][end] = (low + high) / 2 - low;
            shifts[1][end] = (low + high) / 2 - high;
        }
        ShiftLine(line, axis, shifts[0][0], shifts[0][1]);
        ShiftLine(before, axis, shifts[1][0], shifts[1][1]);
    }
}

// The coordinates of a strip's lines: leading start and end, trailing start and end.
using Coordinates = std::array<double, 4>;

Coordinates CoordinatesOf(const ModuleStrip& strip, int axis) {
    return {double(strip.leadingLine.GetStartPoint()[axis]), double(strip.leadingLine.GetEndPoint()[axis]),
            double(strip.trailingLine.GetStartPoint()[axis]), double(strip.trailingLine.GetEndPoint()[axis])};
}

// Continues the strips of one axis to both borders of the code. It holds references into the
// context, so new strips and a learned pitch take effect there at once. Made for a single Run.
class AxisExtension {
public:
    AxisExtension(DPMDecodeContext& context, int axis)
        : mContext(context),
          mAxis(axis),
          mStrips(context.strips[axis]),
          mCode(context.code.boundingBox),
          mPitches(context.pitches[axis]),
          mLow(mCode.Low(axis)),
          mHigh(mCode.High(axis)) {}

    void Run() {
        constexpr float kFull = 0.59f;
        if (mStrips.empty()) {
            CreateFirstStrip();
        } else {
            const int reach =
                PositionOf(mStrips.back().trailingLine, mAxis) - PositionOf(mStrips.front().leadingLine, mAxis);
            mCoverage = static_cast<float>(reach) / std::max(mHigh - mLow, 1);
        }
        // Coverage is measured once, before anything is added, and steers the whole run. A created
        // strip leaves it at 0, so all that follows is fitted to the picture.
        mIsFull = mCoverage > kFull;
        // How far a strip may reach past the code: 1 pixel at pitch 5, 5 pixels at pitch 10. A
        // pitch learned later does not change it.
        mTolerance = mPitches[0] < 6 ? 1 : std::max(3, MathUtils::round(0.4f * mPitches[0]) + 1);
        ExtendToLow();
        ExtendToHigh();
        // New strips are placed without regard to the lines of their neighbours, so overlaps can
        // be settled only at the end.
        RemoveOverlaps(mStrips, mAxis);
    }

private:
    static constexpr int kMostSteps = 100;

    int Refined(int position, double share) const {
        return RefineLinePosition(mContext.Grey(), position, mAxis, mCode,
                                  MathUtils::truncate(std::max(2.0, share * mPitches[0])), 0.2f);
    }

    void CreateFirstStrip() {
        ModuleStrip strip;
        strip.leadingLine = LineAcross(mAxis, Refined(mLow, 0.2), mCode);
        strip.trailingLine = LineAcross(mAxis, Refined(mLow + mPitches[0], 0.2), mCode);
        mStrips.push_back(strip);
        mIsCreated = true;
    }

    std::pair<float, float> StepAt(bool highEnd) const {
        std::pair<float, float> step(mPitches[0], mPitches[1]);
        // On a well covered axis the known pitch is used as it is; otherwise the strips near that
        // end may replace it.
        if (!mIsFull) EstimateLocalStripPitch(mStrips, mAxis, highEnd, step);
        return step;
    }

    // Next to a wide strip the border is less sure.
    int StopTolerance(const ModuleStrip& outermost) const {
        const bool isWide = WidthOf(outermost, mAxis) > 2 * mContext.standardizer.dotScale;
        return isWide ? MathUtils::truncate(1.3 * mTolerance) : mTolerance;
    }

    // One step further; what rounding takes away is given back at the next step.
    std::array<int, 4> Advance(const ModuleStrip& base, const std::pair<float, float>& step, int sign,
                               Coordinates& remainders) const {
        const Coordinates from = CoordinatesOf(base, mAxis);
        std::array<int, 4> to;
        for (int i = 0; i < 4; ++i) {
            // Even entries are line starts and odd ones line ends, each with a step of its own.
            // From 100 with a step of 10.4 the first result is 110, with 0.4 left over; the next
            // is 120.8, rounded to 121. Without the remainder it would be 120, and the error would
            // grow with each strip.
            const double exact = from[i] + sign * (i % 2 == 0 ? step.first : step.second) + remainders[i];
            to[i] = MathUtils::round(static_cast<float>(exact));
            remainders[i] = exact - to[i];
        }
        return to;
    }

    ModuleStrip MakeStrip(const std::array<int, 4>& at) const {
        ModuleStrip strip;
        strip.leadingLine = LineAcross(mAxis, at[0], at[1], mCode);
        strip.trailingLine = LineAcross(mAxis, at[2], at[3], mCode);
        strip.isTwoEdged = true;
        return strip;
    }

    // Each line is laid anew from a single position, so a slant between its ends is given up.
    void FitToImage(ModuleStrip& strip, const std::pair<float, float>& step) const {
        RefineStripEnds(mContext.Grey(), strip, mAxis, step);
        for (OV_LineSegmentEnhanced* line : {&strip.leadingLine, &strip.trailingLine}) {
            *line = LineAcross(mAxis, Refined(PositionOf(*line, mAxis), 0.1), mCode);
        }
    }

    void Add(ModuleStrip strip) {
        // Must come before mLastAdded and mAddedCount change, as the distance is taken to the
        // strip added before. Only an axis that began without strips learns its pitch this way.
        if (mIsCreated) LearnPitch(strip);
        strip.fitted = true;
        mLastAdded = strip;
        ++mAddedCount;
        mStrips.push_back(strip);
        std::stable_sort(mStrips.begin(), mStrips.end(), [this](const ModuleStrip& a, const ModuleStrip& b) {
            return PositionOf(a.leadingLine, mAxis) < PositionOf(b.leadingLine, mAxis);
        });
    }

    void LearnPitch(const ModuleStrip& strip) {
        const Coordinates now = CoordinatesOf(strip, mAxis);
        const Coordinates before = CoordinatesOf(mAddedCount == 0 ? mStrips.front() : mLastAdded, mAxis);
        if (mAddedCount == 0) mLearned = {double(mPitches[0]), double(mPitches[1])};
        for (int end = 0; end < 2; ++end) {
            // Mean movement of the leading and the trailing line at this end. The running mean of
            // distances 10 and 12 is 10 after the first strip and 11 after the second. The rounded
            // result goes into the context's pitches and so sets the default for the next step.
            const int distance = MathUtils::truncate((now[end] - before[end] + now[end + 2] - before[end + 2]) / 2);
            mLearned[end] = (mAddedCount * mLearned[end] + std::abs(distance)) / (mAddedCount + 1);
            mPitches[end] = std::max(1, MathUtils::round(static_cast<float>(mLearned[end])));
        }
    }

    void ExtendToLow() {
        constexpr float kMostToFit = 0.8f;
        Coordinates remainders = {};
        ModuleStrip base = mStrips.front();
        // The number of steps is bounded because fitting may move a strip back, so progress toward
        // the border is not certain.
        for (int i = 0; i < kMostSteps; ++i) {
            const std::pair<float, float> step = StepAt(false);
            std::array<int, 4> at = Advance(base, step, -1, remainders);
            // Tested before the coordinates are limited to the outer bounds, since afterwards a
            // strip too far out could pass. With the code starting at 50 and a tolerance of 5, a
            // strip reaching 46 is still added and one reaching 44 ends the search.
            if (*std::min_element(at.begin(), at.end()) < mLow - StopTolerance(mStrips.front())) return;
            for (int& coordinate : at) coordinate = std::max(coordinate, mContext.outerBounds.Low(mAxis));
            ModuleStrip strip = MakeStrip(at);
            if (mCoverage <= kMostToFit) FitToImage(strip, step);
            Add(strip);
            base = strip;
        }
    }

    void ExtendToHigh() {
        constexpr float kMostToFit = 0.85f;
        Coordinates remainders = {};
        // Starts at the lowest strip rather than the highest, so that gaps between existing strips
        // are filled as well.
        ModuleStrip base = mStrips.front();
        for (int i = 0; i < kMostSteps; ++i) {
            const std::pair<float, float> step = StepAt(true);
            std::array<int, 4> at = Advance(base, step, 1, remainders);
            const int limit = mHigh + StopTolerance(mStrips.back());
            if (std::max(at[2], at[3]) > limit) return;
            // A strip within half a pitch of the expected place, at either end, is taken as the
            // next base and nothing is added. At pitch 10 with 110 expected, a strip at 114 is
            // adopted; if the nearest is at 117, a new one goes in at 110, and the step to 120
            // then finds the one at 117.
            const auto existing = std::find_if(mStrips.begin(), mStrips.end(), [&](const ModuleStrip& strip) {
                return std::abs(strip.leadingLine.GetStartPoint()[mAxis] - at[0]) <= 0.5 * mPitches[0] ||
                       std::abs(strip.leadingLine.GetEndPoint()[mAxis] - at[1]) <= 0.5 * mPitches[1];
            });
            if (existing != mStrips.end()) {
                base = *existing;
                continue;
            }
            // Rounding a narrow strip can bring its two lines together; a strip without width ends
            // the extension.
            if (at[0] == at[2] || at[1] == at[3]) return;
            // The last strip before the border has no successor within the limit. On an axis
            // covered by more than 0.85 it keeps its computed place instead of being fitted.
            const bool isFollowed = at[2] + step.first <= limit && at[3] + step.second <= limit;
            for (int& coordinate : at) coordinate = std::min(coordinate, mContext.outerBounds.High(mAxis));
            ModuleStrip strip = MakeStrip(at);
            if (isFollowed || mCoverage <= kMostToFit) FitToImage(strip, step);
            Add(strip);
            base = strip;
        }
    }

    DPMDecodeContext& mContext;
    const int mAxis;
    Strips& mStrips;
    const PointsExtent& mCode;
    std::array<int, 2>& mPitches;
    const int mLow, mHigh;
    float mCoverage = 0;
    bool mIsFull = false, mIsCreated = false;
    int mTolerance = 0, mAddedCount = 0;
    ModuleStrip mLastAdded;
    std::array<double, 2> mLearned = {};
};

// Blank strips at the borders

struct EndFlags {
    bool first = false, last = false;
    void Apply(Strips& strips) const {
        if (last) strips.pop_back();
        if (first) strips.erase(strips.begin());
    }
};

// With four strips, two remain even when both ends are removed, and each end has neighbours to be
// compared with.
constexpr size_t kFewestToTrim = 4;

const ModuleStrip& FromEnd(const Strips& strips, bool atLast, size_t index) {
    return strips[atLast ? strips.size() - 1 - index : index];
}

// Reads the grey levels along the middle of the end strip and of up to four neighbours. Blank
// ground is brighter and steadier than a line through marks: a deviation of 4 where 10 is usual
// gives a ratio of 0.4, which is enough if the strip is also brighter.
bool LooksBlankAlong(const OVMatrix& grey, const Strips& strips, bool atLast) {
    constexpr size_t kNeighbours = 4;
    const auto measure = [&](size_t index) {
        return CalcMeanAndStdDev(ReadGreyLevels(grey, LineWithin(FromEnd(strips, atLast, index), 0.5)));
    };
    const MeanAndDeviation end = measure(0);
    std::vector<float> means, deviations;
    for (size_t i = 1; i <= std::min(strips.size() - 1, kNeighbours); ++i) {
        const MeanAndDeviation neighbour = measure(i);
        means.push_back(neighbour.mean);
        deviations.push_back(neighbour.deviation);
    }
    const float mean = CalcLeadingPartMean(means);
    const MeanAndDeviation usual = CalcMeanAndStdDev(deviations);
    // Without any deviation among the neighbours there is no ratio to form, so brightness alone
    // decides.
    if (!(usual.mean > 0)) return end.mean - mean > 30;
    const float ratio = end.deviation / usual.mean;
    // A ratio up to 0.8 passes only if the neighbours' deviations hardly differ among themselves.
    const bool isSteady = ratio < 0.5f || (ratio < 0.8f && usual.deviation < 1);
    return (isSteady && end.mean > mean) || end.mean - mean > 30 || ratio < 0.3f;
}

struct StripLevels {
    MeanAndDeviation all;
    float lowest = 0, spread = 0;
};

// Levels must not be empty, as the smallest is dereferenced. The spread uses the means of the
// extreme parts, so a single odd value counts for little.
StripLevels MeasureAcross(const std::vector<double>& levels) {
    StripLevels measured{CalcMeanAndStdDev(levels)};
    measured.lowest = static_cast<float>(*std::min_element(levels.begin(), levels.end()));
    std::vector<double> sorted = levels;
    ExtremeMeans means;
    CalcExtremePartMeans(sorted, 0.2f, means);
    measured.spread = means.high - means.low;
    return measured;
}

// Across the strip, within the rows or columns of the other axis.
std::vector<double> ProjectStrip(const DPMDecodeContext& context, const ModuleStrip& strip, int axis) {
    const OVMatrix& grey = context.Grey();
    const Strips& others = context.strips[1 - axis];
    const int extents[2] = {grey.GetCols(), grey.GetRows()};
    int range[2][2];
    // Limited to the picture, as fitted or extended lines may lie outside it. A range turned empty
    // by this gives no levels, and the caller then stops comparing.
    range[axis][0] = std::max(0, PositionOf(strip.leadingLine, axis));
    range[axis][1] = std::min(PositionOf(strip.trailingLine, axis), extents[axis] - 1);
    range[1 - axis][0] = std::max(0, PositionOf(others.front().leadingLine, 1 - axis));
    range[1 - axis][1] = std::min(PositionOf(others.back().trailingLine, 1 - axis), extents[1 - axis] - 1);
    if (range[0][1] < range[0][0] || range[1][1] < range[1][0]) return {};
    return ProjectGrey(grey, {range[0][0], range[0][1], range[1][0], range[1][1]}, axis);
}

bool LooksBlankAcross(const StripLevels& end, const StripLevels& neighbour) {
    const bool isPale = neighbour.all.mean < end.all.mean && end.all.deviation < 0.6f * neighbour.all.deviation &&
                        std::abs(end.lowest - neighbour.lowest) > 10;
    const bool isMuchPaler = end.all.mean - neighbour.all.mean > 50;
    // A very flat profile is enough by itself: 18 beside 50 is blank whatever the brightness. At
    // 25 beside 50 the strip must be paler too.
    return (end.spread < 40 && end.spread < 0.8f * neighbour.spread && (isPale || isMuchPaler)) ||
           end.spread < 0.4f * neighbour.spread;
}

EndFlags FindBlankEndsAcross(const DPMDecodeContext& context, int axis) {
    const Strips& strips = context.strips[axis];
    EndFlags blank;
    if (strips.size() < kFewestToTrim || context.strips[1 - axis].empty()) return blank;
    for (bool atLast : {false, true}) {
        const std::vector<double> end = ProjectStrip(context, FromEnd(strips, atLast, 0), axis);
        const std::vector<double> neighbour = ProjectStrip(context, FromEnd(strips, atLast, 1), axis);
        if (std::min(end.size(), neighbour.size()) < 3) break;
        (atLast ? blank.last : blank.first) = LooksBlankAcross(MeasureAcross(end), MeasureAcross(neighbour));
    }
    return blank;
}

// An odd number of modules may count the ground beside the code.
void DropBlankBorderStrips(DPMDecodeContext& context) {
    // Evaluated again after the first trimming, so the second test runs only if a count is still
    // odd.
    const auto hasOddCount = [&] { return context.strips[0].size() % 2 != 0 || context.strips[1].size() % 2 != 0; };
    if (!hasOddCount()) return;
    for (Strips& strips : context.strips) {
        if (strips.size() < kFewestToTrim) continue;
        // Both ends are judged before either is removed, so the second verdict does not depend on
        // the first.
        EndFlags{LooksBlankAlong(context.Grey(), strips, false), LooksBlankAlong(context.Grey(), strips, true)}.Apply(
            strips);
    }
    if (!hasOddCount()) return;
    // Both axes are judged before either is trimmed, because each profile is limited to the range
    // of the other axis's strips.
    const EndFlags columns = FindBlankEndsAcross(context, 0), rows = FindBlankEndsAcross(context, 1);
    columns.Apply(context.strips[0]);
    rows.Apply(context.strips[1]);
}

}  // namespace

void FitStripEdgesToImage(DPMDecodeContext& context) {
    for (int axis = 0; axis < 2; ++axis) {
        Strips& strips = context.strips[axis];
        for (size_t i = 0; i < strips.size(); ++i) {
            if (!strips[i].fitted) FitStrip(context, strips, i, axis);
        }
        RemoveOverlaps(strips, axis);
    }
}

void ExtendModuleStrips(DPMDecodeContext& context) {
    // Both axes must be complete before the blank strips are sought, since an odd count means
    // little while strips are missing.
    for (int axis = 0; axis < 2; ++axis) AxisExtension(context, axis).Run();
    DropBlankBorderStrips(context);
}

}  // namespace orvane::lvx
