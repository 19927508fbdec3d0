/*
 * Judges which runs on a line look like a linear code, and finds the same bars again on other
 * lines. Blocks of eight runs are tested by the proportions of their widths, and passing blocks
 * are chained into a span that is trimmed to bars. Matching shifts a run or a block along the
 * slope to its expected place, then weighs likeness of width against distance from there. Profiles
 * are compared as plain widths, if need be after joining specks with their surroundings. Only the
 * span search keeps state, for the length of one call.
 */
#include "localization/locators/scans/fast_scan_runs.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <numeric>

#include "localization/locators/scans/direct_scan_locator_base.h"
#include "platform/base/mathutils.h"

namespace orvane::lvx {
namespace {

// Shared by blocks, single runs and merged profiles, so a change here shifts all three.
constexpr float kLeastSimilarity = 0.64f;

// Expects at least one run. The first test rejects a run that fills too much of the block: seven
// runs of 3 and one of 40 sum to 61, and 0.42 * 61 = 25.6 is less than 40.
bool HasUsualWidths(std::span<const SegmentInfo> block) {
    constexpr int kLeastWide = 10;
    constexpr float kWidestShare = 0.42f;
    int narrowest = block[0].length, widest = 0, sum = 0;
    for (const SegmentInfo& run : block) {
        narrowest = std::min(narrowest, run.length);
        widest = std::max(widest, run.length);
        sum += run.length;
    }
    if (widest >= kLeastWide && kWidestShare * sum <= widest) return false;
    // The stricter factor applies from three pixels on. With narrower runs a rounded pixel
    // distorts the ratio, so up to 20 is let through.
    if (narrowest > 2 && widest > 13 * narrowest) return false;
    return widest <= 20 * narrowest;
}

// A wide element between narrow ones, as some codes have it: the widths around it stand in fixed proportions.
bool HasWideElement(const RunList& runs, int first, int& widest) {
    const auto shorter = [](const SegmentInfo& a, const SegmentInfo& b) { return a.length < b.length; };
    const auto begin = runs.begin() + first, end = begin + kBlockRuns;
    // An index into the whole list, not the block, as the neighbours read below may lie outside of
    // the eight runs.
    widest = static_cast<int>(std::max_element(begin, end, shorter) - runs.begin());
    const int narrowest = std::min_element(begin, end, shorter)->length;
    const int limit = narrowest < 2 ? 20 : IsSpace(runs[widest]) ? 13 : 15;
    if (runs[widest].length >= limit * narrowest) return false;

    const int count = static_cast<int>(runs.size()), w = widest;
    const auto at = [&](int offset) { return static_cast<float>(runs[w + offset].length); };
    // Widths 2 2 2 18 7 2 2 2 fit the first pattern below: (2 + 18) / (2 + 2) = 5 and 18 / (7 + 2)
    // = 2, both within the limits.
    const auto isCharacter = [&](int beside, int a, int b, int otherA, int otherB) {
        const float toNext = (at(beside) + at(0)) / (at(a) + at(b)), toNear = at(0) / (at(otherA) + at(otherB));
        return toNext >= 5 && toNext < 7 && toNear >= 1.5f && toNear < 3;
    };
    // The bounds before each pattern keep its offsets inside the list. The second pattern mirrors
    // the first, and the last two mirror each other.
    return (w >= 3 && w < count - 1 && isCharacter(-1, -3, -2, 1, -1)) ||
           (w >= 1 && w < count - 3 && isCharacter(1, 3, 2, -1, 1)) ||
           (w >= 2 && w < count - 2 && (isCharacter(1, -2, -1, 2, 1) || isCharacter(-1, 2, 1, -2, -1)));
}

// Finds stretches of bar-like blocks, from the first bar to the last.
class SpanSearch {
public:
    // Holds a reference, so the runs must outlive the search. Wide runs pile up in the object,
    // hence a new one for each search.
    explicit SpanSearch(const RunList& runs) : mRuns(runs), mLastRun(static_cast<int>(runs.size()) - 1) {}

