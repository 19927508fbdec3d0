/*
 * Turns uncertain places of a codeword's element boundaries into sequences of widths in whole
 * modules. Boundaries that are sure, such as the two sides of a one-module element, become
 * anchors, and a queue carries the timing from them to the boundaries on either side. The readings
 * made on the way are nodes linked back towards their anchor. Following these links gives paths
 * for the stretches between anchors, and one path from each stretch makes up a scored candidate. A
 * separate search repairs sequences in which a narrow element was swallowed by a wide one.
 */
#include "pdf417/deblur/width_candidates.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <deque>
#include <numeric>

namespace matrixcore::pdf417 {
namespace {

constexpr int kElements = kBoundaries - 1, kMostModules = 12, kModules = 17;

struct ModuleDistance {
    int modules;
    float deviation;  // pixels; below 0 for more than the most modules
};

// Rounds to the nearest number from 1 to 12, a tie going to the larger. With modules of 4 pixels,
// a distance of 9 gives 2 modules with deviation 1, and a distance of 1 gives 1 module with
// deviation 3. A distance of 60 stays at 12 modules, with deviation 48 - 60 = -12.
ModuleDistance CountModules(float distance, float moduleWidth) {
    int modules = 1;
    while (modules < kMostModules && distance > modules * moduleWidth) ++modules;
    const float above = modules * moduleWidth - distance, below = distance - (modules - 1) * moduleWidth;
    return modules > 1 && below < above ? ModuleDistance{modules - 1, below} : ModuleDistance{modules, above};
}

struct TimedElement {
    int modules;
    float weight;
    int left, right;  // pixels
};
using TimingPath = std::vector<TimedElement>;  // from left to right
using Segment = std::vector<TimingPath>;       // readings of the same elements

// Carries the timing of modules from boundaries that are sure to the others.
class ElementTiming {
public:
    // The candidates are a copy, since places on even boundaries are moved left by the correction
    // and crowded ones may be trimmed. Slopes are still looked up by the unmoved pixel, which is
    // why SlopeAtPlace and ScoreBoundary add the correction back.
    ElementTiming(const CellElements& cell, float moduleWidth, float correction)
        : mCell(cell), mModule(moduleWidth), mCorrection(correction), mCandidates(cell.candidates) {
        for (int k = 0; k < kBoundaries; k += 2) {
            for (float& place : mCandidates[k]) place = std::max(place - correction, 0.0f);
            mMostCandidates = std::max(mMostCandidates, mCandidates[k].size());
            if (mCandidates[k].empty()) mEnd = k - 2;
        }
    }

    // Meant for one call on each object, because queue, hypotheses and nodes are not cleared.
    // Anchors have to be set before the timing is carried, and segments can be collected once the
    // queue is empty. Candidates are trimmed just when no narrow element gave an anchor and the
    // cell is crowded.
    std::vector<WidthSequenceCandidate> Find(WidthLists& narrowWidths) {
        constexpr int kManyCrowded = 3;
        if (mEnd < 1) return {};
        if (!AnchorNarrowElements(narrowWidths) && mCell.crowdedCount > kManyCrowded) TrimCandidates();
        PropagateModuleTiming();
        return CombineSegmentPaths(CollectSegments());
    }

private:
    struct Hypothesis {
        float place, weight;
    };
    struct Step {  // a hypothesis to be carried one boundary further
        int anchor, boundary, hypothesis;
        bool isBackward;
        bool operator==(const Step&) const = default;
    };
    // Remembers which weaker hypothesis was merged into the one that this step carries, so that
    // paths through both can be listed later.
    struct Alternative {
        Step step;
        int weaker;
    };
    struct Node {  // a reading of an element; made together with the hypothesis of the boundary that it leads to
        TimedElement element;
        int parentElement, parent, alternative;  // towards the anchor, -1 = none
    };
    using Nodes = std::vector<Node>;

