/*
 * Rates how well lines fit the edges of a DataMatrix zone and finds where those edges end, working
 * on the runs of ink and paper along a line. CalcDataMatrixEdgeScore writes the best of several
 * parallel lines into the probe and shares line scores through a store that the caller passes in.
 * The small-step search uses it to remember its best probe and to check the result against a limit
 * probe. The remaining functions follow an edge past its end or move a timing edge outward, and
 * InitDataMatrixDistanceLimits turns a solid edge's end into the reach of the search.
 */
#include "main/lvx_barcodezoneformatdetection/classifiers/datamatrix_edge_score.h"

#include <algorithm>
#include <cmath>
#include <iterator>

#include "main/lvx_barcodezoneformatdetection/classifiers/datamatrix_edge_probe.h"
#include "main/lvx_barcodezoneformatdetection/edges/small_step_adjuster.h"
#include "oned/rows/run_profile_helpers.h"
#include "pipeline/geometry_helpers.h"
#include "platform/base/mathutils.h"
#include "platform/imaging/ink.h"
#include "platform/imaging/probe_line.h"
#include "settings/mode_values.h"

namespace orvane::lvx {
namespace {

// Specks as thin as a pixel don't end a run of a solid edge.
OV_BinaryImageProbeLine ScanIgnoringSpecks(const OV_LineSegment& line, const OVMatrix& image) {
    return {{&image, line, {.specks = 3, .foldsThinGaps = true}}, 0};
}

// The scan must have runs: callers check for an empty list first, as the colour of the first run
// decides how the lengths are read.
int SolidScoreOf(const OV_BinaryImageProbeLine& scan) {
    std::vector<int> lengths;
    for (const SegmentInfo& run : scan.GetSegmentInfoVector()) lengths.push_back(run.length);
    return EdgeProfileHelper(lengths, scan.GetFirstSegmentColour() == kInk);
}

OVPoint_<int> EndOf(const SegmentInfo& run) { return {run.endX, run.endY}; }

// What lies between two possible ends of a solid edge belongs to it when the modules beside it are solid too.
bool IsSolidBeside(OV_LineSegmentEnhanced line, float moduleSize, const OVMatrix& image, int edgeIndex) {
    constexpr int kLeastSolidScore = 71;
    int solidLines = 0;
    const int depth = MathUtils::truncate(std::ceil(moduleSize - 1));
    for (int t = 1; t <= depth; ++t) {
        // The line is a copy, so the shifts add up to one pixel more per round. Edge 3 has the
        // code on its right; edge 2 arrives here with its ends swapped, which puts the code on its
        // left.
        line.TranslateBasedOnDirection(edgeIndex == 3 ? LSTD_RIGHT : LSTD_LEFT, 1);
        const OV_BinaryImageProbeLine scan = ScanIgnoringSpecks(line, image);
        solidLines += !scan.GetSegmentInfoVector().empty() && SolidScoreOf(scan) >= kLeastSolidScore;
    }
    // A module of 5 pixels gives 4 lines, of which at least 1.5, so 2, must be solid. At 2 pixels
    // or less the test would pass without any solid line, hence the caller's check for larger
    // modules.
    return (moduleSize - 2) * 0.5 <= solidLines;
}

DataMatrixLineScore ScoreLine(BdProbeLineWithNeighbour& probe, int offset, bool isTiming, std::vector<int>& histogram) {
    const NeighbourRecord& record = probe.GetRecord(probe.GetRecordIndex(offset));
    const std::vector<int>& runs = record.runLengths;
    if (!isTiming) return {EdgeProfileHelper(runs, record.firstValue == kInk), 0};
    constexpr float kRunTolerance = 1.5f;
    constexpr int kLeastRuns = 5;
    // One entry more than there are pixels, so that a run as long as the whole probe still has an
    // index.
    histogram.resize(probe.GetPixelCount() + 1);
    float width = 0;
    const int score = ProbeEdgeProfile(runs, 0, static_cast<int>(runs.size()) - 1, kRunTolerance, kLeastRuns, &width,
                                       true, &histogram);
    return {score, probe.GetPixelStep() * width};
}

// Rounds the sum first and then halves it as an integer: 10.4 and 10.4 give 21, then 10.
int HalfOfSum(float a, float b) { return MathUtils::round(a + b) / 2; }

}  // namespace

void CalcDataMatrixEdgeScore(BdProbeLineWithNeighbour& probe, int edgeIndex, float moduleSize,
                             DataMatrixLineScores& known) {
    constexpr float kUsualModuleSize = 2;
    constexpr int kBestScore = 100;
    // A negative score marks a probe that hasn't been rated. Whoever moves a probe must reset it,
    // or the old score stays.
    if (probe.dataMatrixScore >= 0) return;
    const bool isTiming = IsDataMatrixTimingEdge(edgeIndex);
    const float module = moduleSize > 0 ? moduleSize : kUsualModuleSize;
    // Repeats occur with small modules: a size of 2 gives 1, 0, -1, -1, -2, and the search among
    // the earlier offsets below skips the second -1.
    const int offsets[] = {1, 0, -MathUtils::round(0.3f * module), -MathUtils::round(0.6f * module),
                           -MathUtils::round(0.9f * module)};
    probe.dataMatrixScore = 0;
    std::vector<int> histogram;
    for (const int* offset = offsets; offset != std::end(offsets) && probe.dataMatrixScore < kBestScore; ++offset) {
        if (std::find(offsets, offset, *offset) != offset) continue;
        const OV_LineSegment line = probe.GetLineOfRecord(*offset);
        const DataMatrixLineScore* found = known.Find(line, isTiming);
        // Copied rather than referenced, because Keep may overwrite the entries that Find points
        // into.
        const DataMatrixLineScore score = found ? *found : ScoreLine(probe, *offset, isTiming, histogram);
        if (!found) known.Keep(line, isTiming, score);
        // Equal scores don't replace an earlier line, and a probe whose lines all score 0 keeps
        // the module size it came with.
        if (score.score <= probe.dataMatrixScore) continue;
        probe.dataMatrixScore = score.score;
        if (isTiming) probe.dataMatrixModuleSize = score.moduleSize;
    }
}

// Reads the runs on the line, lengthens it pixel by pixel in case the edge goes on, and takes the
// end of the last ink. Ink found that way counts only if the lines beside it confirm it.
OVPoint_<int> FindDataMatrixSolidEdgeEnd(const OV_LineSegmentEnhanced& line, float moduleSize, const OVMatrix& image,
                                         int edgeIndex) {
    constexpr int kMostAddedPixels = 5;
    OV_BinaryImageProbeLine scan = ScanIgnoringSpecks(line, image);
    const std::vector<SegmentInfo>& runs = scan.GetSegmentInfoVector();
    if (runs.empty()) return line.GetEndPoint();
    const size_t runsOnLine = runs.size();
    const OVPoint_<int> endOnLine = EndOf(runs.back());
    // `runs` has to follow the scan as it grows. Paper as long as a module ends the edge, so a
    // line that already reaches well past the code isn't lengthened at all.
    for (int i = 0; i < kMostAddedPixels && scan.GetPixelLength() >= 2; ++i) {
        if (runs.back().colour == kPaper && runs.back().length >= moduleSize) break;
        scan.ExtendProbeLine(1);
    }

    // Colours alternate, so the run before a closing paper run is ink. A single paper run is taken
    // as it is.
    const size_t lastInk = runs.back().colour == kInk || runs.size() < 2 ? runs.size() - 1 : runs.size() - 2;
    const OVPoint_<int> end = EndOf(runs[lastInk]);
    // More runs than before mean that a change of colour was passed beyond the line. If the last
    // run merely grew, its new end is taken unchecked.
    if (runs.size() > runsOnLine && moduleSize > 2 && !IsSolidBeside({endOnLine, end}, moduleSize, image, edgeIndex)) {
        return endOnLine;
    }
    return end;
}

// Starts from the last ink on the line itself and then walks on in pairs of paper and ink through
// the added pixels, as long as both are short enough for single modules.
OVPoint_<int> FindDataMatrixTimingEnd(const OV_LineSegmentEnhanced& line, float moduleSize, const OVMatrix& image) {
    constexpr int kAddedPixels = 5;
    constexpr float kLongestModule = 1.5f;
    OV_BinaryImageProbeLine scan = ScanIgnoringSpecks(line, image);
    const std::vector<SegmentInfo>& runs = scan.GetSegmentInfoVector();
    int last = static_cast<int>(runs.size()) - 1;
    if (last < 0) return line.GetEndPoint();
    scan.ExtendProbeLine(kAddedPixels);

    const int count = static_cast<int>(runs.size());
    // `last` dates from before the extension, so it is compared with the new count. It becomes -1
    // when the line held nothing but paper.
    if (last < count && runs[last].colour != kInk) --last;
    // With a module of 5 pixels, runs of 7 still belong to the pattern and runs of 8 end it.
    while (last + 2 < count && std::max(runs[last + 1].length, runs[last + 2].length) <= kLongestModule * moduleSize) {
        last += 2;
    }
    return last >= 0 && last < count ? EndOf(runs[last]) : line.GetEndPoint();
}

// Moves a copy of the zone's edge from a little inside to the outside and rates the runs at each
// stop. The lines inside show which module size to expect farther out.
DataMatrixTimingOffset FindDataMatrixTimingOffset(const LVX_CodeArea& area, const OVMatrix& image, int edgeIndex,
                                                  int maxOffset) {
    constexpr double kLongestRatio = 1.4;
    constexpr float kGoodScore = 75, kSureScore = 85;
    OV_Quad quad(area.GetVertices());
    const OVQuadEdges &edges = area.GetEdges(), &quadEdges = quad.GetEdges();
    float longest = 0;
    for (const OV_LineSegmentEnhanced& edge : quadEdges) longest = std::max(longest, edge.GetRealLength());
    const bool isWide = edges[1].GetRealLength() > kLongestRatio * edges[0].GetRealLength();
    const float depth = quadEdges[edgeIndex == 0 ? 3 : 2].GetRealLength();
    // The zone may grow until its depth is 1.4 times its longest side: with sides of 100 and a
    // depth of 60 that leaves 80 pixels, unless maxOffset is smaller.
    const int limit = std::min(MathUtils::truncate(MathUtils::truncate(kLongestRatio * longest) - depth), maxOffset);
    const int side = edgeIndex == 1 ? HalfOfSum(edges[2].GetRealLength(), edges[0].GetRealLength())
                                    : HalfOfSum(edges[3].GetRealLength(), edges[1].GetRealLength());
    // A fortieth of the side, at least one pixel: a side of 120 gives steps of 3 and a start 12
    // pixels inside.
    const int step = std::max(MathUtils::truncate(0.1 * side) >> 2, 1);

    DataMatrixTimingOffset found;
    float insideSum = 0, acceptedSum = 0, threshold = -1;
    int insideCount = 0, acceptedCount = 0;
    bool hasThreshold = false;
    int offset = -4 * step;
    quad.TranslateEdge(edgeIndex, QED_OUTWARD, offset);
    // The quad must move by the same step as `offset`, also after a `continue`; quadEdges refers
    // to its edges and follows.
    for (; offset <= limit; offset += step, quad.TranslateEdge(edgeIndex, QED_OUTWARD, step)) {
        const OV_BinaryImageProbeLine scan({&image, quadEdges[edgeIndex]}, 0);
        const std::vector<SegmentInfo>& runs = scan.GetSegmentInfoVector();
        // A line of one colour ends the search, even while it is still inside the zone.
        if (runs.size() == 1) break;
        float moduleSize = 0, score = 0;
        int inkPercent = 0;
        const int status = AnalyzeAlternatingRuns(runs, scan.GetFirstSegmentColour() == kInk, scan.GetPixelLength(),
                                                  moduleSize, inkPercent, score);
        if (offset < 0 && moduleSize > 0) {
            insideSum += moduleSize;
            ++insideCount;
        }
        if (offset >= 0 && !hasThreshold) {
            // Half the mean size inside: if that is 5, lines from the edge outward need more than
            // 2.5 unless the zone is wide. Without a measurement the threshold stays -1 and
            // rejects nothing.
            if (insideCount > 0) threshold = 0.5f * insideSum / insideCount;
            hasThreshold = true;
        }
        if (status != DMES_ALTERNATING || (offset >= 0 && moduleSize <= threshold && !isWide)) continue;
        acceptedSum += moduleSize;
        ++acceptedCount;
        // Later lines overwrite earlier ones, so the farthest good line wins, not the best. If no
        // accepted line is good enough, the offset stays kNotFound although a module size is
        // returned.
        if (score >= kGoodScore) found.offset = offset;
        if (score > kSureScore) break;
    }
    if (acceptedCount > 0) found.moduleSize = acceptedSum / acceptedCount;
    return found;
}

void SmallStepBoundAdjuster::UpdateDataMatrixScore(BdProbeLineWithNeighbour& probe) const {
    CalcDataMatrixEdgeScore(probe, mSearch.edgeIndex, edgeSet->GetModuleSize(), mLineScores);
}

// Remembers the probe if it is the best so far by either score, then goes on outward, since a
// better line may follow. Rotated probes are handed to OnBoundaryFound instead.
bool SmallStepBoundAdjuster::OnDataMatrixFinderSide() {
    constexpr float kUsualRatio = 0.8f, kLargestDifference = 0.2f;
    if (mProbe.rotation != 0) return OnBoundaryFound();
    if (mProbe.dataMatrixScore > mBestDataMatrix.dataMatrixScore) mBestDataMatrix = mProbe;
    if (mProbe.score > mBest.score) KeepAsBest();

    bool isFarEnough = true;
    if (IsDataMatrixTimingEdge(mSearch.edgeIndex)) {
        const OV_LineSegmentEnhanced& opposite = edgeSet->GetEdges()[mSearch.edgeIndex + 2];
        const int distance = MathUtils::truncate(mProbe.GetMidPoint().DistanceTo(opposite.GetMidPoint()));
        const int length = MathUtils::truncate(opposite.GetRealLength());
        const LVX_CodeArea* area = edgeSet->codeArea;
        const float smallestRatio = area && area->sizeSettings ? area->sizeSettings->minDataMatrixRatio : 0;
        // For an opposite edge of 100 pixels, edge 1 must be more than 80 away, or more than 200
        // with a smallest ratio of 0.5; edge 0 must be between 80 and 120 away.
        isFarEnough = mSearch.edgeIndex == 1 ? distance > length * (smallestRatio > 0 ? 1 / smallestRatio : kUsualRatio)
                                             : length * kLargestDifference > std::abs(distance - length);
    }
    if (isFarEnough) {
        // The zone has a plausible shape now, so the search may not turn inward again and gets a
        // short way outward: 7 pixels for a module of 5.
        mSearch.inwardRoom = 0;
        mSearch.outwardRoom = std::max(3, MathUtils::truncate(1.5f * edgeSet->GetModuleSize()));
    }
    if (mSearch.wasOutside) {
        HalveStep();
        mSearch.wasOutside = false;
    }
    MoveOutward();
    return false;
}

void SmallStepBoundAdjuster::VerifyDataMatrixEdge() {
    constexpr int kLeastScore = 31, kLeastGain = 16;
    if (mSearch.hasLimitProbe) {
        UpdateDataMatrixScore(mResult);
        UpdateDataMatrixScore(mLimitProbe);
        // A result of 80 against 70 at the limit probe gains too little, and the limit probe is
        // accepted instead.
        const bool isWorthTheWay = mResult.dataMatrixScore >= kLeastScore &&
                                   mResult.dataMatrixScore - mLimitProbe.dataMatrixScore >= kLeastGain;
        if (!isWorthTheWay) AcceptLine(BdProbeLineWithNeighbour(mLimitProbe));
    }
    // Done in either case, as the accepted line may have changed.
    edgeSet->GetEdgeBounds()[mSearch.edgeIndex].status = IsBoundLine(mResult, mSearch.edgeIndex);
}

// A timing edge ends where the solid edge beside it ends.
void SmallStepBoundAdjuster::InitDataMatrixDistanceLimits() {
    const LVX_CodeArea& area = *edgeSet->codeArea;
    if (area.localizationMode != LM_CONNECTED_BLOCKS && area.localizationMode != LM_LINES) return;
    const OVQuadEdges& edges = area.GetEdges();
    float module = area.moduleSize;
    // Also true for NaN. The estimate takes the longer solid edge as 7 modules, so 84 pixels give
    // 12.
    if (!(module > 0)) {
        constexpr int kModulesOfSmallSide = 7;
        const float longest = std::max(edges[2].GetRealLength(), edges[3].GetRealLength());
        module = std::max(1, MathUtils::truncate(longest / kModulesOfSmallSide));
    }

    const int edgeIndex = mSearch.edgeIndex;
    int distance = 0;
    // Edges 0 and 3 share a corner, and so do 1 and 2, so 3 - edgeIndex is the solid neighbour.
    if (IsDataMatrixTimingEdge(edgeIndex) && area.edgeBounds[3 - edgeIndex].status == 1) {
        OV_LineSegmentEnhanced guide = edges[3 - edgeIndex];
        // Edge 3 runs towards edge 0, but edge 2 runs away from edge 1. Turned round, its end lies
        // at the timing edge, where the extension is wanted.
        if (edgeIndex == 1) guide.SwapVertices();
        if (guide.GetPixelLength() > 1) {
            const OVPoint_<int> end = FindDataMatrixSolidEdgeEnd(guide, module, *image, 3 - edgeIndex);
            OVPoint_<int> corner = guide.GetEndPoint();
            CalcLinesIntersection(guide, edges[edgeIndex], corner);
            // The distance has no sign: a solid edge that stops short of the corner gives room as
            // well.
            distance = MathUtils::truncate(end.DistanceTo(corner));
        }
    }
    // With a module of 5, a distance of 12 is kept and one of 3 is raised to 5; without a
    // distance, timing edges get 15 and solid ones 5.
    const float reach =
        distance > 0 ? std::max<float>(distance, module) : (IsDataMatrixTimingEdge(edgeIndex) ? 3 * module : module);
    mSearch.maxDistance = MathUtils::truncate(reach);
}

}  // namespace orvane::lvx
