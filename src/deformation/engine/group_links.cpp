/*
 * Finds groups that continue one another across a gap and merges them. Traced points of all groups
 * first go into a point index; each group that is blocked at its start, or begins late, then
 * collects possible predecessors and lines beside it for reference. From these candidates come
 * chains of links, scored by how well the distance to a reference line is kept, and the best chain
 * is merged. Links are sought from the start side only, and the matching endLinks are filled in at
 * the same time. Merging changes which group stands for a piece, so stored indices are resolved
 * again at each use.
 */
#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "deformation/engine/line_engine.h"
#include "platform/base/mathutils.h"

// Joins the pieces of a grid line that tracing left apart.
namespace orvane::lvx {
namespace {

constexpr int kNone = GroupedLine::kNone;

// How far the first list lies from the second one across the lines, beside the middle that both share.
int PointListOffset(const std::vector<OVPoint_<int>>& a, const std::vector<OVPoint_<int>>& b, int axis) {
    // Zero counts as "not below" for the callers, which only test for a negative offset or take
    // its size.
    if (a.empty() || b.empty()) return 0;
    // Start points run towards smaller coordinates and end points towards larger ones, so either
    // end of a list may be the low one.
    const auto [lowA, highA] = std::minmax(a.front()[axis], a.back()[axis]);
    const auto [lowB, highB] = std::minmax(b.front()[axis], b.back()[axis]);
    // For lists over 0 to 40 and 20 to 80 the middle is (20 + 40) / 2 = 30. If the first list is
    // at 12 there and the second at 9, the offset is 3.
    const int middle = (std::max(lowA, lowB) + std::min(highA, highB)) / 2;
    const auto crossAtMiddle = [&](const std::vector<OVPoint_<int>>& points) {
        const bool isBefore = points.front()[axis] < middle;
        // Takes the first point on the other side of the middle from the front one, without
        // interpolating; a list that doesn't get past the middle gives its last point.
        const auto passed = std::find_if(points.begin(), points.end(),
                                         [&](const OVPoint_<int>& p) { return (p[axis] < middle) != isBefore; });
        return (passed == points.end() ? points.back() : *passed)[1 - axis];
    };
    return crossAtMiddle(a) - crossAtMiddle(b);
}

const std::vector<OVPoint_<int>>& TracedPoints(const GroupedLine& group, bool atStart) {
    return atStart ? group.startPoints : group.endPoints;
}

}  // namespace

// Works in three rounds: index the traced points, collect candidates, then merge. The index must
// be complete before CollectEndNeighbours searches it, and the candidates before chains are
// walked, since a walk passes through the links of other groups.
void ResistDeformationByLines::LinkGroupEnds() {
    constexpr int kSureScore = 25;
    std::vector<int> list = mContext.Representatives();
    for (int group : list) {
        for (const OVPoint_<int>& p : mContext.groups[group].startPoints) mContext.pointIndex.Add({p, group, true});
        for (const OVPoint_<int>& p : mContext.groups[group].endPoints) mContext.pointIndex.Add({p, group, false});
    }
    for (int group : list) {
        const GroupedLine& line = mContext.groups[group];
        const bool beginsEarly = line.FirstPoint()[line.direction] <= mContext.Size(line.direction) / 2;
        // A line that begins in the first half with nothing in its way needs no predecessor.
        if (line.startBlockers.empty() && beginsEarly) continue;
        CollectEndNeighbours(group);
    }
    // Grows while lines are joined.
    const size_t mostEntries = 4 * list.size();
    // The bound is fixed from the initial size, so requeued groups can't keep the loop going
    // without end. The list is read by index because push_back may move its contents.
    for (size_t i = 0; i < list.size() && list.size() <= mostEntries && !mContext.IsNeedExiting(); ++i) {
        const int group = list[i];
        if (!mContext.IsRepresentative(group) || mContext.groups[group].startLinks.empty()) continue;
        const std::vector<LinkChain> chains = CollectLinkChains(group);
        if (chains.empty() || chains.back().records.empty()) continue;
        const std::vector<LinkRecord>& best = chains.back().records;
        // Chains are sorted by total, so the last is the best. With a rival chain, being the
        // better one is enough; a single chain has nothing to be compared with, so its last link
        // must score above 25.
        if (chains.size() == 1 && best.back().score <= kSureScore) continue;
        for (const LinkRecord& link : best) {
            // Merges made for earlier links may have changed who represents both ends. If they are
            // one group by now, the link is done.
            const int to = mContext.Representative(link.fromGroup), from = mContext.Representative(link.toGroup);
            if (to == from || !ContinuesAtStart(to, from)) continue;
            mContext.groups[to].MergeGroup(from, true);
            // The merged group has taken over these start links, so it is queued again to look for
            // the piece before them.
            if (!mContext.groups[from].startLinks.empty()) list.push_back(to);
        }
    }
}

// Pieces that lie side by side are two lines. A chain's earlier links may have made them so.
bool ResistDeformationByLines::ContinuesAtStart(int index, int other) const {
    const GroupedLine& group = mContext.groups[index];
    const int end = mContext.groups[other].LastPoint()[group.direction];
    // An overlap of up to one module is allowed: with a module of 8 and a piece that ends at 100,
    // a group may start at 92 but not at 91.
    return group.FirstPoint()[group.direction] >= end - mContext.roundedModuleSize;
}

// Looks for groups that may continue this one before its start.
void ResistDeformationByLines::CollectEndNeighbours(int index) {
    GroupedLine& group = mContext.groups[index];
    const int direction = group.direction;
    const float moduleSize = mContext.moduleSize;
    // What stopped the trace is a hint in itself: a line that reaches across serves as a
    // reference, and a blocked one that ends before this start may be the missing piece.
    for (int blocker : group.startBlockers) {
        const int other = mContext.Representative(blocker);
        if (other == index || other < 0) continue;
        if (mContext.groups[other].IsUnblocked()) {
            group.referenceNeighbours.push_back(other);
        } else if (mContext.groups[other].LastPoint()[direction] < group.FirstPoint()[direction]) {
            group.startLinks.push_back(other);
        }
    }
    // The search box spans the traced start, so there is nothing to search without one.
    if (group.startPoints.empty()) return;

    const OVPoint_<int>&from = group.startPoints.back(), &to = group.FirstPoint();
    const int margin = MathUtils::round(0.9f * moduleSize);
    // The box follows the trace from its outermost point to the chain and is widened by 0.9
    // modules. Its sides slope with the trace, and both variants list the corners in the same
    // turning direction.
    const OV_Quad box = direction == 0 ? OV_Quad({from.x - margin, from.y - margin}, {to.x + margin, to.y - margin},
                                                 {to.x + margin, to.y + margin}, {from.x - margin, from.y + margin})
                                       : OV_Quad({from.x - margin, from.y - margin}, {from.x + margin, from.y - margin},
                                                 {to.x + margin, to.y + margin}, {to.x - margin, to.y + margin});
    int nearest = kNone;
    float nearestDistance = 1.2f * moduleSize;
    for (const OVPoint_<int>& cell : mContext.CellsOf(box)) {
        for (const OVSpatialIndexOfLines::Entry& entry : mContext.spatialIndex->GetCell(0, cell.y, cell.x)) {
            const int other = mContext.GroupOf(entry.line);
            if (!mContext.lineInfos[entry.line].eligible || other < 0 || other == index || other == nearest) continue;
            const GroupedLine& candidate = mContext.groups[other];
            // A reference has to reach across and consist of at least two segments.
            if (candidate.direction != direction || !candidate.IsUnblocked() || candidate.segments.size() < 2) continue;
            const float distance = candidate.AverageDistanceTo(group);
            // Negative means that no segment of this group lies beside the candidate. Starting at
            // 1.2 modules, the limit shrinks with each better find.
            if (distance <= 0 || distance >= nearestDistance) continue;
            nearest = other;
            nearestDistance = distance;
        }
        for (const PointSpatialIndex::PointEntry& entry : mContext.pointIndex.GetCell(cell.y, cell.x)) {
            const int other = entry.groupIndex;
            if (other == index || mContext.groups[other].direction != direction ||
                box.CalcPointPositionRelation(entry.point) == QPR_OUTSIDE) {
                continue;
            }
            // A line that reaches across can be reference and link candidate at once; the two
            // tests don't exclude each other.
            if (mContext.groups[other].IsUnblocked()) group.referenceNeighbours.push_back(other);
            const OVPoint_<int>& p = entry.point;
            const bool isInside = p.x > 0 && p.y > 0 && p.x < mContext.Width() - 1 && p.y < mContext.Height() - 1;
            // Only another group's end trace can meet this start. Points on the outermost pixels
            // of the image make no link.
            if (!entry.atStart && isInside) group.startLinks.push_back(other);
        }
    }
    // The same group turns up through several points and cells. Duplicates go before the loop
    // below, so that each predecessor gets this index once.
    SortUnique(group.startLinks);
    for (int other : group.startLinks) mContext.groups[other].endLinks.push_back(index);
    SortUnique(group.referenceNeighbours);
    // The nearest line from the spatial index is only a fallback for when no other reference was
    // found.
    if (group.referenceNeighbours.empty() && nearest != kNone) group.referenceNeighbours.push_back(nearest);
}

// Returns one chain for each way to continue this group, worst total first. Earlier merges may
// have made links stale, so they are resolved and checked again, and the cleaned list is stored
// back. More than two candidates are too many to decide between, and no chain is returned.
std::vector<ResistDeformationByLines::LinkChain> ResistDeformationByLines::CollectLinkChains(int index) {
    constexpr size_t kMostLinks = 2;
    GroupedLine& group = mContext.groups[index];
    const int direction = group.direction;
    std::vector<int> links;
    for (int link : group.startLinks) {
        const int other = mContext.Representative(link);
        if (other != index && ContinuesAtStart(index, other)) links.push_back(other);
    }
    SortUnique(links);
    group.startLinks = links;
    std::vector<LinkChain> chains;
    if (links.size() > kMostLinks) return chains;

    if (links.size() == kMostLinks) {
        // Two pieces of one line: only the nearer one links directly.
        const GroupedLine *earlier = &mContext.groups[links[0]], *later = &mContext.groups[links[1]];
        // Makes earlier the piece that comes first along the line.
        if (earlier->LastPoint()[direction] > later->FirstPoint()[direction]) std::swap(earlier, later);
        // Measures at the first trace point beside the segment. Without such a point the distance
        // is infinite, which can't pass the test below.
        const auto distanceToTrace = [&](const OV_ContourLine& line, const std::vector<OVPoint_<int>>& points) {
            for (const OVPoint_<int>& p : points) {
                if (p[direction] >= line.GetStartPoint()[direction] && p[direction] <= line.GetEndPoint()[direction]) {
                    return std::abs(line.CalcDistanceToPoint(p));
                }
            }
            return HUGE_VALF;
        };
        const float distance = std::min(distanceToTrace(earlier->LastSegment(), later->startPoints),
                                        distanceToTrace(later->FirstSegment(), earlier->endPoints));
        // When one trace runs within half a module of the other piece, the earlier piece is
        // reached later, through the start links of the nearer one.
        if (distance < 0.5f * mContext.moduleSize) std::erase(links, earlier->id);
    }
    for (int link : links) {
        LinkChain chain;
        // Each chain takes one link and rejects the others. The rejected ones are walked too,
        // because the lines they leave free need other partners, whose scores count in the total.
        WalkLinkChain(index, link, true, chain.records);
        for (int other : links) {
            if (other != link) WalkLinkChain(index, other, false, chain.records);
        }
        for (const LinkRecord& record : chain.records) chain.total += record.score;
        chains.push_back(std::move(chain));
    }
    std::stable_sort(chains.begin(), chains.end(), [](auto& a, auto& b) { return a.total < b.total; });
    return chains;
}

// Pieces of one line keep the same distance from a line beside them.
int ResistDeformationByLines::ScoreLink(int from, int to) const {
    constexpr int kUnknown = 50;
    const GroupedLine &a = mContext.groups[from], &b = mContext.groups[to];
    const std::vector<int>& references = a.referenceNeighbours.empty() ? b.referenceNeighbours : a.referenceNeighbours;
    if (references.empty()) return kUnknown;
    const GroupedLine& reference = mContext.groups[mContext.Representative(references.front())];
    const float first = reference.AverageDistanceTo(a), second = reference.AverageDistanceTo(b);
    if (first < 0 || second < 0) return kUnknown;
    return std::max(0, 100 - MathUtils::round(std::abs(first - second) * 100 / mContext.moduleSize));
}

// Where two lines meet two continuations, choosing one link decides on the others: the walk goes from end to end.
void ResistDeformationByLines::WalkLinkChain(int from, int to, bool scoresFirst,
                                             std::vector<LinkRecord>& records) const {
    constexpr int kOpenEndPenalty = 10;
    const size_t countBefore = records.size();
    bool atStart = true;
    // The bound ends a walk that would otherwise go in circles over rejected links.
    for (size_t rounds = 2 * mContext.groups.size(); rounds > 0; --rounds) {
        if (scoresFirst) {
            const int score = ScoreLink(from, to);
            if (!records.empty() && score == 0) break;
            const GroupedLine& next = mContext.groups[to];
            // Checks the end that the link arrives at. Joining an end that nothing stopped is less
            // plausible and costs 10 points.
            const bool isBlocked = !(atStart ? next.endBlockers : next.startBlockers).empty();
            const int counted = isBlocked ? score : score - kOpenEndPenalty;
            // Whichever way the walk goes, fromGroup is the later piece and toGroup the one before
            // it, as LinkGroupEnds expects.
            records.push_back(atStart ? LinkRecord{from, to, counted} : LinkRecord{to, from, counted});
        }
        const int next = ChooseNextLink(from, to, atStart, scoresFirst, records);
        from = to;
        atStart = !atStart;
        scoresFirst = !scoresFirst;
        if (next == kNone) break;
        to = next;
    }
    const GroupedLine& last = mContext.groups[from];
    if (records.size() == countBefore || (atStart ? last.startBlockers : last.endBlockers).empty()) return;
    int& score = records.back().score;
    // The flag has been flipped since the last step. If that step rejected a link, a blocked end
    // is left without a partner and the last score is halved; if it took one, the score is doubled
    // up to 100. So 70 becomes 35 or 100.
    score = scoresFirst ? score / 2 : std::min(2 * score, 100);
}

// Picks the group that competes with previous for the same end of current, or kNone. It has to be
// blocked at the side in question and must not be in a record yet.
int ResistDeformationByLines::ChooseNextLink(int previous, int current, bool atStart, bool scoresFirst,
                                             const std::vector<LinkRecord>& records) const {
    const GroupedLine& group = mContext.groups[current];
    const int direction = group.direction;
    const std::vector<OVPoint_<int>>&own = TracedPoints(group, !atStart),
          &before = TracedPoints(mContext.groups[previous], atStart);
    const bool isBelow = PointListOffset(before, own, direction) < 0;
    int best = kNone, bestOffset = INT_MAX;
    for (int link : atStart ? group.endLinks : group.startLinks) {
        const int other = mContext.Representative(link);
        const GroupedLine& candidate = mContext.groups[other];
        if (other == previous || other == current ||
            (atStart ? candidate.startBlockers : candidate.endBlockers).empty() ||
            std::any_of(records.begin(), records.end(), [other](const LinkRecord& record) {
                return record.fromGroup == other || record.toGroup == other;
            })) {
            continue;
        }
        const std::vector<OVPoint_<int>>& points = TracedPoints(candidate, atStart);
        // After a taken link the candidate must lie beyond current's trace, seen from previous;
        // after a rejected one, on current's side of previous. With previous at 10 and current at
        // 14, a candidate at 12 is passed over in the first case and allowed in the second.
        if ((PointListOffset(points, scoresFirst ? own : before, direction) < 0) == isBelow) continue;
        const int offset = std::abs(PointListOffset(points, before, direction));
        // The candidate closest to previous wins, and the first one found keeps a tie.
        if (offset >= bestOffset) continue;
        best = other;
        bestOffset = offset;
    }
    return best;
}

}  // namespace orvane::lvx