    Nodes& NodesOf(int element, bool isBackward) { return mNodes[isBackward][element]; }
    const Nodes& NodesOf(int element, bool isBackward) const { return mNodes[isBackward][element]; }
    float SlopeAtPlace(float place, int boundary) const {
        return std::abs(mCell.SlopeAt(static_cast<int>(place + (boundary % 2 == 0 ? mCorrection : 0))));
    }

    // An element of one module has boundaries whose candidates nearly touch.
    bool AnchorNarrowElements(WidthLists& narrowWidths) {
        // An element is narrow if the candidates of both its boundaries span at most 1.6 modules,
        // or 2.6 with almost no gap between the two sets. With modules of 4 pixels, candidates 10
        // and 11 on the left and 14 on the right span 4, so they qualify. Their middles 10.5 and
        // 14 give the measured width 3.5 for the caller's list and the centre 12.25.
        bool isAnchored = false;
        for (int k = 0; k < kElements; ++k) {
            const std::vector<float>&left = mCandidates[k], &right = mCandidates[k + 1];
            if (left.empty() || right.empty() || mCell.extents[k].centre < 0) continue;
            const float span = right.back() - left.front(), gap = right.front() - left.back() - 1;
            const bool isNarrow =
                span <= 1.6f * mModule || (span <= 2.6f * mModule && gap <= std::max(0.25f * mModule, 1.0f));
            if (!isNarrow) continue;
            isAnchored = true;
            const float from = (left.front() + left.back()) / 2, to = (right.front() + right.back()) / 2;
            (k % 2 == 0 ? narrowWidths.bars : narrowWidths.spaces).push_back(to - from);
            const float centre = (from + to) / 2;
            // The anchors are placed exactly one module apart around the centre, at 10.25 and
            // 14.25 in that example, while the measured places serve for the weight. Both belong
            // to anchor k: the left side is carried backward, the right side forward.
            AddAnchor(k, centre - mModule / 2, from, true);
            AddAnchor(k + 1, centre + mModule / 2, to, false, k);
            const TimedElement element{1, 1, static_cast<int>(centre - mModule / 2),
                                       static_cast<int>(centre + mModule / 2)};
            // With a node in both directions, propagation does not read this element again, and
            // the collection of segments finds it from either side.
            for (bool isBackward : {false, true}) NodesOf(k, isBackward).push_back({element, -1, -1, -1});
        }
        SeedSureBoundaries(isAnchored);
        return isAnchored;
    }
    // The weight compares the slope at the measured place with that at the boundary's transition.
    // The added 0.1 keeps it above 0 even where the picture is flat.
    void AddAnchor(int boundary, float place, float measured, bool isBackward, int anchor = -1) {
        const float strongest = std::abs(mCell.SlopeAt(mCell.transitions[boundary]));
        const float weight = SlopeAtPlace(measured + 0.5f, boundary) / (strongest > 0 ? strongest : 1) + 0.1f;
        if (anchor < 0) anchor = boundary;
        std::vector<Hypothesis>& hypotheses = mHypotheses[anchor][boundary];
        hypotheses.push_back({place, weight});
        mQueue.push_back({anchor, boundary, static_cast<int>(hypotheses.size()) - 1, isBackward});
        mIsAnchor[boundary] = true;
    }

    // Up to 70 points go by how few candidates there are compared with the most on an even
    // boundary: 2 candidates against a most of 5 give (5 - 2 + 1) / 5 * 70 = 56. The factor 30
    // weighs how abruptly the slope changes just outside the outer candidates. A single candidate
    // counts as sure, and an empty boundary sorts last.
    float ScoreBoundary(int k) const {
        const std::vector<float>& places = mCandidates[k];
        if (places.empty()) return -1;
        if (places.size() == 1) return 100;
        const int shift = k % 2 == 0 ? static_cast<int>(mCorrection) : 0;
        const int a = static_cast<int>(places.front()) + shift, b = static_cast<int>(places.back()) + shift;
        const float slope = std::abs(mCell.SlopeAt(b));
        const float drop = std::min(std::abs(mCell.SlopeAt(a) - mCell.SlopeAt(a - 1)),
                                    std::abs(mCell.SlopeAt(b) - mCell.SlopeAt(b + 1)));
        const float few = (float(mMostCandidates) - places.size() + 1) / std::max<size_t>(mMostCandidates, 1);
        return (slope > 0 ? drop / slope * 30 : 0) + few * 70;
    }

