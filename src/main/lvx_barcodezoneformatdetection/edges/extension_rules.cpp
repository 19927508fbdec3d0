/*
 * Judges how far a code runs on past an edge of its zone, from the runs of ink and paper on lines
 * laid outward. CalculateExtensionDistance clears the lines' info, joins specks to their
 * surroundings, lets FindEnd walk each line to a wide gap or block of ink, and may then hold the
 * ends against the density of the ink or against other lines. extendDisBeforeLargeInterval builds
 * three lines, runs that and picks a distance; GroupConsistentLines and
 * CheckExtensionOnIntermediateLines look for support among more lines. Results stay in each
 * record's info, so distances must be calculated before lines are sorted or grouped.
 */
#include "main/lvx_barcodezoneformatdetection/edges/extension_rules.h"

#include <algorithm>
#include <cstdlib>

#include "platform/base/mathutils.h"
#include "platform/base/ovlog.h"
#include "platform/imaging/ink.h"

namespace orvane::lvx {
namespace {

using Runs = std::vector<SegmentInfo>;

// The start, the colour and the index stay those of the first run, so the joined run keeps its
// place on the line.
void Absorb(SegmentInfo& run, const SegmentInfo& next) {
    run.length += next.length;
    run.finerLength += next.finerLength;
    run.endOffset = next.endOffset;
    run.endX = next.endX;
    run.endY = next.endY;
}

// A short run joins the runs on both sides of it.
Runs MergeShortRuns(const Runs& runs, int threshold) {
    Runs merged;
    for (size_t i = 0; i < runs.size(); ++i) {
        // The first run stays however short it is, as there is none before it to join.
        if (i == 0 || runs[i].length > threshold) {
            merged.push_back(runs[i]);
            continue;
        }
        Absorb(merged.back(), runs[i]);
        // The run behind the short one has the colour of the run before it. Taking both keeps ink
        // and paper alternating, which the steps of two in FindEnd rely on. With threshold 1,
        // lengths 7, 5, 1, 9 become 7, 15.
        if (i + 1 < runs.size()) Absorb(merged.back(), runs[++i]);
    }
    for (size_t i = 0; i < merged.size(); ++i) merged[i].index = static_cast<int>(i);
    return merged;
}

// The end is the first pixel of the given run, here the paper behind the last accepted bar. The
// run must be a valid index into info.runs.
void EndAt(ExtensionDisInfo& info, int run) {
    info.distance = info.runs[run].startOffset;
    info.endRun = run;
    info.point = {info.runs[run].startX, info.runs[run].startY};
}

// Whether the ink on the way out is as dense as in the zone.
bool MatchesCodeWhiteRatio(const ExtensionContext& context, const ExtensionLineRecord& line) {
    constexpr int kFewRuns = 6;
    const ExtensionDisInfo& info = line.info;
    // Too short a way to judge. This also catches a line without runs, whose distance is 0, before
    // runs[0] is read.
    if (info.distance <= 2 * context.maxBlackInterval) return true;
    // The first ink that follows paper; ink touching the edge is left out of the share.
    const int first = info.runs[0].colour == kInk ? 2 : 1;
    int total = 0, ink = 0;
    for (int i = first; i < info.endRun; ++i) {
        total += info.runs[i].length;
        if ((i - first) % 2 == 0) ink += info.runs[i].length;
    }
    const float share = total < 2 ? 1.0f : static_cast<float>(ink) / total;
    const float inside = line.across.CalcWhitePixelRatio();
    // The accepted band depends on the zone itself: a ratio of 0.5 inside allows shares from 0.24
    // to 0.8, one of 0.6 allows 0.3 to 0.86.
    const float most = std::max(0.8f, inside + (inside > 0.5f ? 0.26f : 0.21f));
    const float least = std::min(0.3f, inside - 0.26f);
    // Up to six runs say too little about density and pass with any share.
    return info.endRun - first <= kFewRuns || (share <= most && share >= least);
}

// A long run of ink that other lines show at the same place ends the code there. Each of them then gets its own end.
bool ConfirmLongRun(const ExtensionContext& context, const std::vector<ExtensionLineRecord*>& lines, size_t own,
                    int runStart) {
    constexpr int kSamePlace = 4;
    constexpr double kLong = 1.5;
    std::vector<std::pair<ExtensionDisInfo*, const SegmentInfo*>> confirmed;
    // The first three lines have a vote. When `own` is one of them, both others must confirm.
    for (size_t i = 0; i < std::min<size_t>(lines.size(), 3); ++i) {
        if (i == own) continue;
        // The raw runs, because lines behind `own` have no merged ones yet.
        const Runs& runs = lines[i]->outward.GetSegmentInfoVector();
        // The search begins at the second run, so that a match has a run before it; an empty list
        // is searched from its end.
        const auto same =
            std::find_if(runs.begin() + std::min<size_t>(runs.size(), 1), runs.end(),
                         [=](const SegmentInfo& run) { return std::abs(run.startOffset - runStart) < kSamePlace; });
        if (same == runs.end() || same->length <= kLong * context.maxBlackInterval) continue;
        // The code ends where the paper before the long ink begins, so that run is kept.
        confirmed.emplace_back(&lines[i]->info, &*(same - 1));
    }
    if (confirmed.size() < 2) return false;
    for (const auto& [info, last] : confirmed) {
        info->distance = last->startOffset;
        info->endRun = last->index;
        info->point = {last->startX, last->startY};
    }
    return true;
}

// Walks outward over the gaps; true when other lines have settled the matter for all.
bool FindEnd(const ExtensionContext& context, const std::vector<ExtensionLineRecord*>& lines, size_t own) {
    ExtensionDisInfo& info = lines[own]->info;
    const Runs& runs = info.runs;
    const int count = static_cast<int>(runs.size()), gap = context.maxBlackInterval;
    // With a gap of 10, paper and the ink behind it end the code when they exceed 25 pixels
    // together, and ink above 60 is put to the other lines.
    const int farPair = MathUtils::truncate(2.5 * gap), longRun = 6 * gap;
    const bool beginsWithInk = count > 0 && runs[0].colour == kInk;
    // The edge lies in a solid block, so the distance stays -1.
    if (beginsWithInk && runs[0].length > farPair) return false;
    for (int k = beginsWithInk ? 1 : 0; k < count; k += 2) {
        // A light run that is the last one reaches the end of the line and ends the code whatever
        // its width.
        if (runs[k].length > gap || k + 1 >= count) {
            EndAt(info, k);
            return false;
        }
        if (runs[k].length + runs[k + 1].length > farPair) {
            if (runs[k + 1].length > longRun && ConfirmLongRun(context, lines, own, runs[k + 1].startOffset)) {
                // The confirming lines got their ends in ConfirmLongRun; this one sets its own.
                if (own < 3) EndAt(info, k);
                return true;
            }
            EndAt(info, k);
            return false;
        }
        // A gap at run 0 gives way to a later one, because cutting back to it would leave nothing.
        if (runs[k].length >= context.unit && info.gapRun < 1) info.gapRun = k;
    }
    // The walk ran out, so the line stops in ink. The end goes to the paper before that last bar,
    // whose full width isn't known.
    if (count >= 2) {
        EndAt(info, count - 2);
    } else {
        info.distance = info.endRun = 0;
    }
    return false;
}

// Between its wide gap and its end; none without a gap.
Runs GetRunsBehindGap(const ExtensionDisInfo& info) {
    // The result begins with the gap itself. A line that was cut back to its gap gives an empty
    // one, as endRun then equals gapRun.
    if (info.gapRun < 1 || info.endRun <= info.gapRun || info.distance == 0) return {};
    return {info.runs.begin() + info.gapRun, info.runs.begin() + info.endRun};
}

// What follows a wide gap belongs to the code when a later line shows the same there.
void CutBackToGaps(const std::vector<ExtensionLineRecord*>& lines) {
    constexpr int kAlike = 55, kNear = 11;
    constexpr size_t kFewestRuns = 3;
    const size_t last = lines.size() - 1;
    int scoreOfLast = 0;
    for (size_t i = 0; i < last; ++i) {
        ExtensionDisInfo& info = lines[i]->info;
        const Runs runs = GetRunsBehindGap(info);
        const int next = lines[i + 1]->info.distance;
        // Fewer than three runs are too few to compare. A line more than twice as long as the next
        // is left alone too, unless the next is the last line or shorter than 11.
        if (runs.size() < kFewestRuns || (i + 1 < last && info.distance > 2 * next && next >= kNear)) continue;
        int best = 0;
        for (size_t j = i + 1; j <= last; ++j) {
            const Runs others = GetRunsBehindGap(lines[j]->info);
            if (others.size() < kFewestRuns) continue;
            const int score = OV_BinaryImageProbeLine::GetSimilarityScoreForSegmet(runs, others, 0.8f, 0.2f, 2);
            best = std::max(best, score);
            // The last line has no later one to be compared with, so its best score against the
            // earlier ones decides.
            if (j == last) scoreOfLast = std::max(scoreOfLast, score);
        }
        // This empties what GetRunsBehindGap gives for the line. Comparisons look at later lines,
        // so no other line misses it.
        if (best < kAlike) EndAt(info, info.gapRun);
    }
    ExtensionDisInfo& info = lines[last]->info;
    const bool endsBehindGap = info.gapRun >= 0 && info.endRun > info.gapRun && info.distance != 0;
    if (scoreOfLast < kAlike && endsBehindGap) EndAt(info, info.gapRun);
}

}  // namespace

void CalculateExtensionDistance(const ExtensionContext& context, const std::vector<ExtensionLineRecord*>& lines,
                                bool checkInk) {
    const int gap = context.maxBlackInterval;
    OVLog::m_instance.WriteTextLog(9, "CalculateExtensionDistance maxBlackInterval %d", gap);
    const float moduleSize = context.area.moduleSize;
    // Runs up to a fifth of a module count as specks, up to 5 pixels: a module of 6 gives 1.
    // Without a module size it is a 32nd of the gap, and 0 merges nothing.
    const int speck = MathUtils::truncate(std::min(5.0, moduleSize > 0 ? 0.2 * moduleSize : gap >> 5));
    const uint32_t groups = context.area.formats.groups;
    // Cleared for all lines up front: the loop may stop early, and ends from a former call would
    // remain.
    for (ExtensionLineRecord* line : lines) line->info = ExtensionDisInfo();
    for (size_t i = 0; i < lines.size(); ++i) {
        ExtensionLineRecord& line = *lines[i];
        line.info.runs = MergeShortRuns(line.outward.GetSegmentInfoVector(), speck);
        // Stopping here skips the ink check and the cutting back as well.
        if (FindEnd(context, lines, i)) return;
        // The reset drops the runs too, so the line has no end and offers nothing to compare.
        if (checkInk && IsLinearFamily(groups) && !MatchesCodeWhiteRatio(context, line)) line.info = ExtensionDisInfo();
    }
    if (groups == BFG_LINEAR && lines.size() >= 2) CutBackToGaps(lines);
}

std::vector<int> SortByDistance(const ExtensionContext& context, std::vector<int> lines) {
    // Ties keep the order given, and lines without an end, at -1, come last.
    std::stable_sort(lines.begin(), lines.end(),
                     [&](int a, int b) { return context.lines[a].info.distance > context.lines[b].info.distance; });
    return lines;
}

bool IsExtensionEndClear(const ExtensionContext& context, const OV_BinaryImageProbeLine& outward, int startPixel) {
    constexpr int kFewChanges = 20, kLongInk = 4;
    const OVMatrix& image = context.image;
    const std::vector<OVPoint_<int>>& pixels = outward.GetPixels();
    const int count = static_cast<int>(pixels.size()), gap = context.maxBlackInterval;
    if (startPixel < 0) return false;
    if (startPixel >= count - 1) return true;

    const auto valueAt = [&](int i) { return image.ptr(pixels[i].y)[pixels[i].x]; };
    // `last` is the place just behind the last bar passed, or the start as long as no bar has
    // ended.
    int colour = valueAt(startPixel), last = startPixel, run = 1;
    int changes = 0, total = 0, ink = 0;
    for (int i = startPixel + 1; i < count; ++i) {
        const int value = valueAt(i);
        if (value == 0 && colour == kInk) last = i;
        // Counted from `last`, paper may go on for one gap and ink for four: with a gap of 10 the
        // walk stops 11 or 41 pixels on.
        if (i - last > (value == 0 && colour == kPaper ? gap : kLongInk * gap)) break;
        if (i == count - 1) break;
        if (value == colour) {
            ++run;
            continue;
        }
        // A run is added when the colour changes, so the one in which the walk stops is missing
        // from the sums.
        total += run;
        if (colour == kInk) ink += run;
        ++changes;
        run = 1;
        colour = value;
    }

    const int reach = last - startPixel;
    // With a gap of 10, bars that are over within 5 pixels are taken for a speck.
    if (reach <= MathUtils::truncate(std::max(0.5 * gap, 3.0))) return true;
    if (changes <= kFewChanges) return false;
    const auto [less, more] = std::minmax({ink, total - ink});
    // Long patterns are a texture when ink and paper are lopsided or the mean run is under two
    // modules. Even runs of 3 pixels are clear for a module of 6, as 12 > 3, but not for a module
    // of 1.
    return more > 2 * less || 2 * context.area.moduleSize > static_cast<float>(total) / changes;
}

ExtensionDistance extendDisBeforeLargeInterval(ExtensionContext& context) {
    constexpr int kSameDistance = 4;
    ExtensionDistance result;
    if (!context.BuildExtensionLines({0, 1, 2})) return result;
    CalculateExtensionDistance(context, {&context.lines[0], &context.lines[1], &context.lines[2]}, true);
    result.byLength = SortByDistance(context, {0, 1, 2});
    const auto distanceOf = [&](int place) { return context.lines[result.byLength[place]].info.distance; };
    const int first = distanceOf(0), second = distanceOf(1), third = distanceOf(2);
    OVLog::m_instance.WriteTextLog(9, "extendDisBeforeLargeInterval %d, %d, %d", first, second, third);

    result.line = result.byLength[0];
    result.isAgreed = first - third < kSameDistance;
    // The farther of two close ends wins. Otherwise the shortest line must be clear beyond the
    // second distance: 66, 44, 44 then gives 44. Failing that, the distance stays 0.
    if (first - second < kSameDistance) {
        result.distance = first;
    } else if (third >= 0 && IsExtensionEndClear(context, context.lines[result.byLength[2]].outward, second)) {
        result.distance = second;
        result.line = result.byLength[1];
    }
    return result;
}

std::vector<std::pair<int, int>> GroupConsistentLines(const ExtensionContext& context,
                                                      const std::vector<int>& byLength) {
    const auto distanceOf = [&](size_t place) { return context.lines[byLength[place]].info.distance; };
    // The tolerance is 4 pixels for distances up to 100 and 4 percent above that, so 300 gives 12.
    const int tolerance = MathUtils::truncate(std::max(4.0, 0.04 * distanceOf(0)));
    std::vector<std::pair<int, int>> groups;
    for (size_t first = 0; first < byLength.size() && distanceOf(first) != -1;) {
        size_t behind = first + 1;
        // Each line is compared with the first of its group, not with its neighbour, so a slow
        // drift can't stretch a group. The list must be sorted for this.
        while (behind < byLength.size() && distanceOf(behind) != -1 &&
               distanceOf(first) - distanceOf(behind) < tolerance) {
            ++behind;
        }
        if (behind == first + 1) {
            first = behind;
            continue;
        }
        groups.emplace_back(byLength[first], byLength[behind - 1]);
        // The line right behind a group is passed over: with 100, 99, 80, 79, 78 the second group
        // begins at 79.
        first = behind + 1;
    }
    return groups;
}

bool CheckExtensionOnIntermediateLines(const ExtensionContext& context, int lineA, int lineB, int distance) {
    constexpr int kLines = 8, kSameDistance = 10, kEnoughLines = 4;
    constexpr double kReach = 1.05;
    ExtensionLineRecord records[kLines];
    std::vector<ExtensionLineRecord*> lines;
    // Nine steps put the eight lines strictly between the two: for 0.25 and 0.5 they lie from
    // about 0.28 to 0.47.
    const float step = (context.positions[lineB] - context.positions[lineA]) / (kLines + 1);
    for (int i = 0; i < kLines; ++i) {
        OV_LineSegmentEnhanced line = context.LineAcross(context.positions[lineA] + (i + 1) * step);
        // Distances count pixels, of which a slanted line has fewer than its length.
        line.StretchLength(LSPA_SECOND, kReach * distance / line.GetPixelLength() - 1, LSLTM_FRACTION);
        // The line led from the edge into the zone; turned about its end on the edge it points
        // outward.
        line.Rotate(LSPA_FIRST, 180);
        records[i].outward = OV_BinaryImageProbeLine({&context.image, line}, 0);
        lines.push_back(&records[i]);
    }
    // The ink check would need `across`, which these records don't fill.
    CalculateExtensionDistance(context, lines, false);
    const auto confirming =
        std::count_if(std::begin(records), std::end(records), [&](const ExtensionLineRecord& record) {
            // Refused before the test for a clear end, because a line that ends far too early also
            // has nothing but paper at that distance.
            if (record.info.distance <= distance / 2) return false;
            return std::abs(record.info.distance - distance) <= kSameDistance ||
                   IsExtensionEndClear(context, record.outward, distance);
        });
    return confirming >= kEnoughLines;
}

}  // namespace orvane::lvx
