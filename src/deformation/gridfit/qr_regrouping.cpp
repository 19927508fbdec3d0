/*
 * Turns the loose line groups around the finder patterns into whole borders that run across the
 * code, and lists them by their place in the grid. RegroupLines rebuilds the groups, has the
 * timing patterns traced, and joins the equal borders of two neighbouring patterns, starting from
 * the one nearest the middle so that each joined border guides the next. AssembleLineLists then
 * puts finder borders and timing borders into one list for each axis. CompleteTimingLines
 * lengthens the short borders found at the timing patterns, each along those already lengthened.
 * Groups merge all the while, so a stored index has to pass through Representative before it is
 * used.
 */
#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "deformation/gridfit/qr_grid.h"
#include "platform/base/mathutils.h"

// One group for each border between modules, from finder pattern to finder pattern.
namespace orvane::lvx {
namespace {

constexpr int kNone = GroupedLine::kNone;

// No deviation gives 100, a deviation of 0.25 either way gives 75, and 1 or more gives 0.
int ScoreOf(float deviation) { return std::max(100 - MathUtils::round(100 * std::abs(deviation)), 0); }

// The groups of one border at two finder patterns, and those that tell where it runs between them.
struct BorderEnds {
    int first, last;
    int firstBeside, lastBeside;  // of the next border, away from the middle of the code
    int reference;                // the border before, which is whole; none for the first one
    bool fromTheEnd;              // the reference lies at greater coordinates
};

// Walks from one pattern's line to that of the other and joins them with what lies between.
class BorderWalk {
public:
    BorderWalk(LineContext& context, const std::vector<OVPoint_<int>>& timingPoints, int axis, const BorderEnds& ends)
        : mContext(context), mTimingPoints(timingPoints), mAxis(axis), mEnds(ends) {}

    // Everything is merged into the first pattern's group, which therefore grows towards the other
    // pattern. However the loop ends, the last group is joined too, so a gap without any lines
    // does not keep the two patterns' borders apart.
    void Run() {
        GroupedLine &line = mContext.groups[mEnds.first], &last = mContext.groups[mEnds.last];
        OVPoint_<int> place = line.LastPoint();
        for (int steps = mContext.MostSteps(); steps > 0; --steps) {
            const int heading = mContext.GetOrientationAt(place, mAxis);
            place = OV_LineSegmentEnhanced(place, heading, MathUtils::truncate(mContext.moduleSize)).GetEndPoint();
            // Past the start of the other pattern's line there is nothing left to collect.
            if (place[mAxis] > last.FirstPoint()[mAxis]) break;
            const int next = ChooseNext(place);
            if (next == mEnds.last) break;
            // The place has already moved on by one step, so a gap is crossed step by step along
            // the local heading.
            if (next == kNone) continue;
            line.MergeGroup(next, false);
            // Go on from the true end of what was merged, which drops the error of the estimated
            // steps.
            place = line.LastPoint();
        }
        line.MergeGroup(mEnds.last, false);
    }

private:
    // The group that begins near the place and fits best; the other pattern's line as soon as it is there.
    int ChooseNext(const OVPoint_<int>& place) const {
        constexpr int kGoodScore = 60, kGoodScoreAlone = 20;
        const bool isAlone = mEnds.reference == kNone;
        const OV_Quad window = BoxAround(place, mContext.roundedModuleSize);
        // A candidate has to beat the limit, not just reach it. With a reference the deviation
        // must stay below about 0.4, without one below about 0.8.
        int best = kNone, bestScore = isAlone ? kGoodScoreAlone : kGoodScore;
        for (int group : mContext.FindGroupsIn(window, mAxis)) {
            const OVPoint_<int>& start = mContext.groups[group].FirstPoint();
            // A group counts by where it begins, not by merely passing through the window. The
            // neighbouring border of the other pattern is barred, as merging it would shift the
            // line by a module.
            if (group == mEnds.first || group == mEnds.lastBeside ||
                window.CalcPointPositionRelation(start) == QPR_OUTSIDE) {
                continue;
            }
            if (group == mEnds.last) return group;
            if (!isAlone && !IsOnPatternSide(start)) continue;
            const int score = isAlone ? ScoreByTiming(group) : ScoreByReference(group);
            if (score <= bestScore) continue;
            best = group;
            bestScore = score;
        }
        return best;
    }

