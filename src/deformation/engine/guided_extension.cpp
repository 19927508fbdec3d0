/*
 * Grows grid lines by walking module by module beside lines already known and merging groups that
 * begin where the line should go on. The search starts at long contour lines and steps outward;
 * each line found is grown along those before it, so the reference lists run from far to near.
 * Both walks take their heading from the orientation field, collect groups in a box around the
 * next place and merge the best one if it scores above 60. All groups live in the shared context,
 * and a merge changes which group represents another, so ids kept across merges have to be
 * resolved or checked again.
 */
#include <algorithm>
#include <cmath>
#include <set>
#include <utility>

#include "deformation/engine/line_engine.h"
#include "platform/base/mathutils.h"

// Growth of grid lines along lines that are already known.
namespace orvane::lvx {
namespace {

constexpr int kHole = -2;  // in a list of references: no line at that distance
// Greatest distance, in modules, at which a reference still guides a walk.
constexpr int kMostModules = 3;

// Scores run from 0 to 100, and both walks merge nothing at 60 or below.
struct ScoredGroup {
    int group;
    int score;
};

// Null for an empty list. Among equal scores the first wins, and the pointer holds only as long as
// the list stays unchanged.
const ScoredGroup* BestOf(const std::vector<ScoredGroup>& scored) {
    const auto best =
        std::max_element(scored.begin(), scored.end(), [](auto& a, auto& b) { return a.score < b.score; });
    return best == scored.end() ? nullptr : &*best;
}

// Loses one point for each percent of deviation and stops at 0: 12 measured against 10 expected
// gives 80. The division needs an `expected` other than 0.
int PercentOf(float measured, float expected) {
    return std::max(0, 100 - MathUtils::round(100 * std::abs(measured / expected - 1)));
}

}  // namespace

// Tries the average distance in both orders, since it is negative when the lines are not beside
// each other, and falls back to measuring between end segments.
float GroupedLine::ReferenceDistanceTo(const GroupedLine& reference) const {
    float distance = reference.AverageDistanceTo(*this);
    if (distance < 0) distance = AverageDistanceTo(reference);
    if (distance >= 0) return distance;
    const bool atStart = FirstPoint()[direction] < reference.FirstPoint()[direction];
    return reference.EndSegment(atStart).CalcDistanceToPoint(EndSegment(atStart).GetMidPoint());
}

// Rates from 0 to 100 how well the candidate would continue this line at its present distance from
// the reference. The candidate is judged by the end that faces this line.
int GroupedLine::ScoreParallel(const GroupedLine& reference, const GroupedLine& candidate, bool atStart, int modules,
                               bool isStrict, float referenceDistance) const {
    constexpr int kGoodScore = 60;
    const float moduleSize = context->moduleSize;
    const OV_ContourLine& facing = candidate.EndSegment(!atStart);
    float distance = reference.AverageDistanceTo(candidate);
    // The candidate lies beyond the reference, so the end segments are measured against each other
    // both ways, and the value closer to this line's own distance counts.
    if (distance < 0) {
        const OV_ContourLine& end = reference.EndSegment(atStart);
        const float first = end.CalcDistanceToPoint(facing.GetMidPoint()),
                    second = facing.CalcDistanceToPoint(end.GetMidPoint());
        distance = std::abs(referenceDistance - first) > std::abs(referenceDistance - second) ? second : first;
    }
    // Written as a negated condition so that a distance that is not a number also gives 0; it
    // keeps a zero away from the division in PercentOf too.
    if (!(distance >= 0 && referenceDistance > 0)) return 0;

    const auto scoreFor = [&](float expected, int penalty) {
        // The percentage already falls with the deviation; the penalty takes more for each module
        // of it. With modules of 10 pixels, 12 measured against 10 gives 80 - 25 * 0.2 = 75.
        return MathUtils::truncate(PercentOf(distance, expected) -
                                   penalty * std::abs(distance - expected) / moduleSize);
    };
    int score = scoreFor(referenceDistance, 25);
    // A poor match with the measured distance gets a second try against the nominal one. Without
    // strictness this holds only one module away, and only if this line itself is not much too
    // close to the reference.
    if (score <= kGoodScore) {
        const float expected = modules * moduleSize;
        if (isStrict) {
            score = scoreFor(expected, 35);
        } else if (modules < 2 && referenceDistance / expected > 0.8f) {
            score = scoreFor(expected, 25);
        }
    }
    const float facingLength = facing.GetRealLength();
    if (distance < moduleSize && facingLength > 0.6f * moduleSize) score += 25;
    // A lone piece shorter than half a module is weak evidence, so it needs a better distance to
    // pass.
    if (candidate.segments.size() == 1 && facingLength < 0.5f * moduleSize) score -= 25;
    // The cap at 99 keeps 100 for ends that touch, which therefore win over any match by distance
    // alone.
    score = std::clamp(score, 0, 99);

    const OVPoint_<int>&own = EndPoint(atStart), &next = candidate.EndPoint(!atStart);
    // The ends must be close to each other and also nearly level in x or in y, so a diagonal
    // offset of 0.45 modules each way does not count.
    const bool touches = MathUtils::truncate(own.DistanceTo(next)) < 0.5f * moduleSize &&
                         std::min(std::abs(own.x - next.x), std::abs(own.y - next.y)) < 0.4f * moduleSize;
    const bool areLong = EndSegment(atStart).GetRealLength() > 0.6f * moduleSize && facingLength > 0.6f * moduleSize;
    return touches && areLong ? 100 : score;
}

// False means only that there was nothing to follow: no references, a hole at the nearest place,
// or too great a distance. True does not promise that anything was merged.
bool GroupedLine::ExtendAlongReference(const std::vector<int>& references, bool atStart, bool onGreaterSide,
                                       int modules, bool isStrict) {
    if (references.empty() || references.back() < 0 || modules > kMostModules) return false;
    const int sign = atStart ? -1 : 1, boxSide = context->roundedModuleSize;
    const float moduleSize = context->moduleSize;
    int current = context->Representative(references.back());
    // The sign turns both comparisons round at the start, where farther out means a smaller
    // coordinate.
    const auto reachesBeyond = [&](int group, const OVPoint_<int>& place) {
        return sign * context->groups[group].EndPoint(atStart)[direction] > sign * place[direction];
    };

    OVPoint_<int> from = EndPoint(atStart), previous = from;
    std::set<std::pair<int, int>> visited;
    while (!context->IsNeedExiting()) {
        int heading = context->GetOrientationAt(from, direction);
        // The field's headings point towards the end of a line, so growth at the start walks
        // against them.
        if (atStart) heading = (heading + 180) % 360;
        OVPoint_<int> place = OV_LineSegmentEnhanced(from, heading, MathUtils::truncate(moduleSize)).GetEndPoint();
        // The walk may come back to a place it has already tried; remembering the places is what
        // ends such a loop.
        if (!visited.emplace(place.x, place.y).second) return true;

        if (!reachesBeyond(current, place)) {
            // This reference ends here: a farther one leads on, at a greater distance.
            if (modules >= std::ssize(references)) return true;
            // With references {a, b, c} and one module, c is the current one and the search begins
            // at index 3 - 1 - 1 = 1, which is b. If b reaches on, the line is then expected two
            // modules from it.
            for (int i = int(references.size()) - 1 - modules; i >= 0; --i) {
                const int next = context->Representative(references[i]);
                if (next < 0 || next == current) continue;
                current = next;
                if (reachesBeyond(current, place)) break;
                if (++modules == kMostModules) return true;
            }
            if (modules >= kMostModules) return true;
            ++modules;
        }
        const GroupedLine& reference = context->groups[current];
        const float offset = (onGreaterSide ? 1 : -1) * modules * moduleSize;
        // The heading only decides how far along the line the step goes. Its cross coordinate
        // comes from the reference, so errors of the field do not add up.
        place[1 - direction] = MathUtils::truncate(reference.GetExtendedCoordAt(place[direction]) + offset);
        if (!context->IsInImage(place)) return true;

        const OV_Quad box = BoxAround(place, boxSide);
        std::vector<int> kept;
        for (int line : context->FindLinesIn(box)) {
            const int group = context->GroupOf(line);
            if (group < 0 || group == id || context->groups[group].direction != direction) continue;
            // Only a group whose near end lies in the box can continue this line; one that merely
            // passes through is left out.
            const OVPoint_<int>& facingEnd = context->groups[group].EndPoint(!atStart);
            if (box.CalcPointPositionRelation(facingEnd) == QPR_OUTSIDE) continue;
            const int cross = reference.GetExtendedCoordAt(facingEnd[direction]);
            // Groups on the far side of the reference, or where the reference has no coordinate,
            // are dropped.
            if (cross >= 0 && (cross < facingEnd[1 - direction]) == onGreaterSide) kept.push_back(group);
        }
        SortUnique(kept);
        // The step stands still or swings between two places, so going on would find nothing new.
        if (place == from || place == previous) return true;
        previous = from;
        from = place;

        std::vector<ScoredGroup> scored;
        // Measured again in each round, because a merge changes this line and the reference may
        // have changed.
        const float distance = ReferenceDistanceTo(reference);
        for (int group : kept) {
            if (group == current) continue;
            scored.push_back(
                {group, ScoreParallel(reference, context->groups[group], atStart, modules, isStrict, distance)});
        }
        const ScoredGroup* best = BestOf(scored);
        if (best && best->score > 60) {
            MergeGroup(best->group, atStart);
            // After a merge the walk goes on from the new end. Without one it goes on from the
            // guessed place, which lets it cross gaps.
            from = EndPoint(atStart);
        }
    }
    return true;
}

// Walks from `from` towards greater coordinates until it meets the group `target` or passes `to`.
// On the way it also merges groups that lie between this line and the target in their distance
// from `reference`. The two excluded groups are left alone.
void GroupedLine::ExtendTowards(OVPoint_<int> from, const OVPoint_<int>& to, int target, int reference, int excluded,
                                int alsoExcluded) {
    constexpr int kGoodScore = 61;
    const int boxSide = context->roundedModuleSize;
    bool isAtEnd = false;
    for (int steps = context->MostSteps(); steps > 0 && !context->IsNeedExiting(); --steps) {
        const int heading = context->GetOrientationAt(from, direction);
        OVPoint_<int> place =
            OV_LineSegmentEnhanced(from, heading, MathUtils::truncate(context->moduleSize)).GetEndPoint();
        // A step beyond `to` is pulled back onto it once, so that the box around the goal is still
        // searched before the walk ends.
        if (place[direction] > to[direction]) {
            if (isAtEnd) return;
            place = to;
            isAtEnd = true;
        }
        const OV_Quad box = BoxAround(place, boxSide);
        std::vector<int> found;
        for (int line : context->FindLinesIn(box)) {
            const int group = context->GroupOf(line);
            if (group < 0 || group == id || group == excluded || group == alsoExcluded) continue;
            const GroupedLine& other = context->groups[group];
            // Groups are appended at the end of this line, so they have to begin inside the box.
            if (other.direction == direction && box.CalcPointPositionRelation(other.FirstPoint()) != QPR_OUTSIDE) {
                found.push_back(group);
            }
        }
        SortUnique(found);
        from = place;
        if (std::find(found.begin(), found.end(), target) != found.end()) {
            MergeGroup(target, false);
            return;
        }
        // Without a guide or a target there is no expected distance, and nothing but the target
        // itself can be merged.
        if (reference < 0 || target < 0) continue;
        const GroupedLine& guide = context->groups[reference];
        const float own = guide.AverageDistanceTo(*this), targets = guide.AverageDistanceTo(context->groups[target]);
        std::vector<ScoredGroup> scored;
        for (int group : found) {
            const float distance = guide.AverageDistanceTo(context->groups[group]);
            const bool isMeasured = distance >= 0 && own > 0 && targets > 0;
            // The expected distance is the mean of this line's and the target's: with 20 and 24, a
            // group at 21 gives 42 / 44 and scores 95. Groups that can't be measured get 0 and so
            // fail the limit.
            scored.push_back({group, isMeasured ? PercentOf(2 * distance, own + targets) : 0});
        }
        const ScoredGroup* best = BestOf(scored);
        if (best && best->score >= kGoodScore) {
            MergeGroup(best->group, false);
            from = LastPoint();
        }
    }
}

// Moves the caller's `segment` one module to the side and searches the band it swept, so repeated
// calls step outward.
std::vector<int> ResistDeformationByLines::FindParallelGroups(const GroupedLine& group, OV_LineSegmentEnhanced& segment,
                                                              int side) const {
    const OV_LineSegmentEnhanced before = segment;
    segment.TranslateBasedOnDirection(side, mContext.roundedModuleSize);
    const OV_Quad band(before.GetStartPoint(), before.GetEndPoint(), segment.GetEndPoint(), segment.GetStartPoint());
    std::vector<int> found;
    for (const OVPoint_<int>& cell : mContext.CellsOf(band)) {
        for (const OVSpatialIndexOfLines::Entry& entry : mContext.spatialIndex->GetCell(0, cell.y, cell.x)) {
            const OV_ContourLine& line = mContext.lines[entry.line];
            const int other = mContext.GroupOf(entry.line);
            // Cells reach beyond the band, so the side of each line is checked by its midpoint.
            if (other < 0 || line.GetLineDirectionStatus() != group.direction ||
                before.CalcPointPositionStatus(line.GetMidPoint()) != side) {
                continue;
            }
            const float distance = group.AverageDistanceTo(mContext.groups[other]);
            // With modules of 10 pixels this accepts 1 to 13 pixels. The lower limit keeps out the
            // group itself and pieces on the same line.
            if (distance >= 1 && distance <= 1.3f * mContext.moduleSize) found.push_back(other);
        }
    }
    SortUnique(found);
    return found;
}

// Relies on the lines being sorted by falling length: the first one under three modules ends the
// whole search.
void ResistDeformationByLines::FindBorderLines() {
    constexpr float kShortestModules = 3;
    for (size_t i = 0; i < mContext.lines.size(); ++i) {
        if (mContext.IsNeedExiting() || mContext.lines[i].GetRealLength() < kShortestModules * mContext.moduleSize) {
            return;  // the lines are ordered by length
        }
        const int group = mContext.GroupOf(int(i));
        if (group < 0) continue;
        for (int side : {LSTD_LEFT, LSTD_RIGHT}) ExtendLinesBeside(group, mContext.lines[i], side);
    }
}

// Steps outward from a long line, module by module, and grows each line found along those before it.
void ResistDeformationByLines::ExtendLinesBeside(int group, OV_LineSegmentEnhanced segment, int side) {
    constexpr int kRounds = 3;
    const int direction = mContext.groups[group].direction;
    // Lines run towards greater coordinates and y points down, so the right side has the greater y
    // for direction 0 but the smaller x for direction 1.
    const bool onGreaterSide = (side == LSTD_RIGHT) == (direction == 0);
    // Half a module ahead, the first band covers 0.5 to 1.5 modules, with the next grid line in
    // its middle.
    segment.TranslateBasedOnDirection(side, MathUtils::round(mContext.moduleSize / 2));
    for (int found : FindParallelGroups(mContext.groups[group], segment, side)) {
        // Growing an earlier find may have merged this one into another group.
        if (!mContext.IsRepresentative(found) || found == group) continue;
        // Each end has its own list, since a line may have a reference at one end and none at the
        // other.
        std::vector<int> atStart{group}, atEnd{group};
        int modules = 1, line = found;
        for (int round = 0; round < kRounds; ++round) {
            const bool grewAtStart =
                mContext.groups[line].ExtendAlongReference(atStart, true, onGreaterSide, modules, false);
            atStart.push_back(grewAtStart ? line : kHole);
            if (!grewAtStart) ++modules;
            const bool grewAtEnd = mContext.groups[line].ExtendAlongReference(atEnd, false, onGreaterSide, 1, false);
            atEnd.push_back(grewAtEnd ? line : kHole);
            if (!grewAtEnd) ++modules;

            while (round < kRounds - 1) {
                const std::vector<int> next = FindParallelGroups(mContext.groups[line], segment, side);
                if (!next.empty()) {
                    line = next.front();
                    break;
                }
                // Nothing lies in this band: both lists get a hole, and the empty step uses up a
                // round.
                atStart.push_back(kHole);
                atEnd.push_back(kHole);
                modules += 2;
                ++round;
            }
        }
    }
}

// Samples three places beside each contour line, half a module off to the chosen side, and asks
// whether most of them have foreground nearby.
bool ResistDeformationByLines::CheckLinesNearEdge(const GroupedLine& group, bool onSmallerSide) const {
    const float half = 0.5f * mContext.moduleSize;
    const int direction = group.direction, offset = MathUtils::truncate(half) * (onSmallerSide ? -1 : 1);
    const int radius = MathUtils::truncate(0.25f * mContext.moduleSize);
    const auto isInkBeside = [&](OVPoint_<int> place, float along) {
        place[1 - direction] += offset;
        place[direction] = MathUtils::truncate(place[direction] + along);
        return mContext.HasForegroundNear(place, radius);
    };
    int hits = 0;
    for (int index : group.segments) {
        const OV_ContourLine& line = mContext.lines[index];
        // The outer two samples are drawn half a module inwards, away from the corners of the
        // line.
        hits += isInkBeside(line.GetStartPoint(), half) + isInkBeside(line.GetEndPoint(), -half) +
                isInkBeside(line.GetMidPoint(), 0);
    }
    // More than half of the three samples per line must hit: two lines need 4 of 6, as 3 gives 6 >
    // 6. A group without lines yields false.
    return 2 * hits > 3 * std::ssize(group.segments);
}

}  // namespace orvane::lvx
