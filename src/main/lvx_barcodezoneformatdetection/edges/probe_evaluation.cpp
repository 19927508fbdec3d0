/*
 * Judges one probe line of a zone edge: whether it lies on the border of the code, outside or
 * inside of it, and how well it fits. EvaluateProbeLine gathers ink records from both sides,
 * derives a status, then a rotation and scores, and leaves all of them in the probe. Crossing
 * lines of a DataMatrix also go through a finder test. IsBoundLineByProbe and IsBoundLine run this
 * evaluation and turn its result into yes or no. bestInsideScore outlives the call, so the verdict
 * on a line can depend on lines judged before it.
 */
#include <algorithm>
#include <cmath>

#include "main/lvx_barcodezoneformatdetection/classifiers/datamatrix_edge_score.h"
#include "main/lvx_barcodezoneformatdetection/edges/bound_probe_line.h"
#include "main/lvx_barcodezoneformatdetection/edges/code_area_edge_set.h"
#include "main/lvx_barcodezoneformatdetection/edges/neighbour_line_tests.h"
#include "platform/base/mathutils.h"

namespace orvane::lvx {
namespace {

using Probe = BdProbeLineWithNeighbour;

// What lies just inside of a line.
struct InnerSide {
    bool isFirstHalfClear = true, isSecondHalfClear = true, isMostlyClear = true;
    int score = 0;
    int rotation = 0;  // towards the half with more ink
};

int RotationByInnerInk(float first, float second) {
    // Two well-inked halves within a factor of two count as even, although the 1.5 rule below
    // would turn the line: 0.5 and 0.3 give 0. Thin ink is judged by the ratio alone: 0.15 and
    // 0.05 give 1. Two empty halves give 0.
    constexpr float kEnoughInk = 0.2f;
    if (first > kEnoughInk && second > kEnoughInk && 2 * second > first && 2 * first > second) return 0;
    if (first > 1.5f * second) return 1;
    return second > 1.5f * first ? -1 : 0;
}

// Pixels inward to a second line, for formats whose border has light places all along; 0 = none.
int GetInnerDistance(uint32_t groups, float moduleSize) {
    // The groups are compared for equality, so a zone that may still hold several formats gets no
    // second line. A MaxiCode with modules of 4 pixels gives 6, and tiny modules give 3.
    if (groups == BFG_MAXICODE) return std::max(MathUtils::truncate(1.5f * moduleSize), 3);
    const int halfModule = MathUtils::truncate(moduleSize / 2);
    return (groups == BFG_PDF417 || groups == BFG_DATABAR) && halfModule >= 2 ? halfModule : 0;
}

// Looks at one or two lines and merges them with opposite leanings: ink counts by the darker line
// of each half, while a half is clear when it is clear on both lines. A light place under one line
// therefore does not make the border look empty.
InnerSide MeasureInnerSide(Probe& probe, uint32_t groups, float moduleSize) {
    constexpr float kClear = 0.1f, kMostlyClear = 0.2f;
    const float fullScoreInk = groups == BFG_LINEAR ? 0.6f : 0.4f;
    InnerSide side;
    float first = 0, second = 0;
    const auto measure = [&](int index) {
        const NeighbourRecord& record = probe.GetRecord(index);
        first = std::max(first, record.firstHalfRatio);
        second = std::max(second, record.secondHalfRatio);
        side.isFirstHalfClear = side.isFirstHalfClear && record.firstHalfRatio < kClear;
        side.isSecondHalfClear = side.isSecondHalfClear && record.secondHalfRatio < kClear;
        side.isMostlyClear =
            side.isMostlyClear && record.firstHalfInk + record.secondHalfInk < kMostlyClear * probe.GetPixelCount();
    };
    measure(Probe::kOneInside);
    if (const int distance = GetInnerDistance(groups, moduleSize)) measure(probe.GetRecordIndex(-distance));
    // The square punishes weak ink: with 0.3 in both halves a linear code gets a share of 0.5 and
    // a score of 25, other formats 0.75 and 56. Ink beyond the full-score level earns nothing
    // more.
    const float share = (first + second) / 2 / fullScoreInk;
    side.score = std::min(MathUtils::truncate(share * share * 100), 100);
    side.rotation = RotationByInnerInk(first, second);
    return side;
}

// The first row of modules of a MaxiCode reaches only here and there beyond the line.
bool HasInkOutsideMaxiCode(const NeighbourRecord& outer) {
    // Two halves of 0.13 each pass for ink outside by their sum of 0.26, though neither does
    // alone.
    return outer.firstHalfRatio > 0.15f || outer.secondHalfRatio > 0.15f ||
           outer.firstHalfRatio + outer.secondHalfRatio > 0.25f;
}

// The end of a crossing line that lies on the border already.
int FindFixedEnd(const NeighbourRecord& inner, const NeighbourRecord& outer) {
    // Answers 0 for the end at the first third, 1 for the end at the last third, -1 for neither.
    // An end is fixed when it is clear outside and inked inside: outer thirds of 0.05, 0.3 and 0.5
    // with 0.4 inside the first third give 0. If both ends qualify, the first one wins.
    constexpr float kClearThird = 0.15f, kClearEnd = 0.1f, kInkInside = 0.25f;
    if (std::min({outer.firstThirdRatio, outer.middleThirdRatio, outer.lastThirdRatio}) >= kClearThird) return -1;
    if (outer.firstThirdRatio < kClearEnd && inner.firstThirdRatio > kInkInside) return 0;
    return outer.lastThirdRatio < kClearEnd && inner.lastThirdRatio > kInkInside ? 1 : -1;
}

// Whether the lines inside of a timing edge are too dark for the edge's neighbours: it lies on something else.
bool IsBesideDarkLines(Probe& probe, float moduleSize) {
    const float length = probe.GetRealLength();
    // Long edges get a milder limit. Up to 15 modules it stays at 0.8; 30 modules give 0.8 - 15 /
    // 150 = 0.7, so the two halves must add up to more than 1.4. It falls no lower than 0.65.
    const int modulesBeyondUsual = MathUtils::truncate(length / std::max(1.0f, moduleSize)) - 15;
    const float darkShare = std::clamp(0.8f - modulesBeyondUsual / 150.0f, 0.65f, 0.8f);
    const auto isDark = [&](int line) {
        // Up to a module size of 3 the lines lie 1, 2 and 3 pixels inside, above that as many
        // modules.
        const int offset = moduleSize > 3 ? MathUtils::truncate(line * moduleSize) : line;
        const NeighbourRecord& record = probe.GetRecord(probe.GetRecordIndex(-offset));
        return record.firstHalfRatio + record.secondHalfRatio > 2 * darkShare;
    };
    const bool isFirstDark = isDark(1), isSecondDark = isDark(2);
    return isFirstDark == isSecondDark ? isFirstDark : isDark(3);  // two of three
}

// Out with the half that still has ink outside.
int ChooseRotation(const Probe& probe, int innerRotation, bool isAlongBars) {
    const NeighbourRecord &outer = probe.GetRecord(Probe::kOneOutside), &inner = probe.GetRecord(Probe::kOneInside);
    const float first = outer.firstHalfRatio, second = outer.secondHalfRatio;
    int rotation;
    // The added 0.08 keeps faint ink from turning the line: 0.1 against 0.05 stays below 0.155 and
    // leaves the choice to the inner side, while 0.3 against 0.1 exceeds 0.23 and gives 1.
    if (first > 1.5f * second + 0.08f) {
        rotation = 1;
    } else if (second > 1.5f * first + 0.08f) {
        rotation = -1;
    } else {
        return innerRotation;
    }
    // Along the bars the two sides may disagree. Then the colour changes decide: with 12 changes
    // inside and 5 outside the half that would move out, 6 > 5 and the inner rotation wins.
    if (rotation == innerRotation || innerRotation == 0 || !isAlongBars) return rotation;
    const int innerChanges = std::max(inner.firstHalfChanges, inner.secondHalfChanges);
    const int outerChanges = rotation == 1 ? outer.firstHalfChanges : outer.secondHalfChanges;
    return innerChanges / 2.0f > outerChanges ? innerRotation : rotation;
}

// 100 for a line without ink; uneven ink costs a little more.
int ScoreClearness(const NeighbourRecord& record) {
    // Halves of 0.25 and 0.125 give a clearness of 81 and a balance of 50, hence 0.1 * 40 + 0.9 *
    // 81, truncated to 76. The division is reached with a difference of at least 0.08, so the
    // larger half cannot be zero there.
    constexpr float kEven = 0.08f;
    const float first = record.firstHalfRatio, second = record.secondHalfRatio;
    const int clear = MathUtils::truncate(100 - 100 * (first + second) / 2);
    const float difference = std::abs(first - second);
    const int balance =
        difference < kEven ? 100 : MathUtils::truncate(100 - 100 * difference / std::max(first, second));
    return MathUtils::truncate(0.1 * MathUtils::truncate(balance / 100.0 * clear) + 0.9 * clear);
}

int ScoreOutside(Probe& probe, float moduleSize) {
    const int next = ScoreClearness(probe.GetRecord(Probe::kOneOutside));
    // Without a module size the second line lies 2 pixels out. The farther line weighs more, since
    // the nearest one may still catch the blurred rim of the border: 100 there and 80 next to the
    // line make 92.
    const int halfModule = moduleSize > 0 ? std::max(MathUtils::truncate(moduleSize / 2), 1) : 2;
    if (halfModule <= 1) return next;
    const int farther = ScoreClearness(probe.GetRecord(probe.GetRecordIndex(halfModule)));
    return MathUtils::truncate(0.6 * farther + 0.4 * next);
}

}  // namespace

void BdAdjusterBase::EvaluateProbeLine(Probe& probe, int edgeIndex) {
    const uint32_t groups = edgeSet->GetGroups();
    const float moduleSize = edgeSet->GetModuleSize();
    // These records are marked together and computed in one go, before anything below reads them.
    for (int index :
         {static_cast<int>(Probe::kOneInside), static_cast<int>(Probe::kOneOutside), probe.GetWidthIndex()}) {
        probe.MarkNeeded(index);
    }
    probe.ComputeNeededRecords();
    probe.rotation = 0;
    probe.fixedEnd = -1;

    const InnerSide inside = MeasureInnerSide(probe, groups, moduleSize);
    int sideScore = inside.score;
    OuterInk crossing;
    const bool isMaxiCode = groups == BFG_MAXICODE;
    // A MaxiCode with ink outside skips IsInsideCode, which would otherwise fill in crossing.
    // Resetting it afterwards makes the test of the halves the same on both ways.
    const bool isCrossing = (isMaxiCode && HasInkOutsideMaxiCode(probe.GetRecord(Probe::kOneOutside))) ||
                            IsInsideCode(probe, groups, &crossing);
    if (isMaxiCode) crossing = OuterInk();

    // One half that is empty on both sides is enough to doubt the line. It is then on the border
    // if the line itself is dark, as along a solid bar, and the share of ink on it replaces the
    // inner score: 85 of 100 pixels give 85.
    if ((inside.isFirstHalfClear && !crossing.firstHalf) || (inside.isSecondHalfClear && !crossing.secondHalf)) {
        probe.MarkNeeded(Probe::kOnLine);
        probe.ComputeNeededRecords();
        const int ink = probe.GetRecord(Probe::kOnLine).ink, count = probe.GetPixelCount();
        const double solidShare = moduleSize >= 3 ? 0.8 : 0.4;
        const bool isSolid = ink > solidShare * count;
        if (isSolid) sideScore = 100 * ink / count;
        probe.status = isSolid ? BLS_ON_BORDER : BLS_OUTSIDE;
    } else if (!isCrossing) {
        probe.status = inside.isMostlyClear ? BLS_OUTSIDE : BLS_ON_BORDER;
    } else {
        probe.fixedEnd = FindFixedEnd(probe.GetRecord(Probe::kOneInside), probe.GetRecord(Probe::kOneOutside));
        probe.status = groups == BFG_DATAMATRIX ? JudgeCrossingDataMatrixLine(probe, edgeIndex) : BLS_INSIDE;
    }

    // Rotation is chosen before the busy-line test below, so a line that becomes a border line
    // there keeps rotation 0.
    if (probe.status == BLS_ON_BORDER) {
        const bool isAlongBars = IsLinearFamily(groups) && edgeIndex % 2 == 0;
        probe.rotation = ChooseRotation(probe, inside.rotation, isAlongBars);
    }
    if (probe.status == BLS_INSIDE) {
        constexpr int kManyChanges = 40;
        const NeighbourRecord& outer = probe.GetRecord(Probe::kOneOutside);
        const int changes = outer.firstHalfChanges + outer.secondHalfChanges;
        // The first inside line needs more than 40 changes outside to be looked at, later ones 1.2
        // times the most remembered. After 45 has been stored, the next must exceed 54.
        if (bestInsideScore >= 0 ? changes > 1.2 * bestInsideScore : changes > kManyChanges) {
            if (IsOuterBusier(probe)) {
                probe.status = BLS_ON_BORDER;
            } else {
                bestInsideScore = changes;
            }
        }
    }

    // A line that crosses the code has ink inside wherever it lies; that makes it no better than its neighbours.
    if (probe.status == BLS_INSIDE && GetInnerDistance(groups, moduleSize) == 0) sideScore = 0;
    probe.sideScore = sideScore;
    probe.outerScore = ScoreOutside(probe, moduleSize);
    probe.score = probe.sideScore + probe.outerScore;
    // A negative value means not scored yet; JudgeCrossingDataMatrixLine may have done it already.
    // Other formats get 0, so that the sum in IsBoundLineByProbe is the plain score.
    if ((probe.status == BLS_ON_BORDER || probe.status == BLS_DATAMATRIX_FINDER) && probe.dataMatrixScore < 0) {
        if (groups == BFG_DATAMATRIX) {
            CalcDataMatrixEdgeScore(probe, edgeIndex, moduleSize, mLineScores);
        } else {
            probe.dataMatrixScore = 0;
        }
    }
}

// A line with ink beyond it may still lie on a finder edge, whose next modules reach out of the zone.
int BdAdjusterBase::JudgeCrossingDataMatrixLine(Probe& probe, int edgeIndex) const {
    constexpr int kFinderScore = 70;
    constexpr float kSmallestRatio = 0.8f;
    const float moduleSize = edgeSet->GetModuleSize();
    CalcDataMatrixEdgeScore(probe, edgeIndex, moduleSize, mLineScores);
    if (probe.dataMatrixScore > kFinderScore) {
        // Edge 1 must also keep its distance from edge 3: if that one is 100 pixels long, the
        // middles must lie more than 80 apart. A line too close goes on to the test for a timing
        // edge.
        if (edgeIndex != 1) return BLS_DATAMATRIX_FINDER;
        const OV_LineSegmentEnhanced& opposite = edgeSet->GetEdges()[3];
        const int distance = MathUtils::truncate(probe.GetMidPoint().DistanceTo(opposite.GetMidPoint()));
        if (distance > kSmallestRatio * MathUtils::truncate(opposite.GetRealLength())) return BLS_DATAMATRIX_FINDER;
    }
    // workingFlag is raised by the search once the line has moved away from its input, so a line
    // still near its start is not declared outside here.
    return workingFlag && IsDataMatrixTimingEdge(edgeIndex) && IsBesideDarkLines(probe, moduleSize) ? BLS_OUTSIDE
                                                                                                    : BLS_INSIDE;
}

bool BdAdjusterBase::IsBoundLineByProbe(Probe& probe, int edgeIndex, int* score) {
    // Both parts of the score reach 100 at most, so 171 demands at least 71 from each side.
    constexpr int kLeastScore = 171;
    EvaluateProbeLine(probe, edgeIndex);
    if (score) *score = probe.dataMatrixScore + probe.score;
    return probe.status == BLS_DATAMATRIX_FINDER ||
           (probe.status == BLS_ON_BORDER && probe.rotation == 0 && probe.score >= kLeastScore);
}

bool BdAdjusterBase::IsBoundLine(Probe& probe, int edgeIndex, int* score) {
    constexpr int kLeastDataMatrixScore = 66, kLeastScore = 51;
    if (edgeSet->GetGroups() != BFG_DATAMATRIX) return IsBoundLineByProbe(probe, edgeIndex, score);
    EvaluateProbeLine(probe, edgeIndex);
    // Scored again regardless of status, because EvaluateProbeLine leaves inside and outside lines
    // of other kinds without a DataMatrix score. A good score can then accept a line whatever its
    // status.
    CalcDataMatrixEdgeScore(probe, edgeIndex, edgeSet->GetModuleSize(), mLineScores);
    if (score) *score = probe.dataMatrixScore + probe.score;
    return (probe.dataMatrixScore >= kLeastDataMatrixScore && probe.score >= kLeastScore) ||
           probe.status == BLS_DATAMATRIX_FINDER || (probe.status == BLS_ON_BORDER && probe.rotation == 0);
}

}  // namespace orvane::lvx