    // The patterns' other lines lie behind the reference.
    bool IsOnPatternSide(const OVPoint_<int>& start) const {
        // With the reference at greater coordinates the group has to begin at smaller ones, and
        // the other way round. A negative coordinate means that the reference gives no position
        // here.
        const int cross = mContext.groups[mEnds.reference].GetExtendedCoordAt(start[mAxis]);
        return cross >= 0 && (start[1 - mAxis] < cross) == mEnds.fromTheEnd;
    }

    // One module from the reference, as the border is at both patterns.
    int ScoreByReference(int group) const {
        const float atFirst = DistanceFromReference(mEnds.first), atLast = DistanceFromReference(mEnds.last),
                    distance = DistanceFromReference(group);
        if (mEnds.firstBeside == kNone || mEnds.lastBeside == kNone) {
            // The outermost border has no neighbour, so the distance is held against the mean at
            // both patterns. With 10 and 12 there, a group at 11 gives 22 / 22 - 1 = 0 and scores
            // 100.
            return distance >= 0 && atFirst > 0 && atLast > 0 ? ScoreOf(2 * distance / (atFirst + atLast) - 1) : 0;
        }
        const float besideFirst = DistanceFromReference(mEnds.firstBeside),
                    besideLast = DistanceFromReference(mEnds.lastBeside);
        if (!(atFirst > 0 && atLast > 0 && distance > 0 && besideFirst > 0 && besideLast > 0)) return 0;
        // Evenly spaced borders make this the distance in modules less one. With 10 at both
        // patterns and 20 to the next border, a group at 10 gives (40 - 20) / 40 - 0.5 = 0, hence
        // 100, and one at 15 gives 0.5, hence 50, which is too little. If the spacing is uneven,
        // the next border shifts the best distance: 18 instead of 20 moves it to 9.5.
        return ScoreOf((4 * distance - (atFirst + atLast)) / (besideFirst + besideLast) - 0.5f);
    }

    float DistanceFromReference(int group) const {
        return mContext.groups[mEnds.reference].AverageDistanceTo(mContext.groups[group]);
    }

    // The first border runs half a module beside the timing pattern, on the side of the code's middle.
    int ScoreByTiming(int group) const {
        const OVPoint_<int>& start = mContext.groups[group].FirstPoint();
        // A group that reaches as far as the other pattern's line runs beside it and cannot be a
        // piece of the gap before it.
        if (mContext.groups[group].LastPoint()[mAxis] >= mContext.groups[mEnds.last].FirstPoint()[mAxis]) return 0;
        // Find the stretch of the timing pattern that lies level with the group's start. Counting
        // with i + 1 keeps an empty list from being read.
        for (size_t i = 0; i + 1 < mTimingPoints.size(); ++i) {
            const OVPoint_<int>&before = mTimingPoints[i], &behind = mTimingPoints[i + 1];
            if (start[mAxis] < before[mAxis] || start[mAxis] > behind[mAxis]) continue;
            const float cross = CrossCoordinateAt({before, behind}, mAxis, start[mAxis]);
            if ((float(start[1 - mAxis]) > cross) != mEnds.fromTheEnd) return 0;
            const double distance = std::min(start.DistanceTo(before), start.DistanceTo(behind));
            // A border piece that begins at a module border starts half a module from the nearest
            // timing point. With modules of 10 pixels, a distance of 5 scores 100, while 1 or 9
            // score 20 and are refused.
            return ScoreOf(2 * float(distance) / mContext.moduleSize - 1);
        }
        return 0;
    }