    // If no narrow element was found, the boundary with the best score becomes an anchor even when
    // it is not sure, as propagation needs a place to start. The stable sort lets the leftmost win
    // among equal scores.
    void SeedSureBoundaries(bool isAnchored) {
        constexpr float kSure = 100;
        std::array<float, kBoundaries> scores;
        for (int k = 0; k < kBoundaries; ++k) scores[k] = ScoreBoundary(k);
        std::array<int, kBoundaries> order;
        std::iota(order.begin(), order.end(), 0);
        std::stable_sort(order.begin(), order.end(), [&](int a, int b) { return scores[a] > scores[b]; });
        bool isNeeded = !isAnchored;  // one at any rate
        for (int k : order) {
            if (mIsAnchor[k] || mCandidates[k].empty() || (!isNeeded && scores[k] < kSure)) break;
            isNeeded = false;
            const size_t count = mCandidates[k].size();
            // The middle candidate stands for the boundary, and its weight falls with the number
            // of candidates: 1 for a single one, 0.7 for three. Both directions start from this
            // one hypothesis.
            mHypotheses[k][k].push_back({mCandidates[k][count / 2], 1 - 0.15f * (count - 1)});
            for (bool isBackward : {true, false}) {
                mQueue.push_back({k, k, static_cast<int>(mHypotheses[k][k].size()) - 1, isBackward});
            }
            mIsAnchor[k] = true;
        }
    }

    void TrimCandidates() {
        constexpr size_t kMost = 4;
        for (std::vector<float>& places : mCandidates) {
            // Candidates go in pairs from the two ends, which keeps the middle: 7 become 5 and
            // then 3.
            while (places.size() > kMost) {
                places.pop_back();
                places.erase(places.begin());
            }
        }
    }

    void PropagateModuleTiming() {
        // First in, first out, so the hypotheses that an anchor has on one boundary are carried
        // before those they lead to. MergeReadings depends on this to compare them together.
        while (!mQueue.empty()) {
            const Step step = mQueue.front();
            mQueue.pop_front();
            const int sense = step.isBackward ? -1 : 1;
            int next = step.boundary + sense;
            if (next < 0 || next >= kBoundaries) continue;
            // The element beside the boundary that the step starts from. If boundaries without
            // candidates are skipped on the way, the reading covers several elements and is stored
            // at the one beside the boundary reached.
            const int nearElement = std::min(step.boundary, next);
            // Keeps an anchor from reading a neighbouring element that already has a reading in
            // this direction.
            if (mIsAnchor[step.boundary] && !NodesOf(nearElement, step.isBackward).empty()) continue;
            while (next >= 0 && next < kBoundaries && mCandidates[next].empty()) next += sense;
            if (next < 0 || next >= kBoundaries) continue;
            // A step is queued before its hypothesis can be merged away, so the weaker one is
            // dropped here when its turn comes.
            if (const auto cancelled = std::find(mCancelled.begin(), mCancelled.end(), step);
                cancelled != mCancelled.end()) {
                mCancelled.erase(cancelled);
                continue;
            }
            int alternative = -1;
            // The stronger hypothesis of a merged pair hands the weaker one to the nodes made
            // next, which then link back to both.
            const auto found = std::find_if(mAlternatives.begin(), mAlternatives.end(),
                                            [&step](const Alternative& a) { return a.step == step; });
            if (found != mAlternatives.end()) {
                alternative = found->weaker;
                mAlternatives.erase(found);
            }
            Carry(step, next, nearElement, alternative);
        }
    }