    // Chains neighbouring blocks that pass and returns the first stretch covering the column. With
    // fewer than eight runs the loop never starts and the result is empty.
    RunList Find(int targetX) {
        int start = -1, lastPassed = -1;
        for (int i = kBlockRuns - 1; i <= mLastRun; ++i) {
            const bool isLast = i == mLastRun;
            // Blocks end at runs 7, 11, 15 and so on, overlapping by half. The last run is tried
            // wherever it falls, so that the tail isn't missed.
            if (i % 4 != 3 && !isLast) continue;
            const bool passes = IsBarBlock(mRuns, i - 7, &mWideRuns);
            if (passes && start < 0) start = AtBar(i - 7, 1);
            const bool isClosed = start >= 0 && (isLast || !passes);
            // A failed block ends the stretch at the stop before it, four runs back. The final
            // step may be shorter, so there the remembered end counts: with 14 runs the stops are
            // 7, 11 and 13, and 13 - 4 would be wrong.
            const int end = passes ? i : isLast ? lastPassed : i - 4;
            if (passes) lastPassed = i;
            if (!isClosed) continue;
            // Steps of four are coarse, so both ends now grow run by run while the block with one
            // more run still passes.
            const int first = ExtendStart(start), last = ExtendEnd(AtBar(end, -1));
            if (mRuns[first].startX <= targetX && mRuns[last].endX >= targetX) return CutAtWideRuns(first, last);
            start = -1;
        }
        return {};
    }

private:
    // Moves from a space to the bar beside it. Clamping keeps the index valid, though at the edge
    // of the list it may still be a space.
    int AtBar(int run, int step) const {
        run = std::clamp(run, 0, mLastRun);
        return IsSpace(mRuns[run]) ? std::clamp(run + step, 0, mLastRun) : run;
    }
    int ExtendStart(int start) {
        while (start > 0 && IsBarBlock(mRuns, start - 1, &mWideRuns)) --start;
        return AtBar(start, 1);
    }
    // The block tested starts at end - 6 and so ends at end + 1, the run to be taken in next.
    int ExtendEnd(int end) {
        while (end < mLastRun && IsBarBlock(mRuns, end + 2 - kBlockRuns, &mWideRuns)) ++end;
        return AtBar(end, -1);
    }

    // A wide element near an end is the quiet zone's neighbour, not the code's.
    RunList CutAtWideRuns(int first, int last) {
        constexpr int kNearEnd = 4;
        // A run may be listed several times, or belong to a stretch that was dropped. Neither
        // matters, as indices outside of the current range are passed over. Sorting lets one cut
        // lead to the next, working inwards from each end.
        std::sort(mWideRuns.begin(), mWideRuns.end());
        for (int wide : mWideRuns) {
            // The next bar is one run on from a space, but two on from a bar.
            if (wide >= first && wide - first < kNearEnd) first = wide + (IsSpace(mRuns[wide]) ? 1 : 2);
        }
        for (auto wide = mWideRuns.rbegin(); wide != mWideRuns.rend(); ++wide) {
            if (last >= *wide && last - *wide < kNearEnd) last = *wide - (IsSpace(mRuns[*wide]) ? 1 : 2);
        }
        // In a short span the cuts from both sides can cross, which leaves nothing.
        if (first > last) return {};
        return {mRuns.begin() + first, mRuns.begin() + last + 1};
    }

