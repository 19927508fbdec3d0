/*
 * Recognises the PDF417 start and stop patterns in the runs of a single line. Each matcher picks
 * the runs that could be the pattern's outermost element, divides the pattern's length by its
 * modules to get the module size, and compares the runs with the expected widths. The start
 * pattern is tried whole, then with a broken first bar, and if neither fits, with one narrow
 * element lost to blur. A match becomes a candidate with its place on the line, and it is left to
 * the caller to compare several lines.
 */
#include "main/lvx_pdf417_barcodezoneformatdetection/pdf417_pattern_match.h"

#include <algorithm>
#include <cmath>

#include "main/lvx_barcodezoneformatdetection/classifiers/bar_probes.h"
#include "platform/base/mathutils.h"
#include "platform/imaging/ink.h"

namespace orvane::lvx {
namespace {

using Runs = std::vector<SegmentInfo>;

// A pattern must lie wholly within these runs, so the first bar of a whole start has index 7 at
// most.
constexpr int kExaminedRuns = 15;

// Element widths in modules, and what they are worth.
struct PatternShape {
    // Points to one of the tables below, which must have `elements` entries that add up to
    // `moduleCount`.
    const int* modules;
    int elements, moduleCount;
    double wideningFactor;
    int wideFrom, wideReward;  // the reward of elements of that many modules and more
    int leastScore;
};
constexpr int kNarrowReward = 10;
constexpr int kStartModules[] = {8, 1, 1, 1, 1, 1, 1, 3};
constexpr int kStopModules[] = {1, 2, 1, 1, 1, 3, 1, 1, 7};  // from its narrow end
// A perfect start scores 40 + 7 * 10 = 110. In all three shapes the threshold is 20 below the best
// score: two narrow elements may miss, but an element that earns the wide reward may not.
constexpr PatternShape kStart = {kStartModules, 8, 17, 1.1, 4, 40, 90};
constexpr PatternShape kStartWithoutFirstBar = {kStartModules + 1, 7, 9, 1.1, 3, 30, 70};
constexpr PatternShape kStop = {kStopModules, 9, 18, 1.15, 4, 40, 100};

// Blur closes or wipes out one of the start pattern's narrow elements, which leaves three modules of one colour there.
constexpr int kMeltedElements = 6;
// Each row still adds up to 17 modules. Losing the first or last narrow element isn't covered, as
// it would melt into the wide one beside it.
constexpr int kMeltedStarts[][kMeltedElements] = {
    {8, 3, 1, 1, 1, 3}, {8, 1, 3, 1, 1, 3}, {8, 1, 1, 3, 1, 3}, {8, 1, 1, 1, 3, 3}};

// A module of 3 pixels gets the minimum of 2, one of 10 pixels gets 4.
int ToleranceOf(float moduleSize) { return std::max(2, MathUtils::round(0.4f * moduleSize)); }

// Averaging over the whole pattern evens out the errors of single edges. The caller makes sure
// that all its runs exist.
float MeasureModule(const SegmentInfo* runs, const PatternShape& shape) {
    int length = 0;
    for (int i = 0; i < shape.elements; ++i) length += runs[i].length;
    return static_cast<float>(length) / shape.moduleCount;
}

int ScoreElements(const SegmentInfo* runs, const PatternShape& shape, float moduleSize) {
    constexpr double kFatFactor = 2.2;
    constexpr int kFatPenalty = 30;
    const int tolerance = ToleranceOf(moduleSize);
    int score = 0;
    for (int i = 0; i < shape.elements; ++i) {
        const int modules = shape.modules[i], width = runs[i].length;
        // At 2 pixels a module the 8 module bar may measure 12 to 20 pixels: 17.6 + 2 rounded up,
        // and 14.4 - 2 rounded down.
        const double high = std::ceil(modules * shape.wideningFactor * moduleSize + tolerance);
        // No element may have less than one pixel for each of its modules.
        const double low = std::max<double>(modules, std::floor(modules * 0.9 * moduleSize - tolerance));
        if (width > high) {
            // A single module far too wide speaks against the pattern. At 2 pixels a module, 5
            // still earn the reward and 6 cost 30 points. Other misfits just earn nothing.
            if (modules == 1 && width >= static_cast<int>(kFatFactor * moduleSize + tolerance)) score -= kFatPenalty;
        } else if (width >= low) {
            score += modules >= shape.wideFrom ? shape.wideReward : kNarrowReward;
        }
    }
    return score;
}

// The six single modules behind the first bar are alike, bars and spaces each for themselves.
int UnevenStrokePenalty(const SegmentInfo* strokes, float moduleSize) {
    // A pixel more or less weighs heavily in small strokes, so they may differ more.
    const bool isSmall = moduleSize <= 3;
    const int strongRatio = isSmall ? 4 : 3, weakRatio = isSmall ? 3 : 2;
    int penalty = 0;
    // Steps of two keep to one colour. At 3 pixels a module, widths of 2, 3 and 6 cost 10 points,
    // since 6 is three times 2 but not four times.
    for (int first : {0, 1}) {
        const auto [narrowest, widest] =
            std::minmax({strokes[first].length, strokes[first + 2].length, strokes[first + 4].length});
        penalty += widest >= strongRatio * narrowest ? 20 : widest >= weakRatio * narrowest ? 10 : 0;
    }
    return penalty;
}

// Indices from `first` on, the widest runs first.
std::vector<int> FindRunsOfColour(const Runs& runs, int colour, int first, int end) {
    std::vector<int> indices;
    // An `end` at or below `first`, even a negative one, gives an empty list, so callers needn't
    // check for short lines.
    for (int i = first; i < end; ++i) {
        if (runs[i].colour == colour) indices.push_back(i);
    }
    std::stable_sort(indices.begin(), indices.end(), [&](int a, int b) { return runs[a].length > runs[b].length; });
    return indices;
}

int CountExaminedRuns(const Runs& runs) { return std::min(static_cast<int>(runs.size()), kExaminedRuns); }

PDF417PatternCandidate Describe(PDF417PatternKind kind, const SegmentInfo& first, const SegmentInfo& last,
                                const SegmentInfo& widest, float moduleSize) {
    PDF417PatternCandidate candidate;
    candidate.kind = kind;
    // barStart and barEnd are offsets along the line, while the points are places in the image.
    // AddCandidates fills in the fields of the line.
    candidate.barStart = widest.startOffset;
    candidate.barEnd = widest.startOffset + widest.length;
    candidate.startPoint = {first.startX, first.startY};
    candidate.endPoint = {last.endX, last.endY};
    candidate.moduleSize = moduleSize;
    return candidate;
}

// The run of the alternative line that begins where the given one does; -1 when its pattern isn't complete there.
int FindOnAlternative(const Runs& alternative, const SegmentInfo& run) {
    const auto same = std::find_if(alternative.begin(), alternative.end(), [&](const SegmentInfo& other) {
        // The search also stops at the first run that begins further on, which means that no run
        // begins at the given place.
        return other.startOffset > run.startOffset || (other.startX == run.startX && other.startY == run.startY);
    });
    const auto index = same - alternative.begin();
    if (same == alternative.end() || same->startOffset > run.startOffset) return -1;
    // The caller reads eight runs from this index without looking at the size again.
    return index + kStart.elements <= static_cast<std::ptrdiff_t>(alternative.size()) ? static_cast<int>(index) : -1;
}

void MatchWholeStart(const Runs& runs, int bar, const Runs* alternative,
                     std::vector<PDF417PatternCandidate>& candidates) {
    const SegmentInfo* pattern = &runs[bar];
    const double barModule = runs[bar].length / 8.0;
    // This holds for bars of 6 to 15 pixels, where single modules may be small enough to have been
    // folded away as specks. If the finer line lacks the pattern, the runs of the given line are
    // used.
    if (alternative && barModule > 0.7 && barModule < 2) {
        const int same = FindOnAlternative(*alternative, runs[bar]);
        if (same >= 0) pattern = &(*alternative)[same];
    }
    const float moduleSize = MeasureModule(pattern, kStart);
    int score = ScoreElements(pattern, kStart, moduleSize);
    // The penalty can only lower a score, so it is worked out just for patterns that have passed
    // so far.
    if (score >= kStart.leastScore) score -= UnevenStrokePenalty(pattern + 1, moduleSize);
    if (score < kStart.leastScore) return;
    candidates.push_back(Describe(PPK_START, pattern[0], pattern[kStart.elements - 1], pattern[0], moduleSize));
}

// The first bar may be broken: pieces of the right length altogether, with little light between, count as one.
void MatchSplitStart(const Runs& runs, int lastSpace, std::vector<PDF417PatternCandidate>& candidates) {
    constexpr double kMostLight = 0.55;
    constexpr int kBarModules = 8;
    // The caller passes an index of at least 7, so at least one run is left in front of the
    // strokes for the bar.
    const int firstStroke = lastSpace - kStartWithoutFirstBar.elements + 1;
    const float moduleSize = MeasureModule(&runs[firstStroke], kStartWithoutFirstBar);
    int score = ScoreElements(&runs[firstStroke], kStartWithoutFirstBar, moduleSize);
    if (score >= kStartWithoutFirstBar.leastScore) score -= UnevenStrokePenalty(&runs[firstStroke], moduleSize);
    if (score < kStartWithoutFirstBar.leastScore) return;

    const int tolerance = ToleranceOf(moduleSize);
    // At 2 pixels a module the pieces may span 12 to 19 pixels: 14 * 0.9 and 18 * 1.1, both cut to
    // whole numbers.
    const int longest = static_cast<int>(std::ceil(kBarModules * moduleSize + tolerance) * 1.1);
    const int shortest =
        std::max(kBarModules, static_cast<int>(std::floor(kBarModules * moduleSize - tolerance) * 0.9));
    int total = 0, light = 0;
    // Goes back from the strokes and lets the bar begin at each piece of ink in turn. Pieces of 10
    // and 5 pixels with a gap of 1 reach 16 at the second step. Each span that fits becomes a
    // candidate, and so does an unbroken bar.
    for (int i = firstStroke - 1; i >= 0; --i) {
        total += runs[i].length;
        if (runs[i].colour != kInk) {
            light += runs[i].length;
            continue;
        }
        if (total < shortest || total > longest || light >= kMostLight * total) continue;
        PDF417PatternCandidate candidate =
            Describe(PPK_START, runs[firstStroke - 1], runs[lastSpace], runs[firstStroke], moduleSize);
        candidate.splitBar = true;
        // Describe was given a stroke in place of the bar, so both ends are set here to cover all
        // the pieces.
        candidate.barEnd = runs[firstStroke].startOffset;
        candidate.barStart = candidate.barEnd - total;
        candidates.push_back(candidate);
    }
}

// Blur shifts edges by a part of a module, whatever its size; a tolerance of whole pixels would let other codes pass.
void MatchMeltedStart(const Runs& runs, int bar, std::vector<PDF417PatternCandidate>& candidates) {
    constexpr float kMostModulesOff = 0.75f;
    const SegmentInfo* pattern = &runs[bar];
    int length = 0;
    for (int i = 0; i < kMeltedElements; ++i) length += pattern[i].length;
    // Still 17 modules, as the lost element's width is now part of its neighbours.
    const float moduleSize = static_cast<float>(length) / kStart.moduleCount;
    const auto fits = [&](const int* modules) {
        for (int i = 0; i < kMeltedElements; ++i) {
            const float off = static_cast<float>(pattern[i].length) / moduleSize - static_cast<float>(modules[i]);
            // Runs of 16, 7, 2, 1, 2 and 6 measure 8, 3.5, 1, 0.5, 1 and 3 modules and fit the
            // first row. An element of two modules fits neither 1 nor 3, which keeps other codes
            // out.
            if (std::abs(off) > kMostModulesOff) return false;
        }
        return true;
    };
    if (!std::any_of(std::begin(kMeltedStarts), std::end(kMeltedStarts), fits)) return;
    candidates.push_back(Describe(PPK_START, pattern[0], pattern[kMeltedElements - 1], pattern[0], moduleSize));
}

// `bar` is the last of nine runs, so its index must be at least 8.
void MatchStop(const Runs& runs, int bar, std::vector<PDF417PatternCandidate>& candidates) {
    constexpr double kLeastModulesOfWideSpace = 1.8;
    const SegmentInfo* pattern = &runs[bar - kStop.elements + 1];
    const float moduleSize = MeasureModule(pattern, kStop);
    // The three module space earns just 10 points and could be missed without failing the score.
    // Runs of 3, 6, 3, 3, 3, 4, 3, 3 and 21 would score 110, but the 4 falls short of 1.8 * 2.72 =
    // 4.9.
    if (runs[bar - 3].length < kLeastModulesOfWideSpace * moduleSize) return;
    if (ScoreElements(pattern, kStop, moduleSize) < kStop.leastScore) return;
    candidates.push_back(Describe(PPK_STOP, pattern[0], runs[bar], runs[bar], moduleSize));
}

// Appends them with what all candidates of a line share.
void AddCandidates(std::vector<PDF417PatternCandidate> found, const OV_BinaryImageProbeLine& line, int lineIndex,
                   bool outerLine, std::vector<PDF417PatternCandidate>& candidates) {
    for (PDF417PatternCandidate& candidate : found) {
        candidate.lineLength = line.GetPixelLength();
        candidate.lineIndex = lineIndex;
        candidate.outerLine = outerLine;
        candidates.push_back(candidate);
    }
}

}  // namespace

void MatchStartPattern(const OV_BinaryImageProbeLine& line, int lineIndex, bool outerLine,
                       const OV_BinaryImageProbeLine* alternative, std::vector<PDF417PatternCandidate>& candidates) {
    const Runs& runs = line.GetSegmentInfoVector();
    const int count = CountExaminedRuns(runs), runsBehindBar = kStart.elements - 1;
    std::vector<PDF417PatternCandidate> found;
    for (int bar : FindRunsOfColour(runs, kInk, 0, count - runsBehindBar)) {
        MatchWholeStart(runs, bar, alternative ? &alternative->GetSegmentInfoVector() : nullptr, found);
    }
    // This comes after the whole patterns, so that for one bar the unbroken reading precedes the
    // split one.
    for (int space : FindRunsOfColour(runs, 0, runsBehindBar, count)) MatchSplitStart(runs, space, found);
    // The loosest reading is a last resort, and it needs six runs instead of eight.
    if (found.empty()) {
        const int end = count - kMeltedElements + 1;
        for (int bar : FindRunsOfColour(runs, kInk, 0, end)) MatchMeltedStart(runs, bar, found);
    }
    AddCandidates(std::move(found), line, lineIndex, outerLine, candidates);
}

void MatchStopPattern(const OV_BinaryImageProbeLine& line, int lineIndex, bool outerLine,
                      std::vector<PDF417PatternCandidate>& candidates) {
    const Runs& runs = line.GetSegmentInfoVector();
    std::vector<PDF417PatternCandidate> found;
    // Index 8 is the first with the pattern's eight other runs in front of it.
    for (int bar : FindRunsOfColour(runs, kInk, kStop.elements - 1, CountExaminedRuns(runs))) {
        MatchStop(runs, bar, found);
    }
    AddCandidates(std::move(found), line, lineIndex, outerLine, candidates);
}

}  // namespace orvane::lvx
