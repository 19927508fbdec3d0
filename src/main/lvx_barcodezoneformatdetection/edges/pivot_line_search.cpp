/*
 * Improves edge lines of a barcode zone by holding one end still and shifting the other across the
 * edge. Each candidate is measured one line inside and one outside, and the largest difference in
 * ink wins. For linear codes this search is asked for only after the tests that accept the line
 * have failed; for QR codes its starting line comes from the finder patterns.
 */
#include <algorithm>
#include <cmath>

#include "main/lvx_barcodezoneformatdetection/edges/small_step_adjuster.h"
#include "pipeline/geometry_helpers.h"
#include "platform/base/mathutils.h"
#include "platform/base/ovlog.h"
#include "settings/mode_values.h"

namespace orvane::lvx {
namespace {

using Probe = BdProbeLineWithNeighbour;

// Has to run on a new probe before ContrastOf, which reads the first two of these records.
void MeasureBesideLine(Probe& probe) {
    for (int index :
         {static_cast<int>(Probe::kOneInside), static_cast<int>(Probe::kOneOutside), probe.GetWidthIndex()}) {
        probe.MarkNeeded(index);
    }
    probe.ComputeNeededRecords();
}

// Ink inside against ink outside; the second half counts `weight` times.
float ContrastOf(const Probe& probe, int weight) {
    // With weight 3, inner halves of 0.8 and 0.6 and outer halves of 0.2 and 0.1 give (0.6 - 0.1)
    // * 3 + 0.8 - 0.2 = 2.1.
    const NeighbourRecord &inner = probe.GetRecord(Probe::kOneInside), &outer = probe.GetRecord(Probe::kOneOutside);
    return (inner.secondHalfRatio - outer.secondHalfRatio) * weight + inner.firstHalfRatio - outer.firstHalfRatio;
}

// Puts a point that lies outside of the image on the border, along its line to the fixed point. False when that meets
// the border nowhere near the image.
bool ClipOnAxis(const OVPoint_<int>& fixed, OVPoint_<int>& point, int axis, const int (&sizes)[2]) {
    const int border = point[axis] < 0 ? 0 : sizes[axis] - 1;
    const OV_LineSegmentEnhanced line(fixed, point);
    bool exists = false;
    const float other = axis == 1 ? line.CalcX(border, &exists) : line.CalcY(border, &exists);
    // The negated comparison refuses a NaN as well.
    if (!exists || !(std::abs(other) < 2 * sizes[1 - axis])) return false;
    point[axis] = border;
    point[1 - axis] = MathUtils::truncate(other);
    return true;
}

}  // namespace

// Moves the other end across the edge, and answers the line with the best contrast.
Probe SmallStepBoundAdjuster::SearchPivotLine(const Probe& probe, int fixedEnd, uint32_t sideCode, int stepCount,
                                              int step, int weight) const {
    // The probe must be measured already, fixedEnd must be 0 or 1, and step at least 1, as the
    // loop advances by it.
    constexpr double kLeastClippedLength = 0.95;
    const OVPoint_<int> fixed = probe.GetVertex(fixedEnd), moving = probe.GetVertex(1 - fixedEnd);
    const double length = fixed.DistanceTo(moving);
    const int range = step * stepCount;
    const int axis = sideCode < 2 ? 1 : 0, sizes[2] = {imageWidth, imageHeight};

    const bool collectRuns = edgeSet->GetGroups() & BFG_DATAMATRIX;
    // The given line is the one to beat, so shift 0 is skipped below, and it stays on equal
    // contrast.
    float best = ContrastOf(probe, weight);
    Probe found = probe;
    for (int shift = -range; shift <= range; shift += step) {
        if (shift == 0) continue;
        OVPoint_<int> moved = moving;
        moved[axis] += shift;
        const bool isOutside = moved[axis] < 0 || moved[axis] >= sizes[axis];
        // A clipped line must keep 95% of the length, so 190 of 200 pixels.
        if (isOutside &&
            (!ClipOnAxis(fixed, moved, axis, sizes) || fixed.DistanceTo(moved) < kLeastClippedLength * length)) {
            continue;
        }
        // The start stays the start whichever end is fixed, so that the halves of all candidates
        // can be compared.
        const OV_LineSegmentEnhanced line =
            fixedEnd == 0 ? OV_LineSegmentEnhanced(fixed, moved) : OV_LineSegmentEnhanced(moved, fixed);
        Probe candidate(line, sideCode, 0, image, collectRuns);
        MeasureBesideLine(candidate);
        const float contrast = ContrastOf(candidate, weight);
        if (contrast <= best) continue;
        best = contrast;
        found = std::move(candidate);
    }
    return found;
}

// Inside of a linear or stacked code. Its bars may end at a line of print or at a frame.
bool SmallStepBoundAdjuster::CalNextIterInSideCodeBoundary_1D() {
    // Answers true once the line is accepted and false after storing the next line to try;
    // otherwise MoveOutOfCode decides.
    constexpr float kSolid = 1.6f, kFewChanges = 0.1f;
    constexpr int kPivotSteps = 8;
    if (mSearch.edgeIndex % 2 != 0 || edgeSet->IsFoundBy(LM_STATISTICS)) return MoveOutOfCode();

    const NeighbourRecord &inner = mProbe.GetRecord(Probe::kOneInside), &outer = mProbe.GetRecord(Probe::kOneOutside);
    if (inner.firstHalfRatio + inner.secondHalfRatio > kSolid &&
        outer.firstHalfRatio + outer.secondHalfRatio > kSolid) {
        AcceptLine(mProbe);
        OVLog::m_instance.WriteTextLog(9, "CalNextIterInSideCodeBoundary_1D: inWhiteRatio*10 (%d,%d)",
                                       static_cast<int>(inner.firstHalfRatio * 10),
                                       static_cast<int>(inner.secondHalfRatio * 10));
        return true;
    }
    // Compares the colour changes outside with the counts kept in mSearch: 2 against 30 give 0.07,
    // which is few. A kept count of 0 gives a share of 0 instead of a division by zero.
    const auto shareOf = [](int changes, int most) { return most < 1 ? 0.0f : static_cast<float>(changes) / most; };
    const float firstChanges = shareOf(outer.firstHalfChanges, mSearch.firstHalfChanges);
    const float secondChanges = shareOf(outer.secondHalfChanges, mSearch.secondHalfChanges);
    if (firstChanges < kFewChanges && secondChanges < kFewChanges) {
        AcceptLine(mProbe);
        OVLog::m_instance.WriteTextLog(9, "CalNextIterInSideCodeBoundary_1D: wbChangeRatio*10 (%d,%d)",
                                       static_cast<int>(firstChanges * 10), static_cast<int>(secondChanges * 10));
        return true;
    }
    // Without a fixed end there is nothing to pivot on, and -1 is no vertex.
    if (mProbe.fixedEnd == -1 || edgeSet->IsFoundBy(LM_SCAN_DIRECTLY)) return MoveOutOfCode();

    if (mProbe.score > kLeastScoreOfBest && mProbe.score >= mBest.score) KeepAsBest();
    mSearch.next = MoveRequest();
    mSearch.next.target = SearchPivotLine(mProbe, mProbe.fixedEnd, mSearch.sideCode, kPivotSteps, 1, 1);
    OVLog::m_instance.WriteTextLog(9, "CalNextIterInSideCodeBoundary_1D: fixedVertex %d", mProbe.fixedEnd);
    return false;
}

// Made for edges 1 and 2, which meet at corner 2, the one without finder pattern. The end that
// stays is edgeIndex - 1, the free one 2 - edgeIndex. `found` is replaced only at the very end, so
// each early return leaves it as it was.
void SmallStepBoundAdjuster::RefineQREdgeByFinders(int edgeIndex, Probe& found,
                                                   const OV_LineSegmentEnhanced& line) const {
    constexpr float kClearContrast = 0.25f, kMarginRatio = 0.1f;
    constexpr int kMostSteps = 15, kWeightOfFreeEnd = 3;
    const OVPoint_<int>& corner = line.GetStartPoint();
    const int distance = MathUtils::truncate(found.GetStartPoint().DistanceTo(corner));
    // Near means within a tenth of the line's length, 20 pixels for 200. A corner outside of the
    // image counts as near.
    const bool isNear = !image->isValidPoint(corner) || 10LL * distance <= MathUtils::truncate(line.GetRealLength());
    if (isNear && ContrastOf(found, 1) >= kClearContrast) return;

    const LVX_CodeArea& area = *edgeSet->codeArea;
    const auto centre = [&](int index) {
        const FinderPatternRecord& finder = area.finderPatterns[index % 4];
        return OVPoint_<int>(MathUtils::truncate(finder.centreX), MathUtils::truncate(finder.centreY));
    };
    // The direction comes from the two finder centres on the opposite side: 0 to 3 for edge 1, and
    // 1 to 0 for edge 2.
    OV_LineSegmentEnhanced guide(centre(edgeIndex + 3), centre(edgeIndex + 2));
    guide.TranslateToPoint(edgeIndex == 1 ? line.GetStartPoint() : line.GetEndPoint(), 2 - edgeIndex);
    // The symbol's corner without finder pattern may lie a little outside of the image.
    OVPoint_<int> ends[2];
    for (int end = 0; end < 2; ++end) {
        const OV_LineSegmentEnhanced& neighbour = area.GetEdges()[(edgeIndex + (end == 0 ? 3 : 1)) % 4];
        const bool isFreeEnd = end == 2 - edgeIndex;
        if (!CalcLinesIntersection(guide, neighbour, ends[end], imageWidth, imageHeight,
                                   isFreeEnd ? kMarginRatio : 0)) {
            return;
        }
    }

    const uint32_t sideCode = edgeSet->sideCodes[edgeIndex];
    Probe start({ends[0], ends[1]}, sideCode, 0, image, false);
    MeasureBesideLine(start);
    const float moduleSize = area.finderPatterns[edgeIndex == 1 ? 1 : 3].moduleSize;
    if (moduleSize > 0) {
        // For modules of 6 pixels and a line of 300, reach is 2, usualUnit 6 and unit 4. The step
        // is then 2, and 30 steps cover the same 60 pixels as 15 steps of 4 would. Unit and reach
        // are at least 1, which the loop of SearchPivotLine needs.
        const int reach = MathUtils::truncate(std::max(1.0f, moduleSize / 3 + 0.5f));
        const int usualUnit = std::max(1, MathUtils::truncate((start.GetRealLength() * 0.1 + 1) / 5));
        const int unit = MathUtils::truncate(0.7 * usualUnit + 0.5);
        const int steps = reach > unit ? kMostSteps : MathUtils::truncate(double{kMostSteps} * unit / reach + 0.5);
        start = SearchPivotLine(start, edgeIndex - 1, sideCode, steps, std::min(unit, reach), kWeightOfFreeEnd);
    }
    found = std::move(start);
}

// Modules of 4, 5 and 6 pixels average 5. With three finders present, corner 2 then gets a limit
// of 25 pixels and the other corners one of 5.
void SmallStepBoundAdjuster::InitQRCornerLimits() {
    constexpr int kFreeCorner = 2, kReachOfFreeCorner = 5;
    const FinderPatternRecord(&finders)[4] = edgeSet->codeArea->finderPatterns;
    float sum = 0;
    int measured = 0, present = 0;
    for (const FinderPatternRecord& finder : finders) {
        present += finder.score >= 0;
        if (finder.score < 0 || !(finder.moduleSize > 0)) continue;
        sum += finder.moduleSize;
        ++measured;
    }
    if (present == 0 || measured == 0) return;

    const int moduleSize = MathUtils::round(sum / measured);
    const auto limitOf = [&](int corner) {
        if (present == 3) return corner == kFreeCorner ? kReachOfFreeCorner * moduleSize : moduleSize;
        // -1 leaves the limit as it was, and so does an average that rounds to 0.
        return finders[corner].moduleSize > 0 ? moduleSize : -1;
    };
    const int startLimit = limitOf(mSearch.edgeIndex), endLimit = limitOf((mSearch.edgeIndex + 1) % 4);
    if (startLimit > 0) mSearch.startLimit = startLimit;
    if (endLimit > 0) mSearch.endLimit = endLimit;
}

}  // namespace orvane::lvx