    struct Reading {
        float deviation = 999;
        int modules = -1;
        float place = 0;
    };
    // The candidates that lie best a whole number of modules away: one, or two with different numbers.
    std::vector<Reading> ChooseReadings(float from, int next) const {
        // The second slot opens when a candidate has another number of modules and deviates at
        // most 0.3 modules more than the first. With modules of 4 pixels and a start at 10,
        // candidate 17 reads as 2 modules with deviation 1 and candidate 20 as 3 with deviation 2.
        // As 2 is within 1 + 1.2, both are kept.
        constexpr float kAlike = 0.3f, kClearlyWorse = 0.25f, kFilled = 900;
        Reading slots[2];
        bool isSecondOpen = false;
        for (float place : mCandidates[next]) {
            const ModuleDistance distance = CountModules(std::abs(from - place), mModule);
            const Reading reading{distance.deviation, distance.modules, place};
            isSecondOpen |= slots[0].modules > 0 && reading.modules != slots[0].modules &&
                            reading.deviation <= slots[0].deviation + kAlike * mModule;
            int slot = 0;
            if (isSecondOpen && slots[1].deviation >= kFilled) {
                slot = 1;
            } else if (isSecondOpen) {
                // A reading competes with the slot that has the same number of modules; a third
                // number competes with the slot that deviates more.
                slot = reading.modules == slots[0].modules   ? 0
                       : reading.modules == slots[1].modules ? 1
                                                             : int(slots[0].deviation <= slots[1].deviation);
            }
            if (reading.deviation < slots[slot].deviation) slots[slot] = reading;
        }
        std::vector<Reading> readings;
        // The first slot may have been filled by a poor candidate before a better one came. It is
        // dropped if it deviates at least a quarter of a module more than the second; an unused
        // second slot holds 999, so the first then stays.
        if (slots[0].modules > 0 && slots[0].deviation < slots[1].deviation + kClearlyWorse * mModule) {
            readings.push_back(slots[0]);
        }
        if (slots[1].modules > 0) readings.push_back(slots[1]);
        return readings;
    }

    // Adds a hypothesis on the reached boundary and a node for the element at the same time,
    // because the index of a hypothesis later serves as the index of its node. An anchor that is
    // reached is not carried further, since its own steps go on from there.
    void Carry(const Step& step, int next, int nearElement, int alternative) {
        const Hypothesis from = mHypotheses[step.anchor][step.boundary][step.hypothesis];
        const int element = step.isBackward ? next : next - 1;
        std::vector<Hypothesis>& hypotheses = mHypotheses[step.anchor][next];
        Nodes& nodes = NodesOf(element, step.isBackward);
        for (const Reading& reading : ChooseReadings(from.place, next)) {
            // Weight is lost with the deviation: 1 pixel off with modules of 4 leaves 0.75 of it.
            // The element gets the mean of the weights at its two ends, 0.875 if it started from
            // 1.
            const float weight = (1 - reading.deviation / mModule) * from.weight;
            hypotheses.push_back({reading.place, weight});
            if (!mIsAnchor[next]) {
                mQueue.push_back({step.anchor, next, static_cast<int>(hypotheses.size()) - 1, step.isBackward});
            }
            const auto [left, right] = std::minmax(from.place, reading.place);
            // A reading that starts at an anchor ends the chain of parents. Others link to the
            // node by which this step's boundary was reached.
            const bool isFirst = mIsAnchor[step.boundary];
            nodes.push_back(
                {{reading.modules, (weight + from.weight) / 2, static_cast<int>(left), static_cast<int>(right)},
                 isFirst           ? -1
                 : step.isBackward ? nearElement + 1
                                   : nearElement - 1,
                 isFirst ? -1 : step.hypothesis,
                 isFirst ? -1 : alternative});
        }
        // Merging waits until the last hypothesis of the boundary has been carried, so that the
        // readings it compares are there.
        const bool isLastOfBoundary =
            step.hypothesis + 1 == static_cast<int>(mHypotheses[step.anchor][step.boundary].size());
        if (!mIsAnchor[next] && nodes.size() > 1 && isLastOfBoundary) MergeReadings(step, next, element);
    }

