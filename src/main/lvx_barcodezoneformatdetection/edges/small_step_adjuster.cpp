/*
 * Searches the border of a code by moving one zone edge in small steps. SearchBoundLine resets the
 * search, sets its limits and repeats TakeStep, which applies the pending move, evaluates the
 * probe line there and has the next move chosen, until a line is accepted or the search gives up.
 * The outcome goes back to the edge set. Everything about one search sits in mSearch, while mProbe
 * is the current line and mResult the one written back. BeginSearch must come first, since it
 * replaces mSearch and the probes.
 */
#include "main/lvx_barcodezoneformatdetection/edges/small_step_adjuster.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <utility>

#include "main/lvx_barcodezoneformatdetection/classifiers/datamatrix_edge_score.h"
#include "platform/base/mathutils.h"
#include "platform/base/ovlog.h"
#include "settings/mode_values.h"

namespace orvane::lvx {
namespace {

using Probe = BdProbeLineWithNeighbour;

OVPoint_<double> ToExact(const OVPoint_<int>& point) {
    return {static_cast<double>(point.x), static_cast<double>(point.y)};
}

OVPoint_<int> ToPixel(const OVPoint_<double>& point) {
    // Rounds to the nearest pixel for coordinates from 0 up: 2.6 becomes 3, where the plain
    // truncation in Translate gives 2.
    return {MathUtils::truncate(point.x + 0.5), MathUtils::truncate(point.y + 0.5)};
}

// Edges that are nearly parallel cross anywhere.
OVPoint_<int> KeepNearImage(const OVPoint_<int>& point, int width, int height) {
    // In an image 640 pixels wide, x stays between -640 and 1280, so an end at 5000 moves to 1280.
    // Each coordinate is limited by itself, which may change the direction of the line.
    return {std::clamp(point.x, -width, 2 * width), std::clamp(point.y, -height, 2 * height)};
}

}  // namespace

SmallStepBoundAdjuster::SmallStepBoundAdjuster(CodeAreaEdgeSet* edgeSet, const OVMatrix* image)
    : BdAdjusterBase(edgeSet, image) {
    // Lengths as they are before this adjuster moves an edge; later searches do not update them.
    // The array has room for four edges.
    std::transform(edgeSet->GetEdges().begin(), edgeSet->GetEdges().end(), mInitialLengths,
                   [](const OV_LineSegmentEnhanced& edge) { return MathUtils::truncate(edge.GetRealLength()); });
}

int SmallStepBoundAdjuster::AdjustEdge(int edgeIndex, int step, int maxStep) {
    // The search gets the set's own edge as its input and overwrites it at the end. Both limits of
    // -1 are derived from the zone.
    return SearchBoundLine(edgeSet->GetEdges()[edgeIndex], edgeIndex, step, -1, -1, maxStep);
}

bool SmallStepBoundAdjuster::VerifyEdge(int edgeIndex, int* score) {
    // Judges the edge where it lies, without moving it. The probe is a local one, so mSearch and
    // mProbe stay as they are, but its width is that of the latest search, or 3 before the first,
    // and bestInsideScore may change.
    Probe probe(edgeSet->GetEdges()[edgeIndex], edgeSet->sideCodes[edgeIndex], mProbeWidth, image, true);
    return IsBoundLine(probe, edgeIndex, score);
}

int SmallStepBoundAdjuster::SearchBoundLine(const OV_LineSegmentEnhanced& line, int edgeIndex, int step,
                                            int distanceLimit, int rotationStep, int maxStep) {
    // Copied before the search because line may be the very edge that WriteBack overwrites;
    // measured afterwards, the distance would come out as 0.
    const OVPoint_<int> middle = line.GetMidPoint();
    BeginSearch({KeepNearImage(line.GetStartPoint(), imageWidth, imageHeight),
                 KeepNearImage(line.GetEndPoint(), imageWidth, imageHeight)},
                edgeIndex, step, maxStep);
    if (rotationStep >= 1) {
        mSearch.rotationStep = rotationStep;
    } else {
        InitRotationStep();
    }
    // Set after BeginSearch, which would wipe it, and before InitDistanceLimits.
    mSearch.distanceLimit = distanceLimit;
    InitDistanceLimits();
    // TakeStep finishes with the best line itself when the iterations run out, so the loop does
    // not end without a result.
    while (mSearch.iterations < mSearch.maxIterations && !TakeStep()) {
    }
    UpdateEdgeVerification();
    WriteBack();

    const OVPoint_<int>&start = mResult.GetStartPoint(), &end = mResult.GetEndPoint();
    OVLog::m_instance.WriteTextLog(5,
                                   "boundlineResult (%d, %d) (%d, %d), oriLine (%d,%d)(%d,%d), iterCount %d, "
                                   "boundId %d, codeArea format %d",
                                   start.x, start.y, end.x, end.y, line.GetStartPoint().x, line.GetStartPoint().y,
                                   line.GetEndPoint().x, line.GetEndPoint().y, mSearch.iterations, edgeIndex,
                                   static_cast<int>(edgeSet->GetGroups()));
    return MathUtils::truncate(edgeSet->GetEdges()[edgeIndex].GetMidPoint().DistanceTo(middle));
}

void SmallStepBoundAdjuster::BeginSearch(const OV_LineSegmentEnhanced& line, int edgeIndex, int step, int maxStep) {
    mSearch = Search();
    Search& search = mSearch;
    search.edgeIndex = edgeIndex;
    search.input = search.base = line;
    search.previousLine = line;
    search.start = ToExact(line.GetStartPoint());
    search.end = ToExact(line.GetEndPoint());
    search.step = step;
    // Without a larger maxStep the step cannot double in RememberMove.
    search.maxStep = maxStep >= 1 ? maxStep : step;

    search.sideCode = edgeSet->sideCodes[edgeIndex];
    // The lowest bit of the side code tells whether outward is towards larger coordinates; codes
    // below 2 move along y, the others along x. A line from (0, 100) to (200, 110) with code 0
    // thus moves towards smaller y and has a slope of 10 / 200 = 0.05. A line without extent along
    // its axis gets slope 0 instead of a division by zero.
    search.outward = search.sideCode & 1 ? 1 : -1;
    const int across = search.sideCode < 2 ? 1 : 0;
    const double alongExtent = search.end[1 - across] - search.start[1 - across];
    const double acrossExtent = search.end[across] - search.start[across];
    search.slope = alongExtent == 0 ? 0 : acrossExtent / alongExtent;
    search.alongExtent = MathUtils::truncate(std::abs(alongExtent));
    search.acrossExtent = MathUtils::truncate(std::abs(acrossExtent));
    // With an extent of 200 and a step of 4, the cap is the smaller of 70 and 40. Once the line
    // has moved that far, TakeStep changes to finer steps.
    search.shiftCap = std::min(MathUtils::truncate(0.35 * search.alongExtent), 10 * step);
    if (edgeSet->IsFoundBy(LM_STATISTICS)) search.maxRotations = 30;
    if (edgeSet->GetGroups() == BFG_DATAMATRIX &&
        (edgeSet->IsFoundBy(LM_CONNECTED_BLOCKS) || edgeSet->IsFoundBy(LM_LINES))) {
        search.maxIterations = IsDataMatrixTimingEdge(edgeIndex) ? 300 : 100;
    }

    const float moduleSize = edgeSet->GetModuleSize();
    // One pixel up to modules just below 40; modules of 50 pixels give 2. Without a module size
    // the unit of the previous search stays.
    if (moduleSize > 0) mUnit = std::max(1, MathUtils::truncate(moduleSize / 20));
    mProbeWidth = ChooseProbeWidth();
    // Needs the probe width chosen just above.
    search.maxDarkShift = std::max(10, 2 * mProbeWidth);

    const bool collectRuns = edgeSet->GetGroups() & BFG_DATAMATRIX;
    mProbe = mResult = mBest = mBestDataMatrix = Probe(collectRuns);
    // A score of 0 here marks that no DataMatrix line has been kept yet; TakeStep tests for less
    // than 1. The -1 below likewise means that no busy inside line has been seen.
    mBestDataMatrix.dataMatrixScore = 0;
    bestInsideScore = -1;
}

// How far outside the line looks for more of the code, in units: beyond a light row of modules.
int SmallStepBoundAdjuster::ChooseProbeWidth() const {
    constexpr int kUsualWidth = 3;
    const uint32_t groups = edgeSet->GetGroups();
    const float moduleSize = edgeSet->GetModuleSize();
    // Modules of 6 pixels give a width of 9 for Aztec, 6 for QR and 3 for PDF417, while linear
    // codes stay at 1.
    const auto modules = [=](float count) { return MathUtils::truncate(count * moduleSize); };
    const bool isMeasured = moduleSize > 0;
    if (groups == BFG_AZTEC) return isMeasured ? modules(1.5f) : kUsualWidth;
    if (groups & BFG_QR) return isMeasured ? modules(1) : kUsualWidth;
    // True for a zone whose candidates are PDF417, MicroPDF417 or both, and nothing else. Without
    // a module size, the estimate is raised to 1 at least, so the width is never below 2 here.
    if (groups != 0 && !(groups & ~(BFG_PDF417 | BFG_MICRO_PDF417))) {
        if (isMeasured) return modules(0.5f);
        return MathUtils::truncate(2 * std::max(CalcSimilar1DModuleSize(1, 3), 1.0f));
    }
    return IsLinearFamily(groups) || !isMeasured ? 1 : modules(0.5f);
}

// Moves the line, looks at it and chooses the next move; true when the search is over.
bool SmallStepBoundAdjuster::TakeStep() {
    constexpr int kLeavingDistance = 2, kMaxExhaustedSteps = 25, kMaxExhaustedStepsFromOutside = 30;
    Search& search = mSearch;
    ++search.iterations;
    const bool hasMoved = ApplyMove();
    ClampIntoImage();
    // The line could not be turned or has shrunk to almost a point. If no usable line has been
    // kept, the probe returns to the input first, so that the finish does not work on the
    // degenerate one.
    if (!hasMoved || mProbe.GetRealLength() < 2) {
        if (mBest.score < 1 && mBestDataMatrix.dataMatrixScore < 1) PlaceProbe(search.input, mProbeWidth);
        FinishWithBestLine();
        return true;
    }
    // IsCycling comes second and also registers the line; RememberMove relies on the index that it
    // sets.
    if (HasLostItsWay() || IsCycling()) {
        FinishWithBestLine();
        return true;
    }

    const double wayFromInput = mProbe.GetMidPoint().DistanceTo(search.input.GetMidPoint());
    // Must precede the evaluation, which reads workingFlag. Whole pixels are compared, so the flag
    // needs a way of at least 3.
    if (MathUtils::truncate(wayFromInput) > kLeavingDistance) workingFlag = 1;
    EvaluateProbeLine(mProbe, search.edgeIndex);
    const NeighbourRecord& outer = mProbe.GetRecord(Probe::kOneOutside);
    search.firstHalfChanges = std::max(search.firstHalfChanges, outer.firstHalfChanges);
    search.secondHalfChanges = std::max(search.secondHalfChanges, outer.secondHalfChanges);
    // Happens once per search. Shifts in and out cancel in the sum, so what counts is the net way
    // out. A step of 20 becomes 4, one of 7 becomes 2.
    if (!search.hasPassedShiftCap && search.accumulatedShift >= search.shiftCap) {
        search.hasPassedShiftCap = true;
        search.step = search.step >= 10 ? search.step / 5 : 2;
    }

    // The order matters: the decision fills in the next move, the budgets may end the search, a
    // dark stretch may replace that move, and RememberMove records what is left.
    if (DecideNextMove()) return true;
    const int maxExhaustedSteps = search.hasBegunOutside ? kMaxExhaustedStepsFromOutside : kMaxExhaustedSteps;
    if (search.rotations > search.maxRotations || search.exhaustedSteps > maxExhaustedSteps ||
        search.iterations >= search.maxIterations) {
        FinishWithBestLine();
        return true;
    }
    if (LeaveDarkStretch()) return true;
    RememberMove();
    return false;
}

// False when the line is too short to be turned.
bool SmallStepBoundAdjuster::ApplyMove() {
    Search& search = mSearch;
    // Taking the request clears it, so a move is carried out once. If nothing new is decided, the
    // line stays in place and IsCycling notices.
    const MoveRequest move = std::exchange(search.next, MoveRequest());
    OV_LineSegment line;
    if (move.target) {
        line = *move.target;
        search.start = ToExact(line.GetStartPoint());
        search.end = ToExact(line.GetEndPoint());
    } else {
        // A shift of 3 out of the code leaves 3 pixels less outward and 3 more inward. A target
        // bypasses this count as well as the ones of ends outside of the image.
        search.inwardRoom += move.shift;
        search.outwardRoom -= move.shift;
        if (move.shift != 0) Translate(move.shift);
        // The shift comes first, so the turn is about the moved line.
        if (move.rotation != 0 && !Turn(move)) return false;
        line = {ToPixel(search.start), ToPixel(search.end)};
        search.startsOutside += !image->isValidPoint(line.GetStartPoint());
        search.endsOutside += !image->isValidPoint(line.GetEndPoint());
    }
    PlaceProbe(line, EndsAtFinderPattern(line) ? 1 : mProbeWidth);
    return true;
}

void SmallStepBoundAdjuster::PlaceProbe(const OV_LineSegment& line, int width) {
    mProbe.Reset(line.GetStartPoint(), line.GetEndPoint(), mSearch.sideCode, width, image, mUnit);
}

void SmallStepBoundAdjuster::Translate(int shift) {
    Search& search = mSearch;
    search.translation += shift;
    // Moves the base by the whole way since the last turn rather than the current line by one
    // step, so rounding errors do not pile up.
    OV_LineSegmentEnhanced moved = search.base;
    moved.TranslateBasedOnDirection(LSTD_LEFT, search.translation);
    const auto truncated = [](const OVPoint_<double>& point) {
        return OVPoint_<int>(MathUtils::truncate(point.x), MathUtils::truncate(point.y));
    };
    // If the pixel line did not change, the exact ends are moved instead, as below.
    if (moved.GetStartPoint() != truncated(search.start) || moved.GetEndPoint() != truncated(search.end)) {
        search.start = ToExact(moved.GetStartPoint());
        search.end = ToExact(moved.GetEndPoint());
        return;
    }
    // Too little for whole pixels: the fractions add up.
    const int axis = search.sideCode < 2 ? 1 : 0;
    // Both parts together are at right angles to the line: with slope 0.05, outward -1 and a shift
    // of 2, y changes by -2 and x by +0.1.
    const double across = search.outward * shift, along = across * search.slope;
    for (OVPoint_<double>* point : {&search.start, &search.end}) {
        (*point)[axis] += across;
        (*point)[1 - axis] -= along;
    }
}

// The moving end travels a chord of `rotation` pixels about the other end, or both do about the middle.
bool SmallStepBoundAdjuster::Turn(const MoveRequest& move) {
    Search& search = mSearch;
    // With both ends held there is nothing to turn, which is no failure: the line is simply looked
    // at again.
    if (!move.startMayMove && !move.endMayMove) return true;
    const bool isAboutMiddle = move.startMayMove && move.endMayMove;
    const OVPoint_<double> middle((search.start.x + search.end.x) / 2, (search.start.y + search.end.y) / 2);
    const OVPoint_<double> pivot = isAboutMiddle ? middle : move.startMayMove ? search.end : search.start;
    // Half the chord over the radius is the sine of half the angle, and the double-angle formulas
    // give the rest without trigonometric calls. A radius of 100 and a rotation of 10 give a sine
    // of about 0.0999 and a cosine of 0.995. The sign of the rotation survives in the sine and
    // sets the direction.
    const double half = 0.5 * move.rotation;
    const double radius = search.start.DistanceTo(search.end) * (isAboutMiddle ? 0.5 : 1);
    const double squaredRadius = radius * radius, squaredRest = squaredRadius - half * half;
    // Fails when the chord is as long as the diameter or longer, which includes a line of length
    // zero. This also keeps the divisions below from a zero radius.
    if (!(squaredRest > 0)) return false;

    const double sine = 2 * half * std::sqrt(squaredRest) / squaredRadius;
    const double cosine = (squaredRest - half * half) / squaredRadius;
    for (OVPoint_<double>* point : {&search.start, &search.end}) {
        const double x = point->x - pivot.x, y = point->y - pivot.y;
        *point = {pivot.x + x * cosine - y * sine, pivot.y + x * sine + y * cosine};
    }
    // Translations count from the turned line from here on; with the old base, the next shift
    // would undo the turn.
    search.translation = 0;
    search.base = {ToPixel(search.start), ToPixel(search.end)};
    return true;
}

// Beside a finder pattern a wide probe would take the pattern for more of the code.
bool SmallStepBoundAdjuster::EndsAtFinderPattern(const OV_LineSegment& line) const {
    if (edgeSet->GetGroups() != BFG_QR || mProbeWidth <= 1 || !edgeSet->codeArea) return false;
    for (int end = 0; end < 2; ++end) {
        // Edge n runs from corner n to corner n + 1, so edge 3 ends at corner 0. Corners whose
        // record has no module size are passed over.
        const int corner = (mSearch.edgeIndex + end) % 4;
        const FinderPatternRecord& finder = edgeSet->codeArea->finderPatterns[corner];
        const double distance = line.GetVertex(end).DistanceTo(finder.corners[corner]);
        if (finder.moduleSize > 0 && MathUtils::truncate(distance) < mProbeWidth) return true;
    }
    return false;
}

// A line that has left the image on one side comes back to one pixel from its border.
void SmallStepBoundAdjuster::ClampIntoImage() {
    const auto putBack = [this](auto isBeyond, OVPoint_<int> border) {
        OVPoint_<int> start = mProbe.GetStartPoint(), end = mProbe.GetEndPoint();
        for (int axis = 0; axis < 2; ++axis) {
            // Both ends must be beyond the same border; a line that merely crosses it is left
            // alone. The line put back runs parallel to the border, and at most one axis is
            // corrected per call. In an image 640 pixels wide, two ends at x 639 or more go to
            // 638. Only the probe changes, not the exact ends in mSearch.
            if (!isBeyond(start[axis], axis) || !isBeyond(end[axis], axis)) continue;
            start[axis] = end[axis] = border[axis];
            PlaceProbe({start, end}, mProbeWidth);
            ++mSearch.clamps;
            return;
        }
    };
    const OVPoint_<int> last(imageWidth - 1, imageHeight - 1);
    putBack([](int place, int) { return place <= 0; }, {1, 1});
    putBack([&](int place, int axis) { return place >= last[axis]; }, {last.x - 1, last.y - 1});
}

bool SmallStepBoundAdjuster::HasLostItsWay() const {
    constexpr int kMostOutside = 50, kMostClamps = 5;
    const Search& search = mSearch;
    if (search.startsOutside >= kMostOutside && search.endsOutside >= kMostOutside) return true;
    // The line may tilt until its extent across exceeds the one along by the slack. An input 200
    // long and 10 across allows 44. An input that is steep itself gets its own excess on top: 100
    // along and 130 across give 22 + 30 = 52.
    const int slack = MathUtils::truncate(std::max(0.22 * search.alongExtent, 3.0)) +
                      std::max(0, search.acrossExtent - search.alongExtent);
    const int axis = search.sideCode < 2 ? 1 : 0;
    const auto extent = [this](int i) { return std::abs(mProbe.GetStartPoint()[i] - mProbe.GetEndPoint()[i]); };
    return extent(1 - axis) + slack <= extent(axis) || search.clamps > kMostClamps;
}

bool SmallStepBoundAdjuster::IsCycling() {
    constexpr int kMostRevisits = 2;
    std::vector<VisitedLine>& visited = mSearch.visited;
    const OV_LineSegment& line = mProbe;
    const auto known =
        std::find_if(visited.begin(), visited.end(), [&](const VisitedLine& entry) { return entry.line == line; });
    // For a new line this is the current size, hence the place where push_back puts it. Two
    // returns to known lines without a new one between them end the search.
    mSearch.visitedIndex = static_cast<int>(known - visited.begin());
    if (known != visited.end()) return ++mSearch.revisits >= kMostRevisits;
    visited.push_back({line});
    mSearch.revisits = 0;
    return false;
}

// After a long way through something dark the search starts over before it, in smaller steps. True when it is over.
bool SmallStepBoundAdjuster::LeaveDarkStretch() {
    constexpr float kDark = 1.6f;
    constexpr int kLongStretch = 10;
    Search& search = mSearch;
    const NeighbourRecord& outer = mProbe.GetRecord(Probe::kOneOutside);
    DarkStretch& dark = search.dark;
    if (outer.firstHalfRatio + outer.secondHalfRatio <= kDark) {
        dark = DarkStretch();
        return false;
    }
    if (dark.length++ == 0) {
        dark.translation = search.translation;
        dark.start = search.previousLine;
    } else {
        // The previous move is the one that led to this line, because RememberMove has not run yet
        // in this step. The shift therefore covers the way since the first dark line.
        dark.shift += search.previous.shift;
    }
    // Both the count and the way must be exceeded. With shifts of 2 outward and a limit of 10
    // pixels, the eleventh dark line in a row, 20 pixels on, triggers the return.
    if (dark.length <= kLongStretch || dark.shift <= search.maxDarkShift) return false;
    if (mProbeWidth <= 1) {
        FinishWithBestLine();
        return true;
    }
    mProbeWidth /= 2;
    search.step = std::max(1, search.step / 2);
    // Discards the move just decided in favour of the line noted at the start of the stretch. A
    // probe that cannot be halved any more ends the search above.
    search.next = MoveRequest();
    search.next.target = dark.start;
    search.translation = dark.translation;
    return false;
}

void SmallStepBoundAdjuster::RememberMove() {
    constexpr int kLongRun = 8;
    Search& search = mSearch;
    const MoveRequest& next = search.next;
    if (next.rotation != 0) {
        ++search.rotations;
        // Turns by one pixel are noted at the line they start from, by the end that moves, so that
        // it can be told later which ones were tried there.
        if (std::abs(next.rotation) == 1) {
            search.visited[search.visitedIndex].pivots |= !next.endMayMove     ? kMovedStart
                                                          : !next.startMayMove ? kMovedEnd
                                                                               : kTurnedAboutMiddle;
        }
    }
    // Any move that does not go outward breaks the run. Starting from step 2 with a maximum of 10,
    // eight outward moves give 4 and eight more give 8; then 16 would be too large.
    search.outwardRun = next.shift > 0 ? search.outwardRun + 1 : 0;
    if (search.outwardRun >= kLongRun && 2 * search.step < search.maxStep) {
        search.step *= 2;
        search.outwardRun = 0;
    }
    search.previous = next;
    search.previousLine = mProbe;
    search.accumulatedShift += next.shift;
}

void SmallStepBoundAdjuster::WriteBack() {
    edgeSet->GetEdges()[mSearch.edgeIndex].SetVertices(mResult.GetStartPoint(), mResult.GetEndPoint());
    const int distance = std::max(1, MathUtils::truncate(0.3 * edgeSet->GetModuleSize()));
    float quality = 0;
    for (int k = 1; k <= 3; ++k) {
        const NeighbourRecord& record = mResult.GetRecord(mResult.GetRecordIndex(k * distance));
        quality = std::max(quality, 1 - 0.5f * (record.firstHalfRatio + record.secondHalfRatio));
    }
    EdgeBoundState& bound = edgeSet->GetEdgeBounds()[mSearch.edgeIndex];
    bound.score = mResult.score;
    bound.confidence = quality;
}

}  // namespace orvane::lvx
