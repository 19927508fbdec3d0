/*
 * Finds the five-run finders of GS1 DataBar symbols by laying a set of lines across a zone. On
 * every line a few candidate starts are held against two finder tables, and matches of the same
 * finder on several lines are strung into a chain. Neighbouring matches must agree for a chain to
 * score, and one with too few such matches must span enough of the zone or pass a second, denser
 * probing. Matches point into the probe entries, so that vector must stay alive and unmoved while
 * chains are in use.
 */
#include "main/lvx_barcodezoneformatdetection/classifiers/databar_finder_search.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <numeric>

#include "main/lvx_barcodezoneformatdetection/classifiers/bar_probes.h"
#include "oned/databar/databar_finders.h"
#include "oned/rows/run_profile_helpers.h"
#include "platform/base/mathutils.h"
#include "platform/imaging/ink.h"

namespace orvane::lvx {
namespace {

constexpr int kFinderRuns = 5, kFinderModules = 15;

struct FinderTable {
    DataBarFinderTable widths;
    int rows;
};
constexpr FinderTable kTables[] = {{kDataBarOmniFinders, std::size(kDataBarOmniFinders)},
                                   {kDataBarExpandedFinders, std::size(kDataBarExpandedFinders)}};  // by kind

using FinderChain = std::vector<DataBarLineMatch>;  // one finder, line after line

const std::vector<SegmentInfo>& RunsOf(const DataBarLineMatch& match) {
    return match.entry->lines[match.lineIndex].GetSegmentInfoVector();
}
const SegmentInfo& FirstRunOf(const DataBarLineMatch& match) { return RunsOf(match)[match.startRun]; }
const SegmentInfo& LastRunOf(const DataBarLineMatch& match) { return RunsOf(match)[match.startRun + kFinderRuns - 1]; }
OVPoint_<int> StartOf(const DataBarLineMatch& match) { return {FirstRunOf(match).startX, FirstRunOf(match).startY}; }
OVPoint_<int> EndOf(const DataBarLineMatch& match) { return {LastRunOf(match).endX, LastRunOf(match).endY}; }

// Distance of a line from the scan's first vertex, negative on the far side.
int PositionOf(const DataBarScanRecord& scan, const OVPoint_<int>& lineStart) {
    // Parts cut from a scan measure from the vertex of the scan they came from, so positions found
    // in different parts can be compared.
    const OVPoint_<int> origin = (scan.referenceQuad ? *scan.referenceQuad : scan.quad).GetVertices()[0];
    const int distance = MathUtils::truncate(lineStart.DistanceTo(origin));
    if (scan.referenceQuad) return distance;
    const OVPoint_<int> below = scan.quad.GetVertices()[3];
    const auto liesBehind = [&](int axis) {
        return (static_cast<double>(below[axis]) - origin[axis]) *
                   (static_cast<double>(lineStart[axis]) - origin[axis]) <
               0;
    };
    return liesBehind(0) || liesBehind(1) ? -distance : distance;
}

void AddLine(const DataBarScanRecord& scan, const OV_LineSegment& line, std::vector<DataBarProbeEntry>& entries) {
    DataBarProbeEntry& entry = entries.emplace_back();
    entry.lines[DBL_WHOLE] = ProbeBars(scan.image, line, scan.wideModule ? Specks::kFolded : Specks::kKept);
    entry.position = PositionOf(scan, line.GetStartPoint());
}

// Through every finder that was seen before.
void AddHintLines(const DataBarScanRecord& scan, const OV_Quad& quad, float height,
                  std::vector<DataBarProbeEntry>& entries) {
    const int rowCount = std::min<int>(scan.groupInfo->rowCount, std::size(scan.groupInfo->rows));
    for (int row = 0; row < rowCount; ++row) {
        const DataBarRowRecord& known = scan.groupInfo->rows[row];
        for (int i = 0; i < std::min<int>(known.finderCount, std::size(known.finders)); ++i) {
            const OVPoint_<int> middle =
                OV_LineSegmentEnhanced(known.finders[i].start, known.finders[i].end).GetMidPoint();
            if (quad.CalcPointPositionRelation(middle) != QPR_INSIDE) continue;
            // LineAcrossQuad takes a share of the height: a middle 30 pixels from edge 0 of a quad
            // 120 high gives 0.25. The caller has ruled out a height of 0.
            const OV_LineSegment line =
                LineAcrossQuad(quad, std::abs(quad.GetEdges()[0].CalcDistanceToPoint(middle)) / height);
            // Two finders of one row can lead to the same line. Laid twice, it would confirm its
            // own matches, as two matching lines are enough for a chain.
            const bool isKnown = std::any_of(entries.begin(), entries.end(), [&](const DataBarProbeEntry& entry) {
                return static_cast<const OV_LineSegment&>(entry.lines[DBL_WHOLE]) == line;
            });
            if (!isKnown) AddLine(scan, line, entries);
        }
    }
}

float MeanHeightOf(const OV_Quad& quad) {
    return (quad.GetEdges()[3].GetRealLength() + quad.GetEdges()[1].GetRealLength()) / 2;
}

// Runs at which a finder may begin: its widest run is its second, third or fourth and one of the line's longest.
std::vector<int> FindCandidateStarts(const OV_BinaryImageProbeLine& line, float moduleSize) {
    constexpr double kWideRunModules = 4.5;
    constexpr int kUsualWideRuns = 5;
    const std::vector<SegmentInfo> sorted = line.GetSortedSegmentInfoVector();
    const int runCount = static_cast<int>(sorted.size());
    int wideRuns = kUsualWideRuns;
    // The sorted runs come longest first. A known module size can raise the number of runs to try
    // to all those above 4.5 modules, so above 18 pixels when a module has 4.
    if (moduleSize > 0) {
        const auto end = std::find_if(sorted.begin(), sorted.end(), [&](const SegmentInfo& run) {
            return run.length <= kWideRunModules * moduleSize;
        });
        wideRuns = std::max(wideRuns, static_cast<int>(end - sorted.begin()));
    }
    std::vector<int> starts;
    // At most one wide run for every five runs is tried: a line of 20 runs offers its four
    // longest, one of fewer than five offers none.
    for (int i = 0; i < std::min(wideRuns, runCount / kFinderRuns); ++i) {
        // A wide run at index 10 gives the starts 7, 8 and 9. Wide runs close together share
        // starts, which are kept once so that a finder isn't matched twice.
        for (int start = sorted[i].index - 3; start < sorted[i].index; ++start) {
            if (start < 0 || start + kFinderRuns > runCount) continue;
            if (std::find(starts.begin(), starts.end(), start) == starts.end()) starts.push_back(start);
        }
    }
    return starts;
}

// Measures the five runs from `start` on and adds a match for each table that they fit, so one
// place can yield two matches of different kinds.
void MatchFinderAt(const DataBarProbeEntry& entry, DataBarLineKind lineKind, int start,
                   std::vector<DataBarLineMatch>& matches) {
    constexpr int kLeastSpan = 15, kLeastScore = 60;
    constexpr double kLeastShareOfLine = 0.025;
    const OV_BinaryImageProbeLine& line = entry.lines[lineKind];
    const SegmentInfo* runs = line.GetSegmentInfoVector().data() + start;
    int widths[kFinderRuns], pixels = 0, widest = 0;
    for (int i = 0; i < kFinderRuns; ++i) {
        widths[i] = runs[i].finerLength;
        pixels += runs[i].length;
        if (runs[i].length > runs[widest].length) widest = i;
    }

    DataBarLineMatch match;
    match.entry = &entry;
    match.lineIndex = lineKind;
    match.startRun = start;
    const double span = StartOf(match).DistanceTo(EndOf(match)) + 1;
    // Less than a pixel for each of the 15 modules is too little to measure. On a line of 2000
    // pixels the share asks for more, 50 pixels.
    if (span < kLeastSpan || span < kLeastShareOfLine * line.GetRealLength()) return;
    match.firstIsSpace = runs[0].colour == kPaper;
    match.moduleFiner =
        MathUtils::round(std::accumulate(widths, widths + kFinderRuns, 0) / static_cast<float>(kFinderModules));
    match.widestIndex = widest;
    match.widestColour = runs[widest].colour;
    match.spanModule = static_cast<float>(span / kFinderModules);
    match.pixelModule = pixels / static_cast<float>(kFinderModules);

    // A line of this many runs crosses one omnidirectional finder with characters on both sides.
    constexpr int kFewestRunsOfHalf = 21, kMostRunsOfHalf = 29, kRunsBeside = 8;
    const int runCount = static_cast<int>(line.GetSegmentInfoVector().size());
    const bool isHalfSymbol = runCount >= kFewestRunsOfHalf && runCount <= kMostRunsOfHalf;
    // With 21 runs just the starts 8 and 9 pass. The expanded table is tried regardless of the
    // place.
    const bool isInMiddle = start >= kRunsBeside && start + kFinderRuns - 1 <= runCount - kRunsBeside;
    for (int kind : {DFK_OMNIDIRECTIONAL, DFK_EXPANDED}) {
        if (kind == DFK_OMNIDIRECTIONAL && isHalfSymbol && !isInMiddle) continue;
        OnedPattern pattern;
        const bool isFound = DataBarEdgeHelper(kTables[kind].widths, kTables[kind].rows, match.moduleFiner, widths,
                                               pattern, match.firstIsSpace, match.reversed, false);
        if (!isFound || pattern.mScore <= kLeastScore) continue;
        match.tableKind = kind;
        match.value = pattern.mAuxValue;
        match.score = pattern.mScore;
        matches.push_back(match);
    }
}

// Tells whether two lines cut the same finder. Starts are compared in finer units along the lines:
// modules of 20 and 22 allow starts less than 84 apart.
bool ShowSameFinder(const DataBarLineMatch& a, const DataBarLineMatch& b) {
    constexpr int kMostModulesApart = 4;
    // Its two widest runs are alike.
    const bool hasTwinRuns = a.tableKind == DFK_OMNIDIRECTIONAL && a.value == 1;
    return a.firstIsSpace == b.firstIsSpace && a.tableKind == b.tableKind && a.value == b.value &&
           (hasTwinRuns || (a.widestIndex == b.widestIndex && a.widestColour == b.widestColour)) &&
           std::abs(FirstRunOf(a).finerStart - FirstRunOf(b).finerStart) <
               kMostModulesApart * ((a.moduleFiner + b.moduleFiner) / 2);
}

// Strings matches together line by line. A later line adds at most one match, which is compared
// with the chain's first match instead of the previous one, so a chain can't drift away in small
// steps. Lines without a match are passed over and don't end the chain.
std::vector<FinderChain> FindFinderChains(const DataBarScanRecord& scan, const std::vector<DataBarProbeEntry>& entries,
                                          DataBarLineKind kind) {
    std::vector<std::vector<DataBarLineMatch>> matches(entries.size());
    for (size_t i = 0; i < entries.size(); ++i) {
        for (int start : FindCandidateStarts(entries[i].lines[kind], scan.moduleSize)) {
            MatchFinderAt(entries[i], kind, start, matches[i]);
        }
    }
    std::vector<FinderChain> chains;
    for (size_t i = 0; i < matches.size(); ++i) {
        for (const DataBarLineMatch& first : matches[i]) {
            if (first.used) continue;
            FinderChain chain = {first};
            for (size_t j = i + 1; j < matches.size(); ++j) {
                const auto next = std::find_if(
                    matches[j].begin(), matches[j].end(),
                    [&](const DataBarLineMatch& match) { return !match.used && ShowSameFinder(first, match); });
                if (next == matches[j].end()) continue;
                // Set in the table itself, so that this match starts no chain of its own when the
                // outer loop reaches its line.
                next->used = true;
                chain.push_back(*next);
            }
            if (chain.size() > 1) chains.push_back(std::move(chain));
        }
    }
    return chains;
}

// What those matches of a chain agree on that look like their neighbours.
struct ChainScore {
    int count = 0, score = 0;
    float module = -1, pixelModule = -1;  // pixels
};

// Averages over the matches that resemble a neighbour in the chain. With none, the count and score
// stay 0 and EvaluateChain turns the chain down.
ChainScore ScoreFinderChain(const FinderChain& chain) {
    constexpr int kAlike = 75;
    const auto copyRuns = [](const DataBarLineMatch& match) {
        const auto first = RunsOf(match).begin() + match.startRun;
        std::vector<SegmentInfo> runs(first, first + kFinderRuns);
        // The same finder may begin at run 12 on one line and at 14 on the next, so both copies
        // are numbered from 0 before they are compared.
        for (int i = 0; i < kFinderRuns; ++i) runs[i].index = i;
        return runs;
    };
    ChainScore total;
    int scores = 0;
    float modules = 0, pixelModules = 0;
    size_t counted = 0;  // matches before this one have been looked at
    for (size_t k = 0; k + 1 < chain.size(); ++k) {
        if (CompareRuns(copyRuns(chain[k]), copyRuns(chain[k + 1]), kStrictCount, RunAlignment::kNear) <= kAlike)
            continue;
        // `counted` moves past each match that was added, so one shared by two alike pairs counts
        // once. If matches 0, 1 and 2 are alike, the first pair adds 0 and 1 and the second just
        // 2.
        for (counted = std::max(counted, k); counted <= k + 1; ++counted) {
            ++total.count;
            scores += chain[counted].score;
            modules += chain[counted].spanModule;
            pixelModules += chain[counted].pixelModule;
        }
    }
    if (total.count == 0) return total;
    total.score = scores / total.count;
    total.module = modules / total.count;
    total.pixelModule = pixelModules / total.count;
    return total;
}

// Three agreeing lines are enough by themselves unless the zone is too flat: at 4 pixels per
// module it must be higher than 12.
bool IsSureChain(const DataBarScanRecord& scan, const ChainScore& score) {
    return score.count >= 3 && scan.height > 3 * score.module;
}

// The part of the zone that the chain covers; a line that stands alone gets some height.
OV_Quad QuadAroundChain(const DataBarScanRecord& scan, const FinderChain& chain, int module) {
    const OVPoint_<int> origin = scan.quad.GetVertices()[0];
    // The order in a chain doesn't tell the place, since hint lines follow the regular ones, so
    // the outermost lines are looked up by their distance from vertex 0.
    const auto [nearest, farthest] =
        std::minmax_element(chain.begin(), chain.end(), [&](const DataBarLineMatch& a, const DataBarLineMatch& b) {
            return a.entry->lines[a.lineIndex].GetStartPoint().DistanceTo(origin) <
                   b.entry->lines[b.lineIndex].GetStartPoint().DistanceTo(origin);
        });
    if (nearest != farthest) return OV_Quad(StartOf(*nearest), EndOf(*nearest), EndOf(*farthest), StartOf(*farthest));

    const int kNear = 5 * module, kFar = 10 * module;
    OV_LineSegmentEnhanced above(StartOf(*nearest), EndOf(*nearest)), below = above;
    const bool originIsOnTheRight = above.CalcPointPositionStatus(origin) == LSTD_RIGHT;
    above.TranslateBasedOnDirection(originIsOnTheRight ? LSTD_RIGHT : LSTD_LEFT, kNear);
    below.TranslateBasedOnDirection(originIsOnTheRight ? LSTD_LEFT : LSTD_RIGHT, kFar);
    return OV_Quad(above.GetStartPoint(), above.GetEndPoint(), below.GetEndPoint(), below.GetStartPoint());
}

// Denser lines where a chain is too short to be sure of.
bool ReprobeAroundChain(const DataBarScanRecord& scan, const FinderChain& chain) {
    const float modules =
        std::accumulate(chain.begin(), chain.end(), 0.0f,
                        [](float sum, const DataBarLineMatch& match) { return sum + match.spanModule; });
    const int module = MathUtils::truncate(modules / chain.size());
    OV_Quad quad = QuadAroundChain(scan, chain, module);
    if (quad.GetVertices()[0] == quad.GetVertices()[3] && quad.GetVertices()[1] == quad.GetVertices()[2]) return false;
    quad.ExpandQuad(2 * module);
    // At least five lines now share this small part. They give a plain yes or no; the item is
    // still described by the chain that was passed in.
    const std::vector<DataBarProbeEntry> entries = LayDataBarProbeLines(scan, quad);
    const std::vector<FinderChain> chains = FindFinderChains(scan, entries, DBL_WHOLE);
    return std::any_of(chains.begin(), chains.end(),
                       [&](const FinderChain& found) { return IsSureChain(scan, ScoreFinderChain(found)); });
}

// Accepts a chain that is sure, or one scoring above 60 that also spans more than four modules or
// stands up to a second probing. That costly test comes last. With modules of 2 pixels, lines at
// 10 and 19 are far enough apart.
bool EvaluateChain(const DataBarScanRecord& scan, const FinderChain& chain, DataBarFinderItem& item) {
    constexpr int kLeastScore = 60, kModulesApart = 4;
    const ChainScore score = ScoreFinderChain(chain);
    const auto [first, last] = std::minmax_element(
        chain.begin(), chain.end(),
        [](const DataBarLineMatch& a, const DataBarLineMatch& b) { return a.entry->position < b.entry->position; });
    item.minPosition = first->entry->position;
    item.maxPosition = last->entry->position;
    const bool isFound =
        IsSureChain(scan, score) ||
        (score.score > kLeastScore &&
         (item.maxPosition - item.minPosition > kModulesApart * score.module || ReprobeAroundChain(scan, chain)));
    // The positions in `item` are already written by now, so the caller must discard it.
    if (!isFound) return false;

    // Kind, value and first colour are equal throughout a chain, so its first match can speak for
    // it. The points are those of that one line.
    const DataBarLineMatch& match = chain[0];
    const int offset = match.entry->offsets[match.lineIndex];
    item.score = score.score;
    item.module = score.module;
    item.pixelModule = score.pixelModule;
    item.firstIsSpace = match.firstIsSpace;
    item.tableKind = match.tableKind;
    item.value = match.value;
    item.reversed = match.reversed;
    item.firstPoint = FirstRunOf(match).startOffset + offset;
    item.lastPoint = LastRunOf(match).endOffset + offset;
    item.startPoint = StartOf(match);
    item.endPoint = EndOf(match);
    return true;
}

}  // namespace

DataBarScanRecord::DataBarScanRecord(const OVMatrix* image, const OV_Quad& quad, float moduleSize, bool wideModule)
    : image(image), quad(quad), height(MeanHeightOf(quad)), moduleSize(moduleSize), wideModule(wideModule) {}

// Spreads the lines evenly, about one for eight modules of height: 240 pixels at 3 per module give
// 10 lines, at 0.05, 0.15 and so on, none of them on an edge. An unknown module size, or one of a
// pixel or less, leaves it at five.
std::vector<DataBarProbeEntry> LayDataBarProbeLines(const DataBarScanRecord& scan, const OV_Quad& quad) {
    constexpr int kFewestLines = 5, kMostLines = 32, kModulesBetweenLines = 8;
    const float height = MeanHeightOf(quad);
    int count = kFewestLines;
    if (scan.moduleSize > 1) {
        count = std::clamp(MathUtils::truncate(height / (scan.moduleSize * kModulesBetweenLines)), kFewestLines,
                           kMostLines);
    }
    std::vector<DataBarProbeEntry> entries;
    entries.reserve(count);
    for (int i = 0; i < count; ++i) AddLine(scan, LineAcrossQuad(quad, (i + 0.5) / count), entries);
    // Hint lines may outgrow the reserved space and move the entries, so pointers to entries may
    // be taken only after this.
    if (scan.groupInfo && height > 0) AddHintLines(scan, quad, height, entries);
    return entries;
}

bool FindFinderItems(const DataBarScanRecord& scan, const std::vector<DataBarProbeEntry>& entries, DataBarLineKind kind,
                     std::vector<DataBarFinderItem>& items) {
    const size_t known = items.size();
    for (const FinderChain& chain : FindFinderChains(scan, entries, kind)) {
        DataBarFinderItem item;
        if (EvaluateChain(scan, chain, item)) items.push_back(item);
    }
    return items.size() > known;
}

}  // namespace orvane::lvx
