/*
 * Moves the four edges of a code zone to the border of the symbol in repeated passes. A pass sets
 * the step of each edge, notes where the edges are, searches them one after the other from their
 * untried start lines, and then rebuilds the corners. Edges that thereby reach beyond the part
 * that was searched are verified or searched once more. Passes go on until the edges are verified
 * or stay still, a format has had its share, or the zone is no longer convex. The steps, the edges
 * at the start of the pass and the pass count are shared by the methods, so they are set before
 * any edge is searched.
 */
#include <algorithm>
#include <cstdlib>

#include "main/lvx_barcodezoneformatdetection/classifiers/datamatrix_edge_score.h"
#include "main/lvx_barcodezoneformatdetection/code_area_bound_detector.h"
#include "pipeline/function_log.h"
#include "platform/base/mathutils.h"
#include "platform/imaging/probe_line.h"
#include "settings/mode_values.h"

namespace orvane::lvx {
namespace {

// Mean length of the runs on lines across the zone, from edge 3 to edge 1 or from edge 0 to edge 2; -1 without runs.
float MeasureMeanRun(const OV_Quad& quad, const OVMatrix& image, bool isAlongFirstEdge) {
    int runs = 0, pixels = 0;
    // Five places spread over the zone keep one odd row or column from deciding the mean, and all
    // stay clear of the edges.
    for (double place : {0.167, 0.333, 0.5, 0.667, 0.833}) {
        const OVPoint_<int> start =
            isAlongFirstEdge ? quad.CalcPointFromRelativeCoord(0, place) : quad.CalcPointFromRelativeCoord(place, 0);
        const OVPoint_<int> end =
            isAlongFirstEdge ? quad.CalcPointFromRelativeCoord(1, place) : quad.CalcPointFromRelativeCoord(place, 1);
        const OV_BinaryImageProbeLine scan({&image, start, end}, 0);
        for (const SegmentInfo& run : scan.GetSegmentInfoVector()) {
            ++runs;
            pixels += run.length;
        }
    }
    return runs > 0 ? static_cast<float>(pixels) / runs : -1.0f;
}

// The direction with the shorter runs counts, since lines along bars see long runs. If one
// direction has no runs, its -1 wins; the caller takes that as no measurement.
float MeasureMeanRun(const OV_Quad& quad, const OVMatrix& image) {
    return std::min(MeasureMeanRun(quad, image, true), MeasureMeanRun(quad, image, false));
}

// How long the part of `edge` is that lies within `whole`, which runs the same way.
double GetCommonLength(const OV_LineSegmentEnhanced& whole, const OV_LineSegmentEnhanced& edge) {
    const int axis = whole.GetLineDirectionStatus();
    const int start = whole.GetStartPoint()[axis], end = whole.GetEndPoint()[axis];
    const auto within = [&](int vertex) {
        const int place = edge.GetVertex(vertex)[axis];
        // An end of the edge on or beyond the end of `whole` is replaced by that end. With `whole`
        // from 0 to 100 and an edge from -20 to 90, the common part is 0 to 90. Ends are paired by
        // index, which is why both must run the same way.
        const bool isWithin = place > std::min(start, end) && place < std::max(start, end);
        return isWithin ? edge.GetVertex(vertex) : whole.GetVertex(vertex);
    };
    return within(0).DistanceTo(within(1));
}

struct SearchPlan {
    bool fromEdge = false;       // search around the trimmed edge
    bool fromPassStart = false;  // and from where the edge was when the pass began
    // A verified line ends the tries early only with a score above this, so with the default all
    // planned searches are made and compared.
    int sufficientScore = 9999;
};

SearchPlan PlanSearchOfTrimmedEdge(const LVX_CodeArea& area, int edgeIndex) {
    constexpr int kGoodScore = 180;
    const uint32_t groups = area.formats.groups;
    // The solid edges of a DataMatrix are only verified where they are; its timing edges are also
    // searched from their place at the start of the pass.
    if (groups == BFG_DATAMATRIX) return {false, IsDataMatrixTimingEdge(edgeIndex)};
    if (IsQRFamily(groups)) return {true, true, kGoodScore};
    if (groups == BFG_DATABAR) {
        // The ends of a DataBar zone, edges 1 and 3, are searched only when the zone was found by
        // statistics.
        const bool isSearched = area.localizationMode == LM_STATISTICS || edgeIndex % 2 == 0;
        return {isSearched, isSearched};
    }
    if (IsLinearFamily(groups)) return {true, false, kGoodScore};
    return {};
}

bool IsNear(const OVPoint_<int>& a, const OVPoint_<int>& b) {
    constexpr int kStill = 3;
    // Each axis is judged by itself: a move by (3, 3) is still, one by (4, 0) is not.
    return std::abs(a.x - b.x) <= kStill && std::abs(a.y - b.y) <= kStill;
}

}  // namespace

void CodeAreaBoundDetector::AdjustBoundsBySmallStep() {
    const FunctionLog log(5, "AdjustBoundsBySmallStep");
    LVX_CodeArea& area = *mCodeArea;
    if (AllowLogging(9, LOG_MODE_TEXT)) {
        OVLog::m_instance.WriteTextLog(9, "orignal codeArea %s", area.ToText().c_str());
    }
    // Start lines and the pass count begin anew with each call, otherwise lines tried in an
    // earlier call would be skipped.
    mSmallStepAdjuster = MakeOVRefOfObject<SmallStepBoundAdjuster>(edgeSet, image);
    mPassCount = 0;
    for (StartLines& starts : mStartLines) starts = StartLines();

    // The solid edges of a DataMatrix tell where its timing patterns end.
    const int firstEdge = area.formats.IsFormat(BFG_DATAMATRIX) ? 2 : 0;
    bool hasCopiedEnd = false, isDone = false;
    while (!isDone) {
        EdgeFlags verifiedBefore;
        // Taken before the search, as a change of these flags during the pass is a reason for
        // another one.
        for (int i = 0; i < 4; ++i) verifiedBefore.isSet[i] = IsVerified(i);
        // Counted before the steps are computed, because the default steps change from the second
        // pass on.
        ++mPassCount;
        ComputeEdgeSteps();
        // A copy, since the search moves the edges in place. It later tells whether an edge stood
        // still or doubled, and gives a second start for trimmed edges.
        mPassEdges = area.GetEdges();
        // The order is 2, 3, 0, 1 for a DataMatrix and 0, 1, 2, 3 otherwise.
        for (int i = 0; i < 4; ++i) SearchEdge((firstEdge + i) % 4);
        mIsFirstPassDone = true;
        UpdateBdLinesPostionAndConfidence(EdgeFlags());
        if (AllowLogging(9, LOG_MODE_TEXT)) {
            OVLog::m_instance.WriteTextLog(9, "after AdjustBoundsBySmallStep iter %d, codeArea %s\n", mPassCount,
                                           area.ToText().c_str());
        }

        isDone = IsSmallStepDone(verifiedBefore);
        // A PDF417 zone that would be done gets one more go if just one end was verified. The flag
        // allows this once, so that the loop ends.
        if (isDone && !hasCopiedEnd && area.formats.IsFormat(BFG_PDF417) && CopyVerifiedEnd(verifiedBefore)) {
            hasCopiedEnd = true;
            isDone = false;
            continue;
        }
        // Asked only when the loop would go on, as the question runs the classifier and can change
        // the format.
        isDone = isDone || HasGrownOutOfLinearCode();
        OVLog::m_instance.WriteTextLog(9, "stopIter %d", isDone);
        isDone = isDone || !area.IsConvex();
    }
}

// Each start line is put in place of the edge, the adjuster moves it from there, and the line with
// the highest score is kept; on a tie the earlier one stays.
void CodeAreaBoundDetector::SearchEdge(int edgeIndex) {
    AppendCandidateLines(edgeIndex);
    StartLines& starts = mStartLines[edgeIndex];
    OV_LineSegmentEnhanced& edge = mCodeArea->GetEdges()[edgeIndex];
    OV_LineSegmentEnhanced best;
    int bestScore = 0;
    // Asked again before each line, so the search normally ends with the first verified one. The
    // length tested there is that of the edge as the previous line left it.
    for (size_t i = starts.firstUntried; i < starts.lines.size() && ShouldTryEdge(edgeIndex); ++i) {
        edge = starts.lines[i];
        // Has to come before the search: it may move the edge and set its step to 1.
        if (mCodeArea->formats.IsFormat(BFG_DATAMATRIX)) StartAtTimingPattern(edgeIndex);
        mSmallStepAdjuster->SearchBoundLine(edge, edgeIndex, mSteps[edgeIndex], -1, -1, mMaxSteps[edgeIndex]);
        const int score = mCodeArea->edgeBounds[edgeIndex].score;
        if (score <= bestScore) continue;
        bestScore = score;
        best = edge;
    }
    // Lines left out because the loop ended early count as tried too; the next pass takes only
    // lines appended after this.
    starts.firstUntried = starts.lines.size();
    // Without a score above 0 the edge stays where the last search left it.
    if (bestScore > 0) edge = best;
}

bool CodeAreaBoundDetector::ShouldTryEdge(int edgeIndex) const {
    constexpr float kShortEdge = 15;
    const uint32_t groups = mCodeArea->formats.groups;
    if (groups == BFG_QR || groups == (BFG_QR | BFG_MICRO_QR)) {
        // Three finder patterns leave only the edges that meet at the free corner in doubt.
        return CountFinderPatterns() == 3 ? edgeIndex == 1 || edgeIndex == 2 : !IsVerified(edgeIndex);
    }
    // An edge of 15 pixels or less is left alone, except in zones that were found by scanning
    // directly.
    return !IsVerified(edgeIndex) && (mCodeArea->GetEdges()[edgeIndex].GetRealLength() > kShortEdge ||
                                      mCodeArea->localizationMode == LM_SCAN_DIRECTLY);
}

// Moves a DataMatrix edge on to the timing pattern; all searches of such zones go by single pixels.
void CodeAreaBoundDetector::StartAtTimingPattern(int edgeIndex) {
    constexpr float kLeastRatio = 0.17f, kLeastModuleSize = 0.1f;
    LVX_CodeArea& area = *mCodeArea;
    const bool isFoundBySolidEdges = area.localizationMode == LM_LINES || area.localizationMode == LM_CONNECTED_BLOCKS;
    // Other zones keep the steps computed for the pass, as do those whose settings admit ratios
    // below 0.17.
    if (!isFoundBySolidEdges || (area.sizeSettings && area.sizeSettings->minDataMatrixRatio < kLeastRatio)) return;
    if (!IsDataMatrixTimingEdge(edgeIndex)) {
        mSteps[edgeIndex] = 1;
        return;
    }
    if (IsVerified(edgeIndex)) return;
    // After the first pass the edge should be near the pattern already, so the offset is limited
    // to 0.
    const int maxOffset = mIsFirstPassDone ? 0 : DataMatrixTimingOffset::kNotFound;
    const DataMatrixTimingOffset timing = FindDataMatrixTimingOffset(area, *image, edgeIndex, maxOffset);
    if (timing.offset < DataMatrixTimingOffset::kNotFound) {
        area.TranslateEdge(edgeIndex, QED_OUTWARD, timing.offset);
        mSteps[edgeIndex] = 1;
    }
    // Independent of the offset: the module size is taken over even when the edge was not moved.
    if (timing.moduleSize > kLeastModuleSize) area.moduleSize = timing.moduleSize;
}

bool CodeAreaBoundDetector::IsSmallStepDone(const EdgeFlags& verifiedBefore) const {
    constexpr int kPassesOfMaxiCode = 3;
    // One pass is enough here, since the three patterns leave two edges in doubt and both have
    // been searched.
    if (mCodeArea->formats.IsFormat(BFG_QR) && CountFinderPatterns() == 3) return true;
    if (mCodeArea->formats.IsFormat(BFG_MAXICODE)) return mPassCount >= kPassesOfMaxiCode || AreAllEdgesVerified();
    return SmallStepShouldStop(verifiedBefore);
}

bool CodeAreaBoundDetector::SmallStepShouldStop(const EdgeFlags& verifiedBefore) const {
    constexpr int kMostPasses = 3;
    // The count is tested after the pass, so a fourth pass can still run.
    if (mPassCount > kMostPasses || AreAllEdgesVerified()) return true;
    for (int i = 0; i < 4; ++i) {
        // A newly verified or newly lost edge changes what the next pass searches, so it is worth
        // going on.
        if (IsVerified(i) != verifiedBefore.isSet[i]) return false;
    }
    for (int i = 0; i < 4; ++i) {
        const OV_LineSegmentEnhanced &edge = mCodeArea->GetEdges()[i], &before = mPassEdges[i];
        if (!IsNear(edge.GetStartPoint(), before.GetStartPoint()) ||
            !IsNear(edge.GetEndPoint(), before.GetEndPoint())) {
            return false;
        }
    }
    return true;
}

// The ends of a PDF417 symbol are parallel: one that was verified shows the way to the other.
bool CodeAreaBoundDetector::CopyVerifiedEnd(const EdgeFlags& verifiedBefore) {
    // With both ends verified there is nothing to mend, with neither there is nothing to copy.
    if (verifiedBefore.isSet[1] == verifiedBefore.isSet[3]) return false;
    const int verified = verifiedBefore.isSet[1] ? 1 : 3;
    OVQuadEdges& edges = mCodeArea->GetEdges();
    OV_LineSegmentEnhanced copy = edges[verified];
    // The copy keeps its angle and length and only moves to the middle of the other end. Edges 1
    // and 3 are each other's 4 minus index. The corners are then rebuilt to fit it.
    copy.TranslateToPoint(edges[4 - verified].GetMidPoint(), LSPA_MIDDLE);
    edges[4 - verified] = copy;
    mCodeArea->InitQuad();
    return true;
}

// An edge that doubled in one pass may have left the bars; true when the zone then shows none.
bool CodeAreaBoundDetector::HasGrownOutOfLinearCode() {
    BarcodeFormatContainer& formats = mCodeArea->formats;
    if (!IsLinearFamily(formats.groups)) return false;
    bool hasDoubled = false;
    for (int i = 0; i < 4; ++i) {
        // Measured against the start of the pass: an edge of 40 pixels has to exceed 80.
        hasDoubled = hasDoubled || mCodeArea->GetEdges()[i].GetRealLength() > 2 * mPassEdges[i].GetRealLength();
    }
    if (!hasDoubled) return false;
    // The classifier writes its answer into the zone's own format. If it still sees a linear code,
    // the earlier and perhaps narrower format is put back; if not, the zone stays undecided and
    // the passes end.
    const BarcodeFormatContainer saved = formats;
    mClassifier.Classify(mCarried, BarcodeFormatContainer(BFG_LINEAR));
    if (formats.IsFormat(BFG_LINEAR_UNDECIDED)) return true;
    formats = saved;
    return false;
}

void CodeAreaBoundDetector::SetEdgeSteps(int step) {
    // A step of 0 would never move the line, hence at least 1.
    std::fill(std::begin(mSteps), std::end(mSteps), std::max(step, 1));
}

void CodeAreaBoundDetector::ComputeEdgeSteps() {
    constexpr float kBeyondModule = 1.3f;
    const uint32_t groups = mCodeArea->formats.groups;
    const float moduleSize = mCodeArea->moduleSize;
    // Slightly more than a module: a size of 5 gives 6. An unknown size gives 1, but the branches
    // below use the value only when the size is known.
    const int beyondModule = std::max(MathUtils::truncate(kBeyondModule * moduleSize), 1);
    // Comes first, as the rules for single formats only replace the steps they can improve on.
    DefaultEdgeSteps();
    if (IsQRFamily(groups)) {
        const int finders = CountFinderPatterns();
        if (finders == 3) {
            SetEdgeSteps(2);
        } else if (finders == 1 && groups == BFG_MICRO_QR) {
            if (moduleSize > 0) SetEdgeSteps(beyondModule);
            mSteps[0] = mSteps[3] = 2;  // they begin at the finder pattern
        } else if (moduleSize > 0) {
            SetEdgeSteps(beyondModule);
        }
    } else if (groups == BFG_MAXICODE) {
        // Half a module, rounded, but at least 2: a size of 7 gives 4, a size of 2 gives 2.
        SetEdgeSteps(MathUtils::truncate(std::max(moduleSize / 2 + 0.5f, 2.0f)));
    } else if (groups == BFG_AZTEC && moduleSize > 0) {
        SetEdgeSteps(beyondModule);
    }
    std::copy(std::begin(mSteps), std::end(mSteps), mMaxSteps);
    if (!IsLinearFamily(groups)) return;
    // Without a known size the runs between the two ends are measured; a failed measurement, 0 or
    // -1, becomes 1.
    const float narrow = moduleSize > 0 ? moduleSize : std::max(1.0f, CalcSimilar1DModuleSize(1, 3));
    // Only the ends of linear codes get a higher upper bound than their step: with modules of 6
    // and a step of 4 it is 6.
    for (int end : {1, 3}) mMaxSteps[end] = std::max(MathUtils::truncate(narrow), mMaxSteps[end]);
}

void CodeAreaBoundDetector::DefaultEdgeSteps() {
    constexpr int kLargestStep = 4, kSmallestStep = 2;
    if (mPassCount >= 2 && mCodeArea->localizationMode == LM_STATISTICS) {
        // Half a mean run, so that a step does not leap over a whole one: 7 gives 3. A missing
        // measurement gives less than 1 and falls back to the largest step.
        const int step = MathUtils::truncate(0.5 * MeasureMeanRun(*mCodeArea, *image));
        SetEdgeSteps(step < 1 ? kLargestStep : step);
        return;
    }
    const OVQuadEdges& edges = mCodeArea->GetEdges();
    for (int i = 0; i < 4; ++i) {
        // The two neighbouring edges tell how deep the zone is. Lengths of 60 and 60 have a mean
        // of 60, a sixteenth of which is 3; below 48 the step is 2, from 64 on it is 4.
        const float depth = edges[(i + 1) % 4].GetRealLength() + edges[(i + 3) % 4].GetRealLength();
        mSteps[i] = std::clamp((MathUtils::round(depth) / 2) >> 4, kSmallestStep, kLargestStep);
    }
}

void CodeAreaBoundDetector::UpdateBdLinesPostionAndConfidence(const EdgeFlags& skipped) {
    constexpr double kLeastCommonLength = 0.9;
    const FunctionLog log(5, "UpdateBdLinesPostionAndConfidence");
    // Both copies must be taken before the corners are rebuilt, because that cuts or lengthens the
    // edges to where they meet.
    const OVQuadEdges before = mCodeArea->GetEdges();
    EdgeFlags verifiedBefore;
    for (int i = 0; i < 4; ++i) verifiedBefore.isSet[i] = IsVerified(i);
    mCodeArea->InitQuad();
    for (int i = 0; i < 4; ++i) {
        if (skipped.isSet[i]) continue;
        const OV_LineSegmentEnhanced& edge = mCodeArea->GetEdges()[i];
        // An edge grown from 90 to 110 pixels shares 90 with its old self, less than the required
        // 99, and is searched again. Edges that were merely shortened pass.
        if (GetCommonLength(before[i], edge) < kLeastCommonLength * edge.GetRealLength()) {
            SearchTrimmedEdge(i, verifiedBefore.isSet[i]);
        }
    }
}

// The edge now reaches beyond what was searched.
void CodeAreaBoundDetector::SearchTrimmedEdge(int edgeIndex, bool wasVerified) {
    struct Candidate {
        OV_LineSegmentEnhanced line;
        int result = 2;  // 1 verified, 0 not, 2 not tried
        // Stays -1 for a try that was not made, so it can never be chosen below.
        int score = -1;
    };
    Candidate candidates[3];
    OV_LineSegmentEnhanced& edge = mCodeArea->GetEdges()[edgeIndex];
    const OV_LineSegmentEnhanced trimmed = edge;
    const SearchPlan plan = PlanSearchOfTrimmedEdge(*mCodeArea, edgeIndex);
    // Judges the edge where it lies now, notes that line and puts the trimmed edge back, so that
    // each try starts from the same state. True only when no further try is needed.
    const auto verify = [&](int index) {
        Candidate& candidate = candidates[index];
        candidate.result = mSmallStepAdjuster->VerifyEdge(edgeIndex, &candidate.score);
        candidate.line = edge;
        edge = trimmed;
        return candidate.result == 1 && candidate.score > plan.sufficientScore;
    };
    bool isFound = verify(0);
    if (!isFound && plan.fromEdge) {
        mSmallStepAdjuster->SearchBoundLine(trimmed, edgeIndex, 1, -1, 1, 1);
        isFound = verify(1);
    }
    if (!isFound && plan.fromPassStart) {
        // The old line is first cut to the present neighbours in a copy of the zone; if they no
        // longer form a valid quad, this try is left out.
        OV_Quad quad(mCodeArea->GetVertices());
        quad.GetEdges()[edgeIndex] = mPassEdges[edgeIndex];
        quad.InitQuad();
        if (quad.IsValid()) {
            mSmallStepAdjuster->SearchBoundLine(quad.GetEdges()[edgeIndex], edgeIndex, mSteps[edgeIndex]);
            verify(2);
        }
    }

    int best = -1, bestScore = 0;
    // The result ranks above the score: a verified line with 40 beats an unverified one with 200.
    // Scores are compared only among equal results.
    for (int result : {1, 0, 2}) {
        for (int i = 0; i < 3; ++i) {
            if (candidates[i].result != result || candidates[i].score <= bestScore) continue;
            best = i;
            bestScore = candidates[i].score;
        }
        if (best >= 0) break;
    }
    OVLog::m_instance.WriteTextLog(9, "line %d, maxScoreId %d", edgeIndex, best);

    EdgeBoundState& bound = mCodeArea->edgeBounds[edgeIndex];
    // An end of a linear code that was verified before is not given up for a line that failed; it
    // stays as trimmed and is judged again.
    const bool isVerifiedEnd = IsLinearFamily(mCodeArea->formats.groups) && edgeIndex % 2 == 1 && wasVerified;
    if (best < 0 || (isVerifiedEnd && candidates[best].result != 1)) {
        bound.status = mSmallStepAdjuster->VerifyEdge(edgeIndex);
        return;
    }
    edge = candidates[best].line;
    // The chosen line may differ from the trimmed one, so the corners have to follow.
    mCodeArea->InitQuad();
    bound.status = candidates[best].result;
}

}  // namespace orvane::lvx