    // Follows the parents to the anchor, which gives the distance from there in modules.
    // Alternatives are not followed, as merged readings have equal sums.
    int SumModules(int element, bool isBackward, int node) const {
        int sum = 0;
        while (element >= 0 && node >= 0) {
            const Node& reading = NodesOf(element, isBackward)[node];
            sum += reading.element.modules;
            element = reading.parentElement;
            node = reading.parent;
        }
        return sum;
    }

    // Readings that come to the same number of modules go on as one.
    void MergeReadings(const Step& step, int next, int element) {
        const int count = static_cast<int>(NodesOf(element, step.isBackward).size());
        std::vector<Hypothesis>& hypotheses = mHypotheses[step.anchor][next];
        // The indexes of nodes and hypotheses match just while both lists are equally long.
        if (static_cast<int>(hypotheses.size()) != count) return;  // other anchors have come here too
        std::vector<int> sums;
        for (int i = 0; i < count; ++i) sums.push_back(SumModules(element, step.isBackward, i));
        for (int i = 0; i < count; ++i) {
            for (int j = i + 1; j < count; ++j) {
                if (sums[i] != sums[j]) continue;
                // Equal weights leave the earlier reading as the stronger one. Its place moves to
                // the weighted mean: 30 with weight 0.9 and 32 with weight 0.3 give 30.5.
                const int weaker = hypotheses[j].weight <= hypotheses[i].weight ? j : i, stronger = i + j - weaker;
                const float weight = hypotheses[i].weight + hypotheses[j].weight;
                if (weight > 0) {
                    hypotheses[stronger].place =
                        (hypotheses[i].weight * hypotheses[i].place + hypotheses[j].weight * hypotheses[j].place) /
                        weight;
                }
                mCancelled.push_back({step.anchor, next, weaker, step.isBackward});
                mAlternatives.push_back({{step.anchor, next, stronger, step.isBackward}, weaker});
            }
        }
    }

    // From an element back to the anchor. The path runs away from the element.
    void CollectTimingPaths(int element, bool isBackward, int node, TimingPath& path, Segment& out) const {
        // Each alternative adds another branch, so the number of paths can multiply with every
        // merged boundary. The limit bounds that growth.
        constexpr size_t kMostPaths = 1000;
        if (out.size() >= kMostPaths) return;
        if (element < 0 || node < 0) {
            out.push_back(path);
            return;
        }
        const Node& reading = NodesOf(element, isBackward)[node];
        // One path is shared by the whole recursion: the element is added before its branches and
        // removed after them, and a copy is stored at the anchor.
        path.push_back(reading.element);
        CollectTimingPaths(reading.parentElement, isBackward, reading.parent, path, out);
        if (reading.alternative >= 0) {
            CollectTimingPaths(reading.parentElement, isBackward, reading.alternative, path, out);
        }
        path.pop_back();
    }
    Segment CollectPathsFrom(int element, bool isBackward) const {
        Segment paths;
        TimingPath path;
        const int count = static_cast<int>(NodesOf(element, isBackward).size());
        for (int node = 0; node < count; ++node) CollectTimingPaths(element, isBackward, node, path, paths);
        // Backward readings have their anchor on the right, so the walk towards it already goes
        // from left to right. Forward readings have it on the left and need reversing.
        if (!isBackward) {
            for (TimingPath& found : paths) std::reverse(found.begin(), found.end());
        }
        return paths;
    }

