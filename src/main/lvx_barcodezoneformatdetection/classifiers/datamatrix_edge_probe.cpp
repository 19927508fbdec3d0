/*
 * Lays pixel lines parallel to one edge of a zone and judges from their runs of ink and paper
 * whether the edge is solid, a timing pattern or neither. Analyze fetches a line through GetLine,
 * has ClassifyRuns judge it and then follows up by status: it measures the depth of a solid band,
 * checks tiny modules on a deeper row, or tilts a lopsided line. The outcome stays in finding,
 * which the next call starts from and overwrites. Lines and findings are kept by distance, so
 * repeated tries at one depth cost little.
 */
#include "main/lvx_barcodezoneformatdetection/classifiers/datamatrix_edge_probe.h"

#include <algorithm>
#include <climits>
#include <cmath>
#include <cstdlib>
#include <numeric>

#include "main/lvx_barcodezoneformatdetection/classifiers/datamatrix_melted_timing.h"
#include "oned/rows/run_profile_helpers.h"
#include "platform/base/mathutils.h"
#include "platform/imaging/ink.h"

namespace orvane::lvx {
namespace {

using Runs = OV_BinaryImageProbeLine::SegmentVec;

int RunCountOf(const OV_BinaryImageProbeLine& line) { return static_cast<int>(line.GetSegmentInfoVector().size()); }

// The runs of one colour.
class RunClass {
public:
    void Add(int length) { mLengths.push_back(length); }
    // Median, At and PercentNearMedian read the lengths by rank and need this first; Sum and
    // Longest do not.
    void Sort() { std::sort(mLengths.begin(), mLengths.end()); }
    int Count() const { return static_cast<int>(mLengths.size()); }
    int Sum() const { return std::accumulate(mLengths.begin(), mLengths.end(), 0); }
    int Longest() const { return mLengths.empty() ? 0 : *std::max_element(mLengths.begin(), mLengths.end()); }