    LineContext& mContext;
    const std::vector<OVPoint_<int>>& mTimingPoints;
    const int mAxis;
    const BorderEnds mEnds;
};

}  // namespace

// The order matters: the direction field is built from the seeded lines before groups grow, and
// the finder patterns look up their groups only after that. The timing patterns come before the
// joining, because the first border of each pair is scored by their points.
void ResistDeformationQRCode::RegroupLines() {
    PutLinesToSpatialIndex();
    mContext.orientationField = nullptr;  // it covers the centre of the code only
    SeedGroups();
    mOrientationField.BuildFromLines(mHasCentralRegion ? &mCentralRegion : nullptr);
    GrowGroups(1, 3);
    for (FinderLines& finder : mFinders) {
        if (!finder.found) continue;
        for (int axis : {0, 1}) {
            for (int border = 0; border <= kFinderModules; ++border) {
                finder.groups[axis][border] = mContext.GroupOf(finder.lines[axis][border]);
            }
        }
    }
    TraceTimingPatterns();
    JoinFinderPatternLines();
}

void ResistDeformationQRCode::JoinFinderPatternLines() {
    constexpr struct {
        int from, to, axis;
        bool fromTheEnd;  // the borders nearest to the middle of the code come first
    } kPairs[] = {{kTopLeft, kTopRight, 0, true},
                  {kTopLeft, kBottomLeft, 1, true},
                  {kBottomLeft, kBottomRight, 0, false},
                  {kTopRight, kBottomRight, 1, false}};
    for (const auto& [from, to, axis, fromTheEnd] : kPairs) {
        if (!mFinders[from].found || !mFinders[to].found) continue;
        int reference = kNone;
        // Borders are taken from the middle of the code outwards: 7 down to 0 for the top and left
        // pairs, 0 up to 7 for the others. The border just handled becomes the reference for the
        // next.
        for (int i = 0; i <= kFinderModules && !mContext.IsNeedExiting(); ++i) {
            const int border = fromTheEnd ? kFinderModules - i : i;
            JoinBorder(from, to, axis, border, fromTheEnd, reference);
            reference = mContext.Representative(mFinders[from].groups[axis][border]);
        }
    }
}

void ResistDeformationQRCode::JoinBorder(int from, int to, int axis, int border, bool fromTheEnd, int reference) {
    // One step further out. Beyond the outermost border the slot falls outside 0 to 7 and groupOf
    // gives kNone, which selects the simpler score.
    const int beside = fromTheEnd ? border - 1 : border + 1;
    const auto groupOf = [&](int corner, int slot) {
        return slot >= 0 && slot <= kFinderModules ? mContext.Representative(mFinders[corner].groups[axis][slot])
                                                   : kNone;
    };
    const BorderEnds ends{.first = groupOf(from, border),
                          .last = groupOf(to, border),
                          .firstBeside = groupOf(from, beside),
                          .lastBeside = groupOf(to, beside),
                          .reference = reference,
                          .fromTheEnd = fromTheEnd};
    // Equal groups mean that the border is whole already, and merging a group with itself must not
    // happen.
    if (ends.first == kNone || ends.last == kNone || ends.first == ends.last) return;
    BorderWalk(mContext, mTimingPoints[axis], axis, ends).Run();
}

void ResistDeformationQRCode::AssembleLineLists() {
    if (mModuleCount < 0) return;
    for (int axis : {0, 1}) {
        // A complete walk holds its two ends and one point for each crossing group. If it stopped
        // early, or saw a border only as a change of ink, the numbers differ and the groups could
        // not be given sure places, so no lists are made.
        if (mTimingPoints[axis].size() != mTimingGroups[axis].size() + 2) return;
    }
    // With 21 modules the far patterns fill places 14 to 21 of the 22 borders, and the timing
    // groups take 8 to 13.
    const int far = mModuleCount - kFinderModules;
    for (int axis : {0, 1}) {
        std::vector<int>& list = mLineLists[axis];
        list.assign(size_t(mModuleCount) + 1, kNone);
        for (int corner = 0; corner < 4; ++corner) {
            if (!mFinders[corner].found) continue;
            const bool isFar = axis == 0 ? corner == kBottomLeft || corner == kBottomRight
                                         : corner == kTopRight || corner == kBottomRight;
            for (int border = 0; border <= kFinderModules; ++border) {
                int& line = list[(isFar ? far : 0) + border];
                // Two patterns may share a border. The first corner that has a group for it wins,
                // and a later one only fills a gap.
                if (line == kNone) line = mFinders[corner].groups[axis][border];
            }
        }
        // The columns are what crosses the timing pattern along the row, so each axis takes its
        // groups from the other one's walk.
        const std::vector<int>& timing = mTimingGroups[1 - axis];
        for (size_t i = 0; i < timing.size() && int(i) + 8 <= mModuleCount - 8; ++i) list[i + 8] = timing[i];
    }
    mLineListsReady = true;
}

// The borders that the timing patterns cross are short there; those of the patterns lead them on through the code.
void ResistDeformationQRCode::CompleteTimingLines() {
    if (mTimingGroups[0].empty() || mTimingGroups[1].empty()) return;
    CompleteTimingLinesOf(0);
    CompleteTimingLinesOf(1);
}

void ResistDeformationQRCode::CompleteTimingLinesOf(int axis) {
    const bool isBottom = mTimingIsAtBottom, isRight = mTimingIsAtRight;
    const auto cornerAt = [](bool bottom, bool right) {
        return bottom ? (right ? kBottomRight : kBottomLeft) : (right ? kTopRight : kTopLeft);
    };
    // Both timing patterns meet at the shared finder pattern. The far one is where the borders of
    // this axis end up when followed away from it.
    const FinderLines &shared = mFinders[cornerAt(isBottom, isRight)],
                      &far = mFinders[axis == 0 ? cornerAt(!isBottom, isRight) : cornerAt(isBottom, !isRight)];
    const bool runsBack = axis == 0 ? isBottom : isRight;  // from the shared pattern towards smaller coordinates
    const bool startsFar = axis == 0 ? isRight : isBottom;
    // The chain starts with the shared pattern's border that faces the timing pattern, 7 or, when
    // running back, 0.
    const int first = mContext.Representative(shared.groups[axis][runsBack ? 0 : kFinderModules]);
    std::vector<int> timing = mTimingGroups[1 - axis], borders(far.groups[axis].begin(), far.groups[axis].end());
    if (runsBack) {
        std::reverse(timing.begin(), timing.end());
        std::reverse(borders.begin(), borders.end());
    }
    // There are two chains because every timing border is lengthened both ways, and failing in one
    // direction must not remove it as a guide in the other.
    std::vector<int> towardsPattern{first}, intoCode{first};
    for (int group : timing) {
        if (mContext.IsNeedExiting()) return;
        ExtendFromChain(group, towardsPattern, !startsFar, !runsBack, true);
        ExtendFromChain(group, intoCode, startsFar, !runsBack, true);
    }
    // The far pattern's own borders are whole on the outer side and need lengthening into the code
    // only.
    for (int group : borders) ExtendFromChain(group, intoCode, startsFar, !runsBack, false);
}

void ResistDeformationQRCode::ExtendFromChain(int group, std::vector<int>& chain, bool atStart, bool onGreaterSide,
                                              bool isTiming) {
    group = mContext.Representative(group);
    const int last = mContext.Representative(chain.back());
    if (group == kNone || last == kNone || group == last) return;
    GroupedLine &line = mContext.groups[group], &reference = mContext.groups[last];
    float distance = reference.AverageDistanceTo(line);
    // A negative result means that no distance could be measured from the reference, so it is
    // tried from the line's side.
    if (distance < 0) distance = line.AverageDistanceTo(reference);
    const float moduleSize = mContext.moduleSize;
    // The deduction makes the count lean towards fewer modules: at 10 pixels a distance of 16 is
    // still one module, 17 is two. The lower bound also covers a distance that stayed negative.
    const int modules = std::max(1, MathUtils::round((distance - 0.15f * moduleSize) / moduleSize));
    if (isTiming && modules > 1) chain.insert(chain.end() - 1, kHole);
    // Only a line that was really lengthened may guide the ones after it.
    if (line.ExtendAlongReference(chain, atStart, onGreaterSide, modules, !isTiming)) chain.push_back(group);
}

}  // namespace orvane::lvx