    // Readings from both sides that agree count twice.
    Segment JoinAnchorSegmentPaths(int a, int b) const {
        // Paths agree when their numbers of modules are equal one by one, whatever their pixels.
        // Weights 0.8 and 0.7 then add up to 1.5, which lifts the score of a sequence found from
        // both sides.
        Segment paths = CollectPathsFrom(a, true);
        // Fixed before paths from the left are appended, so these are compared with the ones from
        // the right and not with each other.
        const size_t fromRight = paths.size();
        for (const TimingPath& other : CollectPathsFrom(b - 1, false)) {
            const auto same = std::find_if(paths.begin(), paths.begin() + fromRight, [&other](const TimingPath& path) {
                return std::equal(path.begin(), path.end(), other.begin(), other.end(),
                                  [](const TimedElement& x, const TimedElement& y) { return x.modules == y.modules; });
            });
            if (same == paths.begin() + fromRight) {
                paths.push_back(other);
                continue;
            }
            for (size_t i = 0; i < other.size(); ++i) (*same)[i].weight += other[i].weight;
        }
        return paths;
    }
    // The anchors are neighbours here, so one element lies between them and no path has to be
    // followed. The reading from the left is added if it has another number of modules than the
    // one from the right.
    Segment MakeElementPaths(int element) const {
        Segment paths;
        const Nodes &backward = NodesOf(element, true), &forward = NodesOf(element, false);
        if (!backward.empty()) paths.push_back({backward[0].element});
        if (!forward.empty() && (paths.empty() || forward[0].element.modules != paths[0][0].modules)) {
            paths.push_back({forward[0].element});
        }
        return paths;
    }

    // Cuts the codeword at its anchors: the part before the first is read backward, the parts
    // between two from both sides, and the part behind the last forward. The order from left to
    // right matters, as the segments are strung together later. Without an anchor there are none.
    std::vector<Segment> CollectSegments() const {
        std::vector<Segment> segments;
        int anchor = -1;
        for (int k = 0; k < mEnd; ++k) {
            if (!mIsAnchor[k]) continue;
            if (anchor < 0 && k > 0) segments.push_back(CollectPathsFrom(0, true));
            if (anchor >= 0) {
                segments.push_back(k == anchor + 1 ? MakeElementPaths(anchor) : JoinAnchorSegmentPaths(anchor, k));
            }
            anchor = k;
        }
        if (anchor >= 0) segments.push_back(CollectPathsFrom(mEnd - 1, false));
        return segments;
    }

    // Every choice of one reading a segment, the first one changing fastest.
    static std::vector<WidthSequenceCandidate> CombineSegmentPaths(const std::vector<Segment>& segments) {
        constexpr size_t kMostCandidates = 4096;
        std::vector<WidthSequenceCandidate> candidates;
        if (segments.empty()) return candidates;
        std::vector<size_t> choice(segments.size());
        for (const Segment& segment : segments) {
            // An unreadable segment leaves a gap in the codeword, so there is no candidate at all;
            // the loop below also needs a reading in each segment.
            if (segment.empty()) return candidates;
        }
        while (candidates.size() < kMostCandidates) {
            WidthSequenceCandidate candidate;
            for (size_t s = 0; s < segments.size(); ++s) {
                for (const TimedElement& element : segments[s][choice[s]]) {
                    if (candidate.edges.empty()) candidate.edges.push_back(element.left);
                    candidate.moduleCounts.push_back(element.modules);
                    candidate.edges.push_back(element.right);
                    // A product, so one weak element lowers the score of the whole sequence.
                    candidate.score *= element.weight;
                }
            }
            candidates.push_back(std::move(candidate));
            size_t s = 0;
            while (s < segments.size() && ++choice[s] == segments[s].size()) choice[s++] = 0;
            if (s == segments.size()) break;
        }
        return candidates;
    }