    const RunList& mRuns;
    const int mLastRun;
    std::vector<int> mWideRuns;
};

// Widths of alternating colours. The first colour is that of the profile as it was measured, or the other one.
struct CleanProfile {
    std::vector<int> widths;
    bool startsWithOther = false;
    bool isChanged = false;
};

// Only runs at even places, those of the first colour, can be specks. A speck and the run after it
// are added to the run before: 9 3 1 3 9 becomes 9 7 9, as 8 * 1 <= 9.
CleanProfile JoinSpecks(std::span<const int> widths) {
    constexpr int kMuchNarrower = 8, kWide = 6;
    int widest = 0;
    for (size_t i = 0; i < widths.size(); i += 2) widest = std::max(widest, widths[i]);
    CleanProfile clean;
    for (size_t i = 0; i < widths.size(); ++i) {
        const bool isSpeck = i % 2 == 0 && (kMuchNarrower * widths[i] <= widest || (widths[i] == 1 && widest >= kWide));
        if (!isSpeck) {
            clean.widths.push_back(widths[i]);
            continue;
        }
        clean.isChanged = true;
        const int joined = widths[i] + (i + 1 < widths.size() ? widths[i + 1] : 0);
        // Nothing precedes a speck at the very start, so it merges with the run after it and the
        // profile begins with the other colour.
        if (clean.widths.empty()) {
            clean.startsWithOther = true;
            clean.widths.push_back(joined);
        } else {
            clean.widths.back() += joined;
        }
        // The run after the speck is used up; skipping it keeps the parity of i in step with the
        // colour.
        ++i;
    }
    return clean;
}

}  // namespace

bool IsBarBlock(const RunList& runs, int first, std::vector<int>* wideRuns) {
    if (first < 0 || first + kBlockRuns > static_cast<int>(runs.size())) return false;
    if (HasUsualWidths(std::span(runs).subspan(first, kBlockRuns))) return true;
    int widest = 0;
    if (!HasWideElement(runs, first, widest)) return false;
    // Noted only when the block passes because of this run, so that the span can be cut there.
    if (wideRuns) wideRuns->push_back(widest);
    return true;
}

RunList FindBarcodeSpan(const RunList& runs, int targetX) { return SpanSearch(runs).Find(targetX); }

// Stretches the reference to the inner length of the other and averages the likeness of each pair.
// Without scaling, inner lengths of 100 and 106 are compared, while 100 and 108 give 0.
float CalcRunProfileSimilarity(std::span<const int> reference, std::span<const int> other, bool allowsScale) {
    constexpr float kMostScaled = 0.07f;
    if (reference.size() < 3 || other.size() != reference.size()) return 0;
    const auto inner = [](std::span<const int> widths) { return widths.subspan(1, widths.size() - 2); };
    const std::span<const int> a = inner(reference), b = inner(other);
    const int lengthA = std::accumulate(a.begin(), a.end(), 0), lengthB = std::accumulate(b.begin(), b.end(), 0);
    if (lengthA <= 0 || lengthB <= 0) return 0;
    const float scale = static_cast<float>(lengthB) / lengthA;
    if (!allowsScale && (scale > 1 + kMostScaled || scale < 1 - kMostScaled)) return 0;
    float sum = 0;
    for (size_t i = 0; i < a.size(); ++i) sum += WidthLikeness(static_cast<float>(b[i]), a[i] * scale);
    return sum / a.size();
}

float CalcMergedProfileSimilarity(std::span<const int> reference, std::span<const int> other, bool haveSameColours) {
    const CleanProfile a = JoinSpecks(reference), b = JoinSpecks(other);
    if (!a.isChanged && !b.isChanged) return 0;
    // Joining a leading speck flips the first colour. Flips in both profiles cancel out; a flip in
    // one turns equal colours into different ones and the reverse.
    const bool startAlike = haveSameColours == (a.startsWithOther == b.startsWithOther);
    const bool isAShorter = a.widths.size() <= b.widths.size();
    const std::span<const int> shorter = isAShorter ? a.widths : b.widths, longer = isAShorter ? b.widths : a.widths;
    float similarity = 0;
    // Steps of two keep bars opposite bars, and profiles that start differently begin one run in.
    // The first offset above the limit ends the search.
    for (size_t offset = startAlike ? 0 : 1; offset + shorter.size() <= longer.size(); offset += 2) {
        similarity = CalcRunProfileSimilarity(shorter, longer.subspan(offset, shorter.size()), true);
        if (similarity > kLeastSimilarity) break;
    }
    return similarity;
}

std::vector<int> LengthsOf(std::span<const SegmentInfo> runs) {
    std::vector<int> lengths;
    lengths.reserve(runs.size());
    for (const SegmentInfo& run : runs) lengths.push_back(run.length);
    return lengths;
}

int MatchRunBlock(const RunList& other, const RunList& line, int first, float slope) {
    constexpr float kMostWidestDeviation = 0.4f;
    if (other.empty() || first < 0 || first + kBlockRuns > static_cast<int>(line.size())) return -1;
    // Twenty rows further up at slope 0.5 the shift is -20 * 0.5 = -10, so a block at x 100 is
    // expected at 110.
    const float shift = static_cast<float>(other.front().startY - line[first].startY) * slope;
    const int expectedX = static_cast<int>(line[first].startX - shift);
    const int expectedEnd = static_cast<int>(line[first + kBlockRuns - 1].endX - shift);
    // Both ends must fall on the other line, as a block that is cut off there can't be compared.
    if (expectedX < other.front().startX || expectedEnd > other.back().endX) return -1;
    const auto nearest =
        std::find_if(other.begin(), other.end(), [=](const SegmentInfo& run) { return run.startX >= expectedX; });
    if (nearest == other.end()) return -1;

    const std::vector<int> block = LengthsOf(std::span(line).subspan(first, kBlockRuns));
    const auto widest = std::max_element(block.begin(), block.end()) - block.begin();
    const int middle = static_cast<int>(nearest - other.begin());
    float bestScore = 0;
    int best = -1;
    // Reaches further back than ahead, because `nearest` starts at or after the expected place and
    // the true run may start just before it.
    for (int t = std::max(middle - 4, 0); t <= middle + 2 && t + kBlockRuns <= static_cast<int>(other.size()); ++t) {
        if (other[t].colour != line[first].colour) continue;
        const float ratio = static_cast<float>(other[t + widest].length) / block[widest];
        // Written as a negation so that 0 / 0, which compares false with everything, is rejected
        // too.
        if (!(std::abs(ratio - 1) < kMostWidestDeviation)) continue;
        const float similarity =
            CalcRunProfileSimilarity(block, LengthsOf(std::span(other).subspan(t, kBlockRuns)), false);
        if (similarity < kLeastSimilarity) continue;
        const int distance = std::abs(other[t].startX - expectedX);
        // Distance outweighs likeness: 0.7 at the exact place scores 1.4, a perfect match one
        // pixel off 1.0 and five pixels off 0.2.
        const float score = similarity * (distance == 0 ? 2.0f : 1.0f / distance);
        if (score > bestScore) {
            bestScore = score;
            best = t;
        }
    }
    return best;
}

int MatchRunOnLine(const RunList& line, const RunList& reference, int index, float slope, float tolerance,
                   bool isLenient) {
    if (line.empty() || index < 0 || index >= static_cast<int>(reference.size())) return -1;
    const SegmentInfo& wanted = reference[index];
    // Takes the row of the first run for the whole line, so the line must be level.
    const float shift = static_cast<float>(line.front().startY - wanted.startY) * slope;
    const int expectedX = static_cast<int>(wanted.startX - shift), expectedEnd = static_cast<int>(wanted.endX - shift);
    if (line.front().startX - tolerance > expectedX || expectedEnd > line.back().endX + tolerance) return -1;
    const auto nearest =
        std::find_if(line.begin(), line.end(), [=](const SegmentInfo& run) { return run.startX >= expectedX; });
    if (nearest == line.end()) return -1;

    const int middle = static_cast<int>(nearest - line.begin()), last = static_cast<int>(line.size()) - 1;
    const float width = static_cast<float>(wanted.length);
    float bestScore = 0;
    int best = -1;
    for (int j = std::max(middle - 3, 0); j <= std::min(middle + 1, last); ++j) {
        const SegmentInfo& run = line[j];
        if (run.colour != wanted.colour) continue;
        const float ratio = WidthLikeness(static_cast<float>(run.length), width);
        const int distance = std::abs(run.startX - expectedX);
        const float score = ratio * (distance == 0 ? 2.0f : 1.0f / distance);
        const bool startsThere = static_cast<float>(distance) <= tolerance;
        // A difference of one pixel passes whatever the likeness, since it is a large share of a
        // narrow run.
        const bool isAlike = startsThere && (ratio >= kLeastSimilarity || std::abs(run.length - wanted.length) == 1);
        const int endDistance = std::abs(run.endX - expectedX - wanted.length);
        // Lenient matching doesn't ask for a like width; a start or an end near the expected place
        // is enough to be scored.
        if (!isAlike && !(isLenient && (startsThere || static_cast<float>(endDistance) <= tolerance))) continue;
        if (score > bestScore) {
            bestScore = score;
            best = j;
        }
    }
    return best;
}

// Of an even number of widths the upper middle one is the median. Widths 9, 10 and 12 deviate from
// 10 by 1 on average, a tenth, which gives 90. No widths give 0, others at least 10.
float CalcWidthAgreement(std::vector<int> widths) {
    constexpr int kNarrowMedian = 3;  // there a pixel more or less says nothing
    constexpr float kLeastAgreement = 0.1f;
    if (widths.empty()) return 0;
    std::sort(widths.begin(), widths.end());
    const int median = widths[widths.size() / 2];
    int deviation = 0;
    for (int width : widths) {
        const int difference = std::abs(width - median);
        if (difference != 1 || median > kNarrowMedian) deviation += difference;
    }
    return 100 * std::max(kLeastAgreement, 1 - static_cast<float>(deviation) / widths.size() / median);
}

}  // namespace orvane::lvx
