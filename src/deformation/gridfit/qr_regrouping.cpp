#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "deformation/gridfit/qr_grid.h"
#include "platform/base/mathutils.h"

// One group for each border between modules, from finder pattern to finder pattern.
namespace orvane::lvx {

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
        for (int i = 0; i <= kFinderModules && !mContext.IsNeedExiting(); ++i) {
            const int border = fromTheEnd ? kFinderModules - i : i;
            JoinBorder(from, to, axis, border, fromTheEnd, reference);
            reference = mContext.Representative(mFinders[from].groups[axis][border]);
        }
    }
}

namespace {

int ScoreOf(float deviation) { return std::max(100 - MathUtils::round(100 * std::abs(deviation)), 0); }

}  // namespace

// Walks from one pattern's line to that of the other and takes along what lies between them.
void ResistDeformationQRCode::JoinBorder(int from, int to, int axis, int border, bool fromTheEnd, int reference) {
    constexpr int kGoodScore = 60, kGoodScoreAlone = 20;
    const float moduleSize = mContext.moduleSize;
    const int first = mContext.Representative(mFinders[from].groups[axis][border]),
              last = mContext.Representative(mFinders[to].groups[axis][border]);
    if (first == kNone || last == kNone || first == last) return;
    const int beside = fromTheEnd ? border - 1 : border + 1;
    const bool hasBeside = beside >= 0 && beside <= kFinderModules;
    const auto besideOf = [&](int corner) {
        return hasBeside ? mContext.Representative(mFinders[corner].groups[axis][beside]) : kNone;
    };
    const int firstBeside = besideOf(from), lastBeside = besideOf(to);
    GroupedLine& line = mContext.groups[first];
    const auto distanceFromReference = [&](int group) {
        return group == kNone ? -1.0f : mContext.groups[reference].AverageDistanceTo(mContext.groups[group]);
    };
    const auto scoreWithReference = [&](int group) {
        const float a = distanceFromReference(first), b = distanceFromReference(last), d = distanceFromReference(group);
        if (firstBeside == kNone || lastBeside == kNone) {
            return d >= 0 && a > 0 && b > 0 ? ScoreOf(2 * d / (a + b) - 1) : 0;
        }
        const float besideA = distanceFromReference(firstBeside), besideB = distanceFromReference(lastBeside);
        if (!(a > 0 && b > 0 && d > 0 && besideA > 0 && besideB > 0)) return 0;
        return ScoreOf((4 * d - (a + b)) / (besideA + besideB) - 0.5f);
    };
    // The first line runs half a module beside the timing pattern, on the side of the code's middle.
    const auto scoreAlone = [&](int group) {
        const OVPoint_<int>& start = mContext.groups[group].FirstPoint();
        if (mContext.groups[group].LastPoint()[axis] >= mContext.groups[last].FirstPoint()[axis]) return 0;
        const std::vector<OVPoint_<int>>& timing = mTimingPoints[axis];
        for (size_t i = 0; i + 1 < timing.size(); ++i) {
            if (start[axis] < timing[i][axis] || start[axis] > timing[i + 1][axis]) continue;
            const float cross = CrossCoordinateAt({timing[i], timing[i + 1]}, axis, start[axis]);
            if ((float(start[1 - axis]) > cross) != fromTheEnd) return 0;
            const double distance = std::min(start.DistanceTo(timing[i]), start.DistanceTo(timing[i + 1]));
            return ScoreOf(2 * float(distance) / moduleSize - 1);
        }
        return 0;
    };

    OVPoint_<int> place = line.LastPoint();
    for (int steps = mContext.MostSteps(); steps > 0; --steps) {
        const int heading = mContext.GetOrientationAt(place, axis);
        place = OV_LineSegmentEnhanced(place, heading, MathUtils::truncate(moduleSize)).GetEndPoint();
        if (place[axis] > mContext.groups[last].FirstPoint()[axis]) break;
        const OV_Quad window = BoxAround(place, mContext.roundedModuleSize);
        int best = kNone, bestScore = reference == kNone ? kGoodScoreAlone : kGoodScore;
        for (int group : mContext.FindGroupsIn(window, axis)) {
            const OVPoint_<int>& start = mContext.groups[group].FirstPoint();
            if (group == first || group == lastBeside || window.CalcPointPositionRelation(start) == QPR_OUTSIDE) {
                continue;
            }
            if (group == last) {
                line.MergeGroup(last, false);
                return;
            }
            if (reference != kNone) {
                const int cross = mContext.groups[reference].GetExtendedCoordAt(start[axis]);
                // The pattern's other lines lie behind the reference.
                if (cross < 0 || (start[1 - axis] < cross) != fromTheEnd) continue;
            }
            const int score = reference == kNone ? scoreAlone(group) : scoreWithReference(group);
            if (score <= bestScore) continue;
            best = group;
            bestScore = score;
        }
        if (best == kNone) continue;
        line.MergeGroup(best, false);
        place = line.LastPoint();
    }
    line.MergeGroup(last, false);
}

void ResistDeformationQRCode::AssembleLineLists() {
    if (mModuleCount < 0) return;
    for (int axis : {0, 1}) {
        if (mTimingPoints[axis].size() != mTimingGroups[axis].size() + 2) return;
    }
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
                if (line == kNone) line = mFinders[corner].groups[axis][border];
            }
        }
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
    const FinderLines &shared = mFinders[cornerAt(isBottom, isRight)],
                      &far = mFinders[axis == 0 ? cornerAt(!isBottom, isRight) : cornerAt(isBottom, !isRight)];
    const bool runsBack = axis == 0 ? isBottom : isRight;  // from the shared pattern towards smaller coordinates
    const bool startsFar = axis == 0 ? isRight : isBottom;
    const int first = mContext.Representative(shared.groups[axis][runsBack ? 0 : kFinderModules]);
    std::vector<int> timing = mTimingGroups[1 - axis], borders(far.groups[axis].begin(), far.groups[axis].end());
    if (runsBack) {
        std::reverse(timing.begin(), timing.end());
        std::reverse(borders.begin(), borders.end());
    }
    std::vector<int> towardsPattern{first}, intoCode{first};
    for (int group : timing) {
        if (mContext.IsNeedExiting()) return;
        ExtendFromChain(group, towardsPattern, !startsFar, !runsBack, true);
        ExtendFromChain(group, intoCode, startsFar, !runsBack, true);
    }
    for (int group : borders) ExtendFromChain(group, intoCode, startsFar, !runsBack, false);
}

void ResistDeformationQRCode::ExtendFromChain(int group, std::vector<int>& chain, bool atStart, bool onGreaterSide,
                                              bool isTiming) {
    group = mContext.Representative(group);
    const int last = mContext.Representative(chain.back());
    if (group == kNone || last == kNone || group == last) return;
    GroupedLine &line = mContext.groups[group], &reference = mContext.groups[last];
    float distance = reference.AverageDistanceTo(line);
    if (distance < 0) distance = line.AverageDistanceTo(reference);
    const float moduleSize = mContext.moduleSize;
    const int modules = std::max(1, MathUtils::round((distance - 0.15f * moduleSize) / moduleSize));
    if (isTiming && modules > 1) chain.insert(chain.end() - 1, kHole);
    if (line.ExtendAlongReference(chain, atStart, onGreaterSide, modules, !isTiming)) chain.push_back(group);
}

}  // namespace orvane::lvx
