/*
 * Decides after each probe how the search line moves on or whether a line is accepted. The
 * distance limits are looked at first, then the status of the probe: a line inside the code goes
 * out, one outside comes in with shrinking steps, and one on the border is turned until it fits.
 * The request is left in the shared search state as a shift and a rotation, while the best lines
 * so far are kept aside as the fallback for the end. Limits and the rotation step are prepared
 * from the zone, and the accepted line finally gives the edge its status.
 */
#include <algorithm>
#include <climits>
#include <cmath>
#include <cstdlib>

#include "main/lvx_barcodezoneformatdetection/classifiers/datamatrix_edge_score.h"
#include "main/lvx_barcodezoneformatdetection/edges/small_step_adjuster.h"
#include "platform/base/mathutils.h"
#include "platform/base/ovlog.h"
#include "settings/mode_values.h"

namespace orvane::lvx {
namespace {

using Probe = BdProbeLineWithNeighbour;

// No int distance exceeds it, so the comparison with the limit never holds.
constexpr int kUnlimited = INT_MAX;

bool IsSettled(const Probe& probe) { return probe.status == BLS_ON_BORDER || probe.status == BLS_DATAMATRIX_FINDER; }

// The half that has clearly more ink: 1 first, -1 second, 0 neither.
int InkierHalf(const NeighbourRecord& record) {
    const float first = record.firstHalfRatio, second = record.secondHalfRatio;
    // The ratio alone would decide on a few specks, so a margin is added: 0.30 against 0.10 is
    // clear, 0.04 against 0.02 is not.
    if (first > 1.5f * second + 0.02f) return 1;
    return second > 1.5f * first + 0.02f ? -1 : 0;
}

OVPoint_<int> MiddleOf(const DataBarFinderRecord& finder) {
    return OV_LineSegmentEnhanced(finder.start, finder.end).GetMidPoint();
}

}  // namespace

// Positive shifts lead out of the code, negative ones into it. Either move drops a turn asked for
// earlier, so a request is a shift or a turn, not both.
void SmallStepBoundAdjuster::MoveOutward() {
    mSearch.next.shift = mSearch.step;
    mSearch.next.rotation = 0;
}

void SmallStepBoundAdjuster::MoveInward() {
    mSearch.next.shift = -mSearch.step;
    mSearch.next.rotation = 0;
}

// From 4 the step goes to 2 and 1. Once it is 1 the calls are counted instead, which tells that
// the border has been closed in on to the pixel.
void SmallStepBoundAdjuster::HalveStep() {
    if (mSearch.step >= 2) {
        mSearch.step /= 2;
    } else {
        ++mSearch.exhaustedSteps;
    }
}

void SmallStepBoundAdjuster::KeepAsBest() {
    mBest = mProbe;
    // The iteration is kept so that an old best can later be replaced by a line that is only
    // slightly better.
    mSearch.bestIteration = mSearch.iterations;
}

// Decides how the line moves on; true when a line has been accepted instead.
bool SmallStepBoundAdjuster::DecideNextMove() {
    bool ends[2] = {};
    workingFlag = 0;
    const bool isAtLimit = CheckDistanceLimits(ends);
    workingFlag = isAtLimit;
    if (isAtLimit) {
        bool isDone = OnDistanceLimit(ends);
        // A timing edge of such a DataMatrix may pass the limit, because the pattern can lie
        // farther out. The line accepted at the limit is set aside the first time only, and the
        // status then decides whether the search is done.
        const bool mayGoOn = edgeSet->GetGroups() == BFG_DATAMATRIX && IsDataMatrixTimingEdge(mSearch.edgeIndex) &&
                             (edgeSet->IsFoundBy(LM_CONNECTED_BLOCKS) || edgeSet->IsFoundBy(LM_LINES));
        if (isDone && mayGoOn) {
            if (!mSearch.hasLimitProbe) mLimitProbe = mResult;
            mSearch.hasLimitProbe = true;
            isDone = DecideByStatus();
        }
        if (isDone) return true;
    } else if (DecideByStatus()) {
        return true;
    }

    // With the step used up, a shift against the previous one would lead back and forth between
    // the same two lines.
    if (mSearch.exhaustedSteps >= 1 && mSearch.previous.shift * mSearch.next.shift < 0 && TurnInsteadOfGoingBack()) {
        return true;
    }
    if (mSearch.previous.rotation * mProbe.rotation < 0 && RefineRotation()) return true;
    // Nothing was asked for, neither a shift, a turn nor a target line, so the next probe would be
    // the same again.
    if (mSearch.next.shift != 0 || mSearch.next.rotation != 0 || mSearch.next.target) return false;
    FinishWithBestLine();
    return true;
}

// One pixel out, one pixel in: the line lies on the border, but may be tilted.
bool SmallStepBoundAdjuster::TurnInsteadOfGoingBack() {
    constexpr int kGoodScore = 151, kClearlyWorse = 20;
    // The line two pixels out is preferred where it was computed. Ink left in one half there shows
    // which end still cuts the code.
    const int outerIndex = mProbe.IsComputed(Probe::kTwoOutside) ? Probe::kTwoOutside : Probe::kOneOutside;
    int sense = InkierHalf(mProbe.GetRecord(outerIndex));
    if (sense == 0) {
        const NeighbourRecord& inner = mProbe.GetRecord(Probe::kOneInside);
        // Yields 1, -1 or 0. One pixel inside any difference counts, as the clear margin has
        // already failed outside.
        sense = (inner.firstHalfRatio > inner.secondHalfRatio) - (inner.firstHalfRatio < inner.secondHalfRatio);
    }
    if (sense == 0) {
        // Both halves alike: the line is not tilted and is accepted. Edges 0 and 2 go back to the
        // best line if it is clearly better: 120 gives way to 145, 130 does not.
        const bool isBestBetter = mProbe.score < kGoodScore && mProbe.score < mBest.score - kClearlyWorse;
        AcceptLine(Probe(mSearch.edgeIndex % 2 == 0 && isBestBetter ? mBest : mProbe));
        return true;
    }
    mSearch.next.shift = 0;
    mSearch.next.rotation = mSearch.rotationStep * sense;
    return false;
}

// The suggested sense has changed: turn less, then about the start, then about the end, then no more.
bool SmallStepBoundAdjuster::RefineRotation() {
    MoveRequest& next = mSearch.next;
    next.shift = 0;
    next.rotation = mProbe.rotation * mSearch.rotationStep;
    if (mSearch.rotationStep >= 2) {
        // Goes straight to 1 instead of being halved.
        mSearch.rotationStep = 1;
        next.rotation = mProbe.rotation;
    } else if (mSearch.mayPivotOnStart) {
        // Each pivot is used up once, so the chain of changes of sense comes to an end.
        mSearch.mayPivotOnStart = false;
        next.startMayMove = false;
        next.endMayMove = true;
    } else if (mSearch.mayPivotOnEnd) {
        mSearch.mayPivotOnEnd = false;
        next.startMayMove = true;
        next.endMayMove = false;
    } else {
        FinishWithBestLine();
        return true;
    }
    return false;
}

// Also answers which end has gone too far by itself.
bool SmallStepBoundAdjuster::CheckDistanceLimits(bool ends[2]) const {
    const int maxDistance = mSearch.maxDistance;
    const OVPoint_<int> middle = mProbe.GetMidPoint();
    // Measured between the middles, from where this search began and in both directions.
    bool isTooFar = MathUtils::truncate(middle.DistanceTo(mSearch.input.GetMidPoint())) > maxDistance;
    // Several searches together don't lead farther out either.
    const int axis = mSearch.sideCode < 2 ? 1 : 0;
    const OVPoint_<int> first = edgeSet->snapshotEdges[mSearch.edgeIndex].GetMidPoint();
    // Signed, so only the way outward counts: edges 0 and 1 of a search may begin far from the
    // snapshot on the inner side without reaching this limit.
    isTooFar = isTooFar || (middle[axis] - first[axis]) * mSearch.outward > maxDistance;
    // Without a pixel of room on either side the line can't be probed further. Neither end is
    // marked then, which stands for the whole line.
    if (isTooFar || mSearch.inwardRoom < 1 || mSearch.outwardRoom < 1) return true;

    const int limits[2] = {mSearch.startLimit, mSearch.endLimit};
    for (int end = 0; end < 2; ++end) {
        const int distance = MathUtils::truncate(std::abs(mProbe.CalcDistanceToPoint(mSearch.input.GetVertex(end))));
        // A negative limit leaves that end free.
        ends[end] = limits[end] >= 0 && distance > limits[end];
    }
    return ends[0] || ends[1];
}

bool SmallStepBoundAdjuster::OnDistanceLimit(const bool ends[2]) {
    // Both ends or neither marked: turning would not help. Only a line lying outside may go on,
    // since its next move leads back in.
    if (ends[0] == ends[1]) {
        if (mProbe.status == BLS_OUTSIDE) return DecideByStatus();
        FinishWithBestLine();
        return true;
    }
    // Turning brings the end that went too far back.
    const bool isStart = ends[0];
    // The side on which the starting point now lies tells which way this end went: on the right
    // the line has passed it outward, on the left inward.
    const int side = mProbe.CalcPointPositionStatus(mSearch.input.GetVertex(isStart ? 0 : 1));
    const bool hasGoneOutward = side == LSTD_RIGHT && mProbe.status == BLS_INSIDE;
    const bool hasGoneInward = side == LSTD_LEFT && mProbe.status == BLS_OUTSIDE;
    if (hasGoneOutward || hasGoneInward) {
        mSearch.next.shift = 0;
        // A start that went out and an end that went in need the same sense of turning; the other
        // two cases need the opposite one.
        mSearch.next.rotation = hasGoneOutward == isStart ? -mSearch.rotationStep : mSearch.rotationStep;
        return false;
    }
    const bool isDone = DecideByStatus();
    mSearch.next.rotation *= mSearch.rotationStep;
    return isDone;
}

bool SmallStepBoundAdjuster::DecideByStatus() {
    const uint32_t groups = edgeSet->GetGroups();
    switch (mProbe.status) {
        case BLS_ON_BORDER:
            return OnBoundaryFound();
        case BLS_INSIDE: {
            // Only when all possible formats are made of bars. An undecided zone, groups 0, and a
            // mix such as linear with QR go the general way.
            const bool isBars = groups != 0 && !(groups & ~(BFG_LINEAR | BFG_PDF417 | BFG_DATABAR));
            return isBars ? CalNextIterInSideCodeBoundary_1D() : MoveOutOfCode();
        }
        case BLS_OUTSIDE:
            MoveIntoCode();
            return false;
        case BLS_DATAMATRIX_FINDER:
            // Unless the format is certain, such a line is treated as an ordinary border.
            return groups == BFG_DATAMATRIX ? OnDataMatrixFinderSide() : OnBoundaryFound();
        default:
            return false;
    }
}

// The step shrinks each time the line comes back over the border: for searches that began outside of the code when it
// is found inside, for the others when it is found outside.
bool SmallStepBoundAdjuster::MoveOutOfCode() {
    constexpr int kClearlyBetter = 10, kLongAgo = 10;
    if (mSearch.hasBegunOutside) HalveStep();
    MoveOutward();
    if (mProbe.score <= kLeastScoreOfBest || mProbe.score < mBest.score) return false;
    // Keeps the best line from changing with each small gain. With a best of 100 from iteration 5,
    // a score of 108 is ignored until iteration 15 and taken at 16, while 111 is taken at once.
    const bool isMuchTheSame =
        mProbe.score <= mBest.score + kClearlyBetter && mSearch.iterations <= mSearch.bestIteration + kLongAgo;
    if (!isMuchTheSame) KeepAsBest();
    return false;
}

// With a step of 4 and a border between 5 and 6 pixels out, the probes lie at 0, 4 and 8; then the
// step becomes 2 and leads back to 6, and with a step of 1 to 5.
void SmallStepBoundAdjuster::MoveIntoCode() {
    if (!mSearch.wasOutside && mSearch.iterations == 1) mSearch.hasBegunOutside = true;
    mSearch.wasOutside = true;
    if (!mSearch.hasBegunOutside && mSearch.iterations >= 2) HalveStep();
    MoveInward();
}

bool SmallStepBoundAdjuster::OnBoundaryFound() {
    constexpr int kGoodScore = 151, kClearOutside = 90;
    // Near the border only single pixels make sense.
    mSearch.step = 1;
    OVLog::m_instance.WriteTextLog(9, "pixBestBdLine status %d, score %d", mBest.status, mBest.score);
    const bool isWeaker = mProbe.score < mBest.score;
    const bool isBestSettled = isWeaker && IsSettled(mBest);
    const bool isWorthTurning = mProbe.rotation != 0;
    // A line weaker than an unsettled best, but with a turn suggested, skips this block: it is
    // turned before it is judged.
    if (!isWeaker || isBestSettled || !isWorthTurning) {
        // A weaker line still passes if the best is settled, if it scores 151 or more, or, for a
        // line without a zone, if the outside is clear enough.
        const bool isGood = !isWeaker || isBestSettled || mProbe.score >= kGoodScore ||
                            (mProbe.outerScore >= kClearOutside && !edgeSet->codeArea);
        // A settled best that scores higher is not overwritten.
        if (isGood && !isBestSettled) KeepAsBest();
        if (!isGood || !isWorthTurning) return EndOnBoundary();
    }
    TurnOnBoundary();
    return false;
}

// A DataMatrix line that shows no timing pattern may lie on a row of data; the pattern is farther out.
bool SmallStepBoundAdjuster::EndOnBoundary() {
    constexpr int kLeastDataMatrixScore = 20;
    if (edgeSet->GetGroups() == BFG_DATAMATRIX && IsDataMatrixTimingEdge(mSearch.edgeIndex)) {
        UpdateDataMatrixScore(mProbe);
        // If the line has just come in by this step, going out would only repeat the previous
        // probe, so the search ends instead.
        if (mProbe.dataMatrixScore < kLeastDataMatrixScore && mSearch.previous.shift != -mSearch.step) {
            MoveOutward();
            return false;
        }
    }
    FinishWithBestLine();
    return true;
}

void SmallStepBoundAdjuster::TurnOnBoundary() {
    MoveRequest& next = mSearch.next;
    next.shift = 0;
    // The line has been here before, so the same turn would repeat itself. First the turn is made
    // smaller, then one end is held: the end while the start has not been moved, after that the
    // start.
    if (mSearch.revisits > 0) {
        const int pivots = mSearch.visited[mSearch.visitedIndex].pivots;
        if (mSearch.rotationStep >= 2) {
            mSearch.rotationStep = 1;
        } else if (pivots & kTurnedAboutMiddle) {
            if (!(pivots & kMovedStart)) {
                next.endMayMove = false;
            } else if (!(pivots & kMovedEnd)) {
                next.startMayMove = false;
            }
        }
    }
    // Computed last, so that a reduced step takes effect in this very turn.
    next.rotation = mSearch.rotationStep * mProbe.rotation;
}

void SmallStepBoundAdjuster::FinishWithBestLine() {
    const bool hasDataMatrixLine = mBestDataMatrix.dataMatrixScore > 0;
    // No line was ever worth keeping: the one with the clearest timing pattern serves, or else the
    // current one.
    if (mBest.score < 1) {
        AcceptLine(Probe(hasDataMatrixLine ? mBestDataMatrix : mProbe));
        return;
    }
    // The line with the pattern must show it more than twice as clearly: 80 wins against 39 but
    // not against 40.
    const bool isPatternClearer = 0.5 * mBestDataMatrix.dataMatrixScore > mBest.dataMatrixScore;
    AcceptLine(Probe(hasDataMatrixLine && isPatternClearer ? mBestDataMatrix : mBest));
}

// Taken by value, because callers pass copies of the kept lines, which must survive the move.
void SmallStepBoundAdjuster::AcceptLine(Probe probe) {
    constexpr int kClearPattern = 50;
    mResult = std::move(probe);
    // A pattern this faint is not worth handing on to another line.
    if (mBestDataMatrix.dataMatrixScore <= kClearPattern) return;
    if (edgeSet->GetGroups() == BFG_DATAMATRIX) {
        UpdateDataMatrixScore(mResult);
    } else {
        mResult.dataMatrixScore = std::max(mResult.dataMatrixScore, 0);
    }
    if (mBestDataMatrix.dataMatrixScore <= mResult.dataMatrixScore) return;
    // Lines within a module see the same pattern.
    const float ofPattern = mBestDataMatrix.dataMatrixModuleSize;
    const float module = std::max(3.0f, ofPattern > 0 ? ofPattern : edgeSet->GetModuleSize());
    // Only the score is handed on; the accepted line stays in its place. With modules of 5 this
    // holds for lines up to 5 pixels apart, and 3 pixels are allowed for smaller modules.
    if (module >= mResult.GetMidPoint().DistanceTo(mBestDataMatrix.GetMidPoint())) {
        mResult.dataMatrixScore = mBestDataMatrix.dataMatrixScore;
    }
}

void SmallStepBoundAdjuster::InitDistanceLimits() {
    constexpr float kReachAcrossBars = 0.67f;
    // A limit given by the caller goes before those derived from the format.
    if (mSearch.distanceLimit >= 1) {
        mSearch.maxDistance = mSearch.distanceLimit;
        return;
    }
    const uint32_t groups = edgeSet->GetGroups();
    const bool isLongEdge = mSearch.edgeIndex % 2 == 0;
    // A free line has no other edges to derive a reach from.
    if (!edgeSet->codeArea) return;
    const OVQuadEdges& edges = edgeSet->GetEdges();
    int reach = kUnlimited;
    if (groups == BFG_DATABAR) {
        reach = GetReachOfDataBar();
    } else if (groups == BFG_PDF417 && edgeSet->IsFoundBy(LM_SCAN_DIRECTLY)) {
        const float height = std::min(edges[1].GetRealLength(), edges[3].GetRealLength());
        // Half the height of the shorter end: 41 pixels allow 20.
        if (isLongEdge) reach = std::max(1, MathUtils::truncate(0.5 * MathUtils::truncate(height)));
    } else if (IsLinearFamily(groups) && isLongEdge) {
        // The lengths at the beginning are included so that a zone that has grown meanwhile
        // doesn't extend its own reach.
        int height = std::min(mInitialLengths[1], mInitialLengths[3]);
        for (int end : {1, 3}) height = std::min(height, MathUtils::truncate(edges[end].GetRealLength()));
        reach = std::max(1, MathUtils::truncate(kReachAcrossBars * height));
    }
    mSearch.maxDistance = reach;
    if (groups == BFG_QR) InitQRCornerLimits();
    if (groups == BFG_DATAMATRIX) InitDataMatrixDistanceLimits();
}

// How far the border can lie from the finder patterns of two stacked rows.
int SmallStepBoundAdjuster::GetReachOfDataBar() const {
    constexpr int kModulesAlongBars = 60, kModulesAcrossBars = 30;
    const LVX_CodeArea& area = *edgeSet->codeArea;
    const CodeAreaGroupInfo& dataBar = area.dataBar;
    if (dataBar.rowCount != 2 || dataBar.finderKind != 0) return kUnlimited;

    const bool isLongEdge = mSearch.edgeIndex % 2 == 0;
    const OV_LineSegmentEnhanced& edge = area.GetEdges()[mSearch.edgeIndex];
    // For the ends the first pattern of the first row serves; for the long edges the loop picks
    // the row that lies nearer.
    const DataBarFinderRecord* finder = isLongEdge ? nullptr : &dataBar.rows[0].finders[0];
    int nearest = INT_MAX;
    for (int row = 0; isLongEdge && row < 2; ++row) {
        if (dataBar.rows[row].finderCount == 0) continue;
        const DataBarFinderRecord& candidate = dataBar.rows[row].finders[0];
        const int distance = MathUtils::truncate(std::abs(edge.CalcDistanceToPoint(MiddleOf(candidate))));
        if (distance >= nearest) continue;
        nearest = distance;
        finder = &candidate;
    }
    // Neither row has a finder pattern to measure from.
    if (!finder) return kUnlimited;

    const OV_LineSegmentEnhanced& first = edgeSet->snapshotEdges[mSearch.edgeIndex];
    const OVPoint_<int> middle = MiddleOf(*finder);
    const int distance = MathUtils::truncate(std::abs(first.CalcDistanceToPoint(middle)));
    const int reach = MathUtils::truncate((isLongEdge ? kModulesAlongBars : kModulesAcrossBars) * area.moduleSize);
    // The reach counts from the finder pattern, the limit from the edge's first position. With
    // modules of 2 a long edge has 120 pixels: 20 pixels outward of the pattern leave 100, while
    // an edge 20 pixels short of it gets 140.
    return std::max(1, first.CalcPointPositionStatus(middle) == LSTD_LEFT ? reach + distance : reach - distance);
}

// Derived from an edge that is settled, when this one is far from being square to it.
void SmallStepBoundAdjuster::InitRotationStep() {
    constexpr int kFarEnd = 18, kFarAngle = 10, kPartOfWay = 6;
    // Two percent of the extent, from 1 to 5: an extent of 120 gives 2, one of 300 gives 5.
    mSearch.rotationStep = std::max(1, std::min(MathUtils::truncate(0.02 * mSearch.alongExtent), 5));
    const OVQuadEdges& edges = edgeSet->GetEdges();
    const EdgeBoundState* bounds = edgeSet->GetEdgeBounds();
    const int edgeIndex = mSearch.edgeIndex;
    int settled = 0;
    while (settled < 4 && (settled == edgeIndex || bounds[settled].status != 1)) ++settled;
    // Without another settled edge there is no angle to go by.
    if (settled == 4) return;

    const float length = edges[settled].GetRealLength();
    const float difference = std::abs(length - edges[(settled + 2) % 4].GetRealLength());
    // The edge just before this one is settled and about as long as its opposite, so the zone is
    // regular enough for the small step.
    if (edgeIndex - settled == 1 && 0.1f * length > difference) return;

    const OV_LineSegmentEnhanced& edge = edges[edgeIndex];
    // Edges follow each other by 90 degrees. For edge 0 with edge 1 settled at 80 degrees this is
    // -10, brought into range as 350.
    const int expected = (((edgeIndex - settled) * 90 + edges[settled].GetAngle(360)) % 360 + 360) % 360;
    const int turn = expected - edge.GetAngle(360);
    OV_LineSegmentEnhanced turned = edge;
    turned.Rotate(LSPA_MIDDLE, turn);
    // How far the start would travel if the edge were turned square about its middle.
    const int distance = MathUtils::truncate(std::abs(turned.CalcDistanceToPoint(edge.GetStartPoint())));
    // Both the way and the angle must be large. A way of 30 pixels gives a step of 5, so about six
    // turns cover it.
    if (distance >= kFarEnd && std::abs(turn) >= kFarAngle) mSearch.rotationStep = distance / kPartOfWay;
}

void SmallStepBoundAdjuster::UpdateEdgeVerification() {
    const uint32_t groups = edgeSet->GetGroups();
    if (groups == BFG_MAXICODE) return VerifyMaxiCodeEdge();
    if (groups == BFG_DATAMATRIX) return VerifyDataMatrixEdge();
    const bool endsAtFreeCorner = mSearch.edgeIndex == 1 || mSearch.edgeIndex == 2;
    // With three finder patterns the edges that meet at the free corner have none of their own to
    // end at, so the other patterns refine the line before it is judged.
    if (groups == BFG_QR && edgeSet->codeArea && endsAtFreeCorner) {
        const FinderPatternRecord(&finders)[4] = edgeSet->codeArea->finderPatterns;
        const auto present = std::count_if(std::begin(finders), std::end(finders),
                                           [](const FinderPatternRecord& finder) { return finder.score >= 0; });
        if (present == 3) RefineQREdgeByFinders(mSearch.edgeIndex, mResult, mSearch.input);
    }
    edgeSet->GetEdgeBounds()[mSearch.edgeIndex].status = IsBoundLineByProbe(mResult, mSearch.edgeIndex);
}

void SmallStepBoundAdjuster::VerifyMaxiCodeEdge() {
    constexpr int kWidth = 2;
    int& status = edgeSet->GetEdgeBounds()[mSearch.edgeIndex].status;
    status = IsBoundLineByProbe(mResult, mSearch.edgeIndex);
    if (status != 1) return;
    // A verified line may still lie one module too far in. The parallel one a module farther out
    // is tried too and replaces it if it also passes; the status stays 1 either way.
    OV_LineSegmentEnhanced farther = mResult;
    farther.TranslateBasedOnDirection(LSTD_LEFT, MathUtils::truncate(edgeSet->GetModuleSize()));
    // Beyond the image there is nothing to probe, and the verified line stands.
    if (farther.IsOutOfBounds(imageWidth, imageHeight)) return;
    Probe probe(farther, mSearch.sideCode, kWidth, image, true);
    if (IsBoundLineByProbe(probe, mSearch.edgeIndex)) AcceptLine(std::move(probe));
}

}  // namespace orvane::lvx