    const CellElements& mCell;
    const float mModule, mCorrection;
    std::array<std::vector<float>, kBoundaries> mCandidates;
    // Taken over the even boundaries.
    size_t mMostCandidates = 0;
    int mEnd = kBoundaries - 1;  // boundary behind the last element that is read
    std::array<bool, kBoundaries> mIsAnchor{};
    // A boundary can hold hypotheses from several anchors, kept apart by the first index.
    std::vector<Hypothesis> mHypotheses[kBoundaries][kBoundaries];  // by anchor and boundary
    // The first index is 1 for readings made from right to left and 0 for the others.
    Nodes mNodes[2][kElements];                                     // by direction and element
    std::deque<Step> mQueue;
    std::vector<Step> mCancelled;
    std::vector<Alternative> mAlternatives;
};

// An element of one module, so many pixels behind the begin of a wide one.
bool SplitElementWidth(std::vector<int>& counts, int element, float distance, float moduleWidth) {
    if (counts.size() == kElements - 1) return false;  // a pair of boundaries is missing, never one
    // Taking 2 modules before the narrow element turns a width of 6 into 2, 1 and 3. The sum stays
    // the same while the number of elements grows by two, and at least one module must remain
    // behind it.
    const int before = CountModules(distance, moduleWidth).modules, behind = counts[element] - before - 1;
    if (behind < 1) return false;
    counts[element] = behind;
    counts.insert(counts.begin() + element, {before, 1});
    if (counts.size() > kElements) counts.resize(kElements);
    return true;
}

}  // namespace

// The cluster number of PDF417, from the widths of the four bars, which are at even indexes; at
// least seven entries are needed. The 9 keeps the remainder from going negative: in 17 modules the
// four spaces take at least 4 and the two added bars at least 2, which leaves at most 11 for the
// subtracted ones.
int ClusterOf(const std::vector<int>& c) { return (c[0] - c[2] + c[4] - c[6] + 9) % 9; }

// The number of elements is checked first because ClusterOf reads up to index 6. Rows take the
// clusters 0, 3 and 6 in turn, so row 4 needs cluster 3.
bool IsCodewordPattern(const std::vector<int>& moduleCounts, int row) {
    return moduleCounts.size() == kElements && ClusterOf(moduleCounts) == 3 * (row % 3) &&
           std::accumulate(moduleCounts.begin(), moduleCounts.end(), 0) == kModules;
}

std::vector<WidthSequenceCandidate> FindWidthSequences(const CellElements& cell, float moduleWidth, float correction,
                                                       WidthLists& narrowWidths) {
    return ElementTiming(cell, moduleWidth, correction).Find(narrowWidths);
}

// Looks at sequences that have the full 17 modules but not the full number of elements, and tries
// a one-module element at each place inside a wide one. Results carry the two outer edges and the
// score 0, since the inner edges were not measured.
std::vector<WidthSequenceCandidate> SplitMergedElements(const std::vector<WidthSequenceCandidate>& candidates,
                                                        const CellElements& cell, float moduleWidth, int row) {
    constexpr int kNarrow = 2, kVeryWide = 6;
    std::vector<WidthSequenceCandidate> found;
    for (const WidthSequenceCandidate& candidate : candidates) {
        const std::vector<int>& counts = candidate.moduleCounts;
        if (counts.size() == kElements || std::accumulate(counts.begin(), counts.end(), 0) != kModules) continue;
        std::vector<int> order(counts.size());
        std::iota(order.begin(), order.end(), 0);
        // The widest elements are tried first, as they are the likeliest to hide another one.
        std::stable_sort(order.begin(), order.end(), [&](int a, int b) { return counts[a] > counts[b]; });
        for (int element : order) {
            // Three modules are the least that can be split into three parts, and the elements
            // that follow in the order are no wider.
            if (counts[element] <= kNarrow) break;
            const int from = cell.transitions[element], to = cell.transitions[element + 1];
            // At least one pixel, or the loop over x might not advance.
            const float step = std::max(moduleWidth, 1.0f);
            // Stays about a module away from both ends. Places are cut to whole pixels, so
            // different x can give the same split: with modules of 3.5 pixels, the distances 9 and
            // 12 both count as 3 modules.
            for (int x = static_cast<int>(from + step); x < static_cast<int>(to - step);
                 x = static_cast<int>(x + step)) {
                std::vector<int> split = counts;
                if (!SplitElementWidth(split, element, static_cast<float>(x - from), moduleWidth)) continue;
                if (IsCodewordPattern(split, row))
                    found.push_back({split, {candidate.edges.front(), candidate.edges.back()}, 0});
            }
            // An element of a PDF417 codeword has at most 6 modules, so a wider one must be where
            // the merge happened and the others need no trial.
            if (counts[element] > kVeryWide) break;
        }
    }
    return found;
}

}  // namespace matrixcore::pdf417