    // Of the sorted lengths.
    int At(double share) const { return mLengths[MathUtils::truncate(share * Count())]; }
    int Median() const { return mLengths[mLengths.size() / 2]; }
    // Needs at least one length. The tolerance is one pixel or more, so short runs may still vary:
    // a median of 5 with a factor of 0.3 gives 1.5, rounded to 2, and lengths from 3 to 7 count as
    // near.
    int PercentNearMedian(double toleranceFactor) const {
        const int tolerance = MathUtils::round(static_cast<float>(std::max(1.0, toleranceFactor * Median())));
        const auto first = std::lower_bound(mLengths.begin(), mLengths.end(), Median() - tolerance);
        const auto last = std::upper_bound(mLengths.begin(), mLengths.end(), Median() + tolerance);
        return MathUtils::round(100.0f * (last - first) / Count());
    }

private:
    std::vector<int> mLengths;
};

// Length of the line without narrow margins of paper.
int LengthBetweenMargins(const Runs& runs, bool startsWithInk, int length) {
    constexpr double kNarrowMargin = 0.1;
    // Colours alternate, so an odd number of runs ends in the colour it began with.
    const bool endsWithInk = startsWithInk == (runs.size() % 2 == 1);
    int between = length;
    // A margin of 5 on a line of 100 is taken off, leaving 95, but one of 10 is not below the
    // limit and stays.
    if (!startsWithInk && runs.front().length < kNarrowMargin * length) between -= runs.front().length;
    if (!endsWithInk && runs.back().length < kNarrowMargin * length) between -= runs.back().length;
    return between;
}

// How many runs lie before the middle of the line.
int CountRunsBeforeMiddle(const Runs& runs, int length) {
    const int count = static_cast<int>(runs.size()), middle = length / 2;
    int sum = 0, run = 0;
    for (; run < count - 1; ++run) {
        sum += runs[run].length;
        if (sum >= middle) break;
    }
    // The run across the middle counts as before it unless about half of it or more lies beyond.
    // For 5, 10, 20, 5, 5, 15 and so on, with the middle at 50, the sixth run ends at 60; 10 of
    // its 15 pixels are beyond, so 5 runs lie before.
    return run - MathUtils::round(static_cast<float>(sum - middle) / std::max(1, runs[run].length)) + 1;
}

struct RunRegularity {
    bool isRegular;
    int score;  // 0..200 as the sum of evenness and balance
};

// Both classes must be sorted and not empty. The caller's minimum of 8 alternating runs gives each
// colour at least 4.
RunRegularity JudgeRegularity(const RunClass& ink, const RunClass& paper, int length) {
    constexpr int kFewRuns = 30, kFewOfAColour = 11, kSmallPairPixels = 8;
    const int count = ink.Count() + paper.Count();
    const double toleranceFactor = count < kFewRuns && length > 800 ? 0.35 : 0.3;
    const int inkPercent = ink.PercentNearMedian(toleranceFactor),
              paperPercent = paper.PercentNearMedian(toleranceFactor);

    // Among few runs a single bad one weighs more, so fewer have to agree: with 7 runs of a
    // colour, one outlier already brings the share down to 86 percent.
    int leastInk = ink.Count() < kFewOfAColour ? 60 : 70, leastPaper = paper.Count() < kFewOfAColour ? 60 : 70;
    const int pair = ink.Median() + paper.Median(), difference = std::abs(ink.Median() - paper.Median());
    if (pair <= kSmallPairPixels && ink.Count() < kFewOfAColour && paper.Count() < kFewOfAColour) {
        // One pixel more or less is much here; one even colour speaks for the other.
        leastPaper = inkPercent < 85 ? 55 : 50;
        leastInk = paperPercent < 85 ? 55 : 50;
    }
    // For a short list one median may be up to three times the other, for a longer one up to
    // twice, because a difference of pair / 2 means 3 to 1 and one of pair / 3 means 2 to 1.
    const bool isBalanced = difference <= pair / (count < kFewRuns ? 2.0 : 3.0);
    // Medians of 5 and 10 differ by 5 in a pair of 15, which gives a balance of 67.
    const int balance = MathUtils::round(100 * (1 - static_cast<float>(difference) / pair));
    return {inkPercent >= leastInk && paperPercent >= leastPaper && isBalanced,
            (inkPercent + paperPercent) / 2 + balance};
}

// Joins what narrow gaps have cut, until about half of the line is paper, and looks for modules again.
bool FindTimingBehindGaps(const OV_BinaryImageProbeLine& line, DataMatrixEdgeFinding& finding) {
    constexpr double kLeastPaper = 0.4, kMostPaper = 0.6;
    constexpr int kNarrowestGap = 3, kLeastScore = 80;
    constexpr size_t kFewestRuns = 8;
    const Runs& runs = line.GetSegmentInfoVector();
    const int length = MathUtils::truncate(line.GetRealLength());
    int longest = 0;
    for (const SegmentInfo& run : runs) longest = std::max(longest, run.length);

    for (int64_t gap = kNarrowestGap; 2 * gap < longest; gap *= 2) {
        int paper = 0;
        for (const SegmentInfo& run : runs) paper += run.colour == kPaper && run.length > gap ? run.length : 0;
        // A wider gap limit counts less paper, so once the share is below the least, trying
        // further limits is pointless. Above the most, a wider limit may still bring it down.
        if (paper < kLeastPaper * length) return false;
        if (paper > kMostPaper * length) continue;

        Runs joined = runs;
        // The first and last runs are left out because they have a neighbour on one side only.
        // After a join the index stays, since another run has moved to that place.
        for (size_t i = 1; i + 1 < joined.size();) {
            if (joined[i].colour == kPaper && joined[i].length < gap) {
                OV_BinaryImageProbeLine::MergeSegmentPreAndNext(joined, static_cast<int>(i));
            } else {
                ++i;
            }
        }
        if (joined.size() < kFewestRuns) continue;
        RunWidthSource source;
        source.runs = &joined;
        RunWidthEstimate estimate;
        ProbeGrayProfile(source, estimate, -1, -1, -1.0f, 0, false);
        finding.moduleSize = estimate.regularWidth;
        finding.score = static_cast<float>(estimate.score);
        if (estimate.score > kLeastScore) return true;
    }
    return false;
}

void ClassifyRuns(const OV_BinaryImageProbeLine& line, int expectedStatus, DataMatrixEdgeFinding& finding) {
    finding.status =
        AnalyzeAlternatingRuns(line.GetSegmentInfoVector(), line.GetFirstSegmentColour() == kInk, line.GetPixelLength(),
                               finding.moduleSize, finding.inkPercent, finding.score);
    // The costlier search behind gaps is kept for lines that nothing else explains, on edges where
    // a timing pattern is expected.
    const bool isDoubtful = finding.status == DMES_UNDECIDED && expectedStatus == DMES_ALTERNATING;
    if (isDoubtful && FindTimingBehindGaps(line, finding)) finding.status = DMES_ALTERNATING;
}

}  // namespace

// The caller must set moduleSize, score and inkPercent beforehand, because an early return can
// leave the first two untouched and inkPercent is only ever raised, to the highest share seen so
// far.
int AnalyzeAlternatingRuns(const std::vector<SegmentInfo>& runs, bool startsWithInk, int length, float& moduleSize,
                           int& inkPercent, float& score) {
    constexpr int kFewestRuns = 8, kMostRuns = 160;
    if (runs.empty()) return DMES_UNDECIDED;
    RunClass ink, paper;
    for (size_t i = 0; i < runs.size(); ++i) ((i % 2 == 0) == startsWithInk ? ink : paper).Add(runs[i].length);

    const int percent =
        MathUtils::round(100.0f * ink.Sum() / static_cast<float>(LengthBetweenMargins(runs, startsWithInk, length)));
    inkPercent = std::max(inkPercent, percent);
    const int longestInk = ink.Longest();
    // This comes before the limits on the number of runs, as a solid side has few: 60, 5, 35 is 95
    // percent ink in three runs. A solid line has no modules to measure along it, hence the size
    // of -1.
    if (longestInk > 0.8 * length || percent >= 90 || (percent > 70 && longestInk > 0.5 * length)) {
        moduleSize = -1;
        // 95 percent gives 80 and 100 percent gives 100. The score can be negative: 71 percent
        // with one run over half of the line gives -16.
        score = static_cast<float>(4 * percent - 300);
        return DMES_SOLID;
    }
    const int count = static_cast<int>(runs.size());
    if (count < kFewestRuns || count > kMostRuns) return DMES_UNDECIDED;

    ink.Sort();
    paper.Sort();
    const RunRegularity regularity = JudgeRegularity(ink, paper, length);
    const int before = CountRunsBeforeMiddle(runs, length), after = count - before;
    const int imbalance = std::abs(before - after);
    int status = DMES_UNDECIDED;
    if (!regularity.isRegular) {
        // The status stays undecided, and the size is a rough one from the longer ink runs: of 5,
        // 5, 5, 20, 20 it takes the fourth, 20.
        moduleSize = static_cast<float>(ink.At(0.7));
    } else if (imbalance < std::max(3, count / 5)) {
        // Ink spreads or shrinks at the cost of paper, so the mean of both medians comes nearer to
        // the module than either alone.
        moduleSize = (ink.Median() + paper.Median()) / 2.0f;
        if (moduleSize <= 1.5f && count > 100) return DMES_UNDECIDED;  // a screen, not modules
        // Medians ignore a few long runs, so the modules must also add up to more than half of the
        // line.
        if (count * moduleSize > length / 2.0f) status = DMES_ALTERNATING;
    } else {
        // The runs are regular but crowd into one half, so the line probably leaves the pattern at
        // the other end; Analyze then tilts it.
        status = before <= after ? DMES_MORE_AFTER : DMES_MORE_BEFORE;
    }
    const int symmetry = MathUtils::round(100 * (1 - static_cast<float>(imbalance) / count));
    // Evenness, balance and symmetry reach 100 each, and 0.333 brings their sum back to 100.
    score = static_cast<float>(MathUtils::round(0.333f * (regularity.score + symmetry)));
    return status;
}

OV_BinaryImageProbeLine DataMatrixEdgeProbe::LayLine(const OV_LineSegment& line, Mode mode, int expectedStatus,
                                                     int closeDiagonals) const {
    OV_BinaryImageProbeLine::ParameterObject settings(mImage, line);
    settings.specks = mode;
    settings.foldsThinGaps = expectedStatus == DMES_SOLID;
    return OV_BinaryImageProbeLine(settings, closeDiagonals);
}

// Returns a reference into the store, which callers hold while further lines are added, so the
// container must keep its elements in place. Lines laid for a solid side are kept apart from the
// others because they fold thin gaps and close diagonals, which would spoil the runs of a timing
// pattern. A negative distance lies outside the zone.
const OV_BinaryImageProbeLine& DataMatrixEdgeProbe::GetLine(int distance, int expectedStatus, Mode mode) {
    auto& lines = mode == kAllRuns ? mLinesWithAllRuns : expectedStatus == DMES_SOLID ? mSolidLines : mTimingLines;
    const auto known = lines.find(distance);
    if (known != lines.end()) return known->second;
    const OV_LineSegmentEnhanced edge = mQuad.GetTranslatedEdge(0, QED_INWARD, distance);
    return lines.emplace(distance, LayLine(edge, mode, expectedStatus, expectedStatus == DMES_SOLID)).first->second;
}

void DataMatrixEdgeProbe::Analyze(int distance, Mode mode, int expectedStatus) {
    mMode = mode;
    const auto known = mFindings.find({mode, distance});
    if (known != mFindings.end()) {
        finding = known->second;
        return;
    }

    const OV_BinaryImageProbeLine& line = GetLine(distance, expectedStatus, mode);
    ClassifyRuns(line, expectedStatus, finding);
    if (finding.status == DMES_SOLID) {
        MeasureSolidBand(line, distance, expectedStatus);
    } else if (finding.status == DMES_ALTERNATING && finding.moduleSize < 2) {
        // Modules this small must go on one row further in.
        const int deeper = MathUtils::truncate(2 * finding.moduleSize + distance);
        if (0.3 * RunCountOf(line) > RunCountOf(GetLine(deeper, expectedStatus, mode))) {
            finding.status = DMES_UNDECIDED;
        }
    } else if (finding.status == DMES_MORE_AFTER || finding.status == DMES_MORE_BEFORE) {
        TiltToCentre(line, mode, expectedStatus);
    }
    mFindings[{mode, distance}] = finding;
}

// A finder side is one module wide. Where ink reaches deep into the zone, paper outside must show that this is an edge.
void DataMatrixEdgeProbe::MeasureSolidBand(const OV_BinaryImageProbeLine& line, int distance, int expectedStatus) {
    constexpr int kLines = 4, kSweeps = 2, kLeastInkPercent = 80;
    const int runCount = RunCountOf(line), allowedRuns = runCount + std::max(5, runCount / 5);
    double step = std::max(1.0, 0.07 * line.GetRealLength());
    finding.moduleSize = -1;
    // On an edge of 100 pixels the first sweep looks 7, 14, 21 and 28 pixels deeper, the second 3,
    // 7, 10 and 14. A band that goes on for 12 pixels gives 7 and then 10, and the larger depth is
    // kept. On short edges the second sweep is left out, as its steps would be under 2 pixels.
    for (int sweep = 0; sweep < kSweeps; ++sweep, step /= 2) {
        int depth = 0, brokenLines = 0;
        for (int i = 1; i <= kLines; ++i) {
            const int offset = MathUtils::truncate(i * step);
            const OV_BinaryImageProbeLine& deeper = GetLine(distance + offset, expectedStatus, kAllRuns);
            // Each deeper line gets its own finding, since inkPercent keeps the highest value and
            // would otherwise carry over from line to line.
            DataMatrixEdgeFinding found;
            ClassifyRuns(deeper, expectedStatus, found);
            const bool isSolid =
                found.status == DMES_SOLID || (found.inkPercent > kLeastInkPercent && RunCountOf(deeper) < allowedRuns);
            if (!isSolid) {
                ++brokenLines;
            } else if (brokenLines == 0) {
                // Depth grows only up to the first broken line; solid lines beyond it belong to
                // something else than the band.
                depth = offset;
            }
        }
        if (sweep == 0 && brokenLines < 2 && !IsBandOutsideClear()) {
            finding.status = DMES_UNDECIDED;
            return;
        }
        if (depth > 0) finding.moduleSize = std::max(finding.moduleSize, static_cast<float>(depth));
        if (step / 2 < 2) return;
    }
}

// The half of the line with fewer runs lies too deep: that end moves outward.
void DataMatrixEdgeProbe::TiltToCentre(const OV_BinaryImageProbeLine& line, Mode mode, int expectedStatus) {
    constexpr int kTries = 4;
    const bool zoneIsOnTheLeft = mQuad.GetEdges()[0].CalcPointPositionStatus(mQuad.GetVertices()[2]) == LSTD_LEFT;
    // At least one pixel, even where finding still holds the -1 of a solid line.
    const int step = std::max(1, MathUtils::round(finding.moduleSize / 2));
    for (int i = 1; i <= kTries && (finding.status == DMES_MORE_AFTER || finding.status == DMES_MORE_BEFORE); ++i) {
        const bool movesStart = finding.status == DMES_MORE_AFTER;
        // Each try starts again from the line as first laid, so with a step of 2 the end moves by
        // 2, 4, 6 and 8 pixels in total. The status is read anew each time, so the moving end can
        // change between tries.
        OV_LineSegmentEnhanced tilted = line;
        tilted.RotateBasedOnDistance(i * step, zoneIsOnTheLeft == movesStart, movesStart ? LSPA_FIRST : LSPA_SECOND);
        ClassifyRuns(LayLine(tilted, mode, expectedStatus, 0), expectedStatus, finding);
    }
}

float DataMatrixEdgeProbe::MeasureInkRatio(int distance, Mode mode, bool* isInsideImage) {
    const OV_BinaryImageProbeLine& line = GetLine(distance, DMES_UNDECIDED, mode);
    int ink = 0;
    for (const SegmentInfo& run : line.GetSegmentInfoVector()) ink += run.colour == kInk ? run.length : 0;
    if (isInsideImage) *isInsideImage = line.IsValidInImgRange();
    return static_cast<float>(ink) / line.GetPixelLength();
}

bool DataMatrixEdgeProbe::IsBandOutsideClear() {
    constexpr int kLines = 5, kClearLines = 3;
    constexpr float kMostInk = 0.2f;
    // An edge of 200 pixels gives 14 / 5, cut to 2, so the lines lie 2, 4, 6, 8 and 10 pixels
    // outside.
    const int step = std::max(1, MathUtils::truncate(0.07 * mQuad.GetEdges()[0].GetRealLength() / kLines));
    int clearLines = 0;
    for (int i = 1; i <= kLines; ++i) {
        bool isInsideImage;
        // The ratio has to stand first, because that call fills isInsideImage. A line that leaves
        // the image does not count as clear.
        clearLines += MeasureInkRatio(-i * step, mMode, &isInsideImage) < kMostInk && isInsideImage;
    }
    return clearLines >= kClearLines;
}

const std::vector<SegmentInfo>& DataMatrixEdgeProbe::GetTimingRuns(int distance) {
    return GetLine(distance, DMES_ALTERNATING, kWithoutSpecks).GetSegmentInfoVector();
}

bool DataMatrixEdgeProbe::FindMeltedTiming(int distance, bool startsAtFinder) {
    // A copy, because the runs are turned to start at the finder and the stored line must keep its
    // order.
    Runs runs = GetTimingRuns(distance);
    if (!startsAtFinder) std::reverse(runs.begin(), runs.end());
    const float moduleSize = MeasureMeltedTiming(runs);
    // On failure finding stays as it was. A success is not stored, so a later Analyze of a known
    // mode and distance puts the earlier finding back.
    if (moduleSize == 0) return false;
    finding.status = DMES_ALTERNATING;
    finding.moduleSize = moduleSize;
    return true;
}

const OV_BinaryImageProbeLine* DataMatrixEdgeProbe::GetFarthestTimingLine() const {
    // The lines are ordered by distance, so the last is the deepest. Lines fetched with an
    // undecided status for ink ratios can be among them.
    return mTimingLines.empty() ? nullptr : &mTimingLines.rbegin()->second;
}

}  // namespace orvane::lvx
