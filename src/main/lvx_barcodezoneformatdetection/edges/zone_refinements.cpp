/*
 * Corrects a located zone where the symbol's own structure says more than the reported edges. A
 * MaxiCode zone is widened, turned to the angle with the best ink score and drawn in a little; a
 * QR zone gets its fourth corner from three finder patterns; a linear zone is cut down to the half
 * that classifies better, and its ends are searched again. The methods share the zone behind
 * mCodeArea and write to its edges directly, so InitQuad() has to follow before the zone is used
 * as a whole.
 */
#include <algorithm>
#include <cstdlib>

#include "main/lvx_barcodezoneformatdetection/code_area_bound_detector.h"
#include "main/lvx_barcodezoneformatdetection/edges/format_feature_bounds.h"
#include "pipeline/corner_measures.h"
#include "pipeline/geometry_helpers.h"
#include "platform/base/mathutils.h"

namespace orvane::lvx {
namespace {

// Ink near the ends of an edge: hexagons of a MaxiCode line up there when the edge lies along a row.
float MeasureEndsOfEdge(const OVMatrix& image, const OV_LineSegmentEnhanced& edge, int step) {
    constexpr float kCutOff = -0.66f;
    // The stretch is negative, so each copy keeps 0.34 of the edge: of 100 pixels, 34 at either
    // end are measured and the 32 in the middle are left out.
    OV_LineSegmentEnhanced first = edge, last = edge;
    first.StretchLength(LSPA_SECOND, kCutOff, LSLTM_FRACTION);
    last.StretchLength(LSPA_FIRST, kCutOff, LSLTM_FRACTION);
    return (CalcLineBandRatio(image, last, true, step) + CalcLineBandRatio(image, first, true, step)) / 2;
}

// The turn about the centre that brings the edges of a square zone onto the rows of a MaxiCode; 0 = none does clearly.
int FindRotationOfMaxiCode(const OVMatrix& image, const OV_Quad& quad, const int (&steps)[2]) {
    constexpr int kTurn = 5, kQuarter = 90;
    constexpr float kGood = 1.5f, kExcellent = 2;
    const OVPoint_<int> centre = quad.GetCentralPoint();
    float best = 0, worst = 4, upright = 0;
    int bestAngle = 0;
    for (int angle = 0; angle <= kQuarter; angle += kTurn) {
        float score = 0;
        bool isWhole = true;
        for (int i = 0; i < 4 && isWhole; ++i) {
            OV_LineSegmentEnhanced edge = quad.GetEdges()[i];
            edge.Rotate(centre, angle);
            // The end points of the four edges are the four corners, so one test per edge covers
            // the zone. An angle that puts a corner outside of the image changes neither best nor
            // worst.
            isWhole = image.isValidPoint(edge.GetEndPoint());
            if (isWhole) score += MeasureEndsOfEdge(image, edge, steps[i % 2]);
        }
        if (isWhole) {
            if (score > best) {
                best = score;
                bestAngle = angle;
            }
            worst = std::min(worst, score);
            if (angle == 0) upright = score;
            // An upright zone that scores above 1.5 is accepted without trying other angles: best
            // equals upright then, the gain below is 0 and so is the answer.
            if (angle == 0 && score > kGood) break;
        }
        if (score >= kExcellent) break;
    }

    constexpr int kNearlyDiagonal = 35;
    constexpr float kLeastSpread = 0.3f, kLeastScore = 1.2f, kGoodUpright = 1.1f;
    // An upright zone that is fairly good already has to be beaten by more. With upright at 1.15
    // the best must exceed 1.5; with upright at 0.9 it must exceed 1.2.
    const float leastGain = upright > kGoodUpright ? 0.35f : 0.3f;
    const bool isClear = best - worst > kLeastSpread && best > kLeastScore && best - upright > leastGain;
    // Accepts 15 to 75 degrees only: 10 is exactly 35 away from 45 and fails. Turns close to 0 or
    // 90 leave a square nearly as it was.
    return isClear && std::abs(bestAngle - kQuarter / 2) < kNearlyDiagonal ? bestAngle : 0;
}

}  // namespace

// The locator reports a MaxiCode by its bull's-eye: makes a zone of the whole symbol.
void CodeAreaBoundDetector::PrepareMaxiCodeBounds() {
    constexpr float kTooWide = 0.15f;
    LVX_CodeArea& area = *mCodeArea;
    const MaxiCodeInfo& maxiCode = area.maxiCode;
    int width = MathUtils::truncate(MeanLength(area.GetEdges(), 0)),
        height = MathUtils::truncate(MeanLength(area.GetEdges(), 1));
    const bool hasExtents = maxiCode.extentX > 0 && maxiCode.extentY > 0;
    if (hasExtents) {
        const auto [smaller, larger] = std::minmax(maxiCode.extentX, maxiCode.extentY);
        const bool isWide = width > height, isHigh = height > width;
        // The larger extent goes to the longer side: extents 20 and 30 on a zone of 50 by 40 give
        // width 30 and height 20. When the sides are equal, both take the smaller one.
        width = isWide ? larger : smaller;
        height = isHigh ? larger : smaller;
    } else if (maxiCode.ringScale > 0) {
        width = height = MathUtils::truncate(2 * maxiCode.ringScale);
    }
    // Edges 1 and 3 move by the first amount, edges 0 and 2 by the second. Answers whether all
    // corners were inside of the image after the move.
    const auto moveEdges = [&area](int direction, int alongFirstEdge, int alongSecondEdge) {
        for (int i = 0; i < 4; ++i) area.TranslateEdge(i, direction, i % 2 == 1 ? alongFirstEdge : alongSecondEdge);
        // Copied before InitQuad() cuts the zone, because the corners must be tested where the
        // move has put them.
        const OV_Quad moved(area.GetEdges());
        area.InitQuad();  // cuts the zone to the image
        return std::all_of(
            moved.GetVertices().begin(), moved.GetVertices().end(), [&area](const OVPoint_<int>& vertex) {
                return vertex.x >= 0 && vertex.y >= 0 && vertex.x < area.imageWidth && vertex.y < area.imageHeight;
            });
    };
    // When a corner leaves the image the method ends here, with the zone widened and cut, and no
    // turn is looked for.
    if (!moveEdges(QED_OUTWARD, std::max(width, 0), std::max(height, 0))) return;

    int steps[2] = {1, 1};
    if (hasExtents || maxiCode.ringScale > 0) {
        // The step grows with the symbol: a height of 80 gives 5. Below 16 the shift gives 0,
        // hence the lower limit of 1.
        steps[0] = std::max(1, height >> 4);
        steps[1] = std::max(1, width >> 4);
    }
    if (const int angle = FindRotationOfMaxiCode(*image, area, steps)) {
        const OVPoint_<int> centre = area.GetCentralPoint();
        for (OV_LineSegmentEnhanced& edge : area.GetEdges()) edge.Rotate(centre, angle);
        area.InitQuad();
    }
    // Takes back 0.15 of the way out, rounded: with a width of 40, edges 1 and 3 went out by 40
    // and return by 6.
    moveEdges(QED_INWARD, MathUtils::truncate(kTooWide * width + 0.5), MathUtils::truncate(kTooWide * height + 0.5));
    // Has to come last, as it works from the edges that the steps above move and turn.
    FindReferenceVertex(area.GetEdges(), edgeSet->sideCodes);
}

// Places the corner without finder pattern by the outer sides of the patterns beside it.
void CodeAreaBoundDetector::RefineQRByFinders() {
    constexpr int kGoodScore = 51, kLeastGoodPatterns = 3;
    constexpr float kMarginRatio = 0.1f;
    const FinderPatternRecord(&finders)[4] = mCodeArea->finderPatterns;
    const auto good = std::count_if(std::begin(finders), std::end(finders),
                                    [](const FinderPatternRecord& finder) { return finder.score >= kGoodScore; });
    if (good < kLeastGoodPatterns) return;

    // Corner k of a pattern, counted from the one that points into the symbol.
    const auto cornerOf = [&](int index, int k) {
        // The remainder lets callers pass missing + 1 and missing + 3 without wrapping them: for a
        // missing pattern 2 these are 3 and 5, which is pattern 1.
        const FinderPatternRecord& finder = finders[index % 4];
        return finder.corners[(finder.cornerIndex + k) & 3];
    };
    OVPoint_<int> corners[4];
    int missing = -1;
    for (int i = 0; i < 4; ++i) {
        if (finders[i].score > 0) {
            // Two corners on from the inner one is the opposite corner of the pattern, the outer
            // corner of the symbol.
            corners[i] = cornerOf(i, 2);
        } else {
            missing = i;
        }
    }
    // A fourth pattern with any score above 0 counts as present, even below kGoodScore, and the
    // zone stays as it is.
    if (missing < 0) return;
    // Both lines start at the outer corner of a neighbouring pattern and follow its outer side
    // towards the gap, so they meet in the missing corner.
    const OV_LineSegment sideAfter(cornerOf(missing + 1, 2), cornerOf(missing + 1, 1));
    const OV_LineSegment sideBefore(cornerOf(missing + 3, 2), cornerOf(missing + 3, 3));
    if (!CalcLinesIntersection(sideAfter, sideBefore, corners[missing], imageWidth, imageHeight, kMarginRatio)) return;

    // Edges 1 and 2 join corners 1, 2 and 3, so they share corner 2.
    for (int edgeIndex : {1, 2}) {
        OV_LineSegmentEnhanced& edge = mCodeArea->GetEdges()[edgeIndex];
        BdProbeLineWithNeighbour found(edge, edgeSet->sideCodes[edgeIndex], mSmallStepAdjuster->GetProbeWidth(), image,
                                       true);
        for (int index : {static_cast<int>(BdProbeLineWithNeighbour::kOneInside),
                          static_cast<int>(BdProbeLineWithNeighbour::kOneOutside), found.GetWidthIndex()}) {
            // Records must be marked before ComputeNeededRecords() runs.
            found.MarkNeeded(index);
        }
        found.ComputeNeededRecords();
        mSmallStepAdjuster->RefineQREdgeByFinders(edgeIndex, found, {corners[edgeIndex], corners[edgeIndex + 1]});
        edge.SetVertices(found.GetStartPoint(), found.GetEndPoint());
    }
    mCodeArea->InitQuad();
}

// Two linear codes above each other, or one beside print: takes the half that looks like a code, and its ends anew.
void CodeAreaBoundDetector::RefineLinearByHalves() {
    constexpr int kLeastModules = 20, kClearlyBetter = 11, kGoodScore = 165;
    LVX_CodeArea& area = *mCodeArea;
    if (IsVerified(1) && IsVerified(3)) return;
    OVQuadEdges& edges = area.GetEdges();
    const int height = MathUtils::truncate((edges[3].GetRealLength() + edges[1].GetRealLength()) * 0.5);
    // The limit of 1 avoids a division by zero and makes an unknown module size count as one
    // pixel. A height of 90 with modules of 4 gives 22.5 and goes on; 70 gives 17.5 and stops.
    if (height / std::max(area.moduleSize, 1.0f) < kLeastModules) return;

    OV_Quad halves[2];
    int confidences[2] = {};
    for (int i = 0; i < 2; ++i) {
        halves[i] = OV_Quad(area.GetVertices());
        // Edge 2 * i moves to the middle, so half 0 is the one beside edge 2 and half 1 the one
        // beside edge 0.
        halves[i].TranslateEdge(2 * i, QED_INWARD, MathUtils::truncate(height * 0.5));
        halves[i].InitQuad();
        LVX_CodeArea half(image->GetCols(), image->GetRows());
        half.SetVertices(halves[i].GetVertices());
        half.formats.groups = BFG_LINEAR;
        BarcodeFormatClassifier(image, &half, mBarcodeFormats, mTaskSetting).Classify(mCarried, mAllowedGroups);
        // A half that is not classified as linear keeps confidence 0.
        if (half.formats.IsFormat(BFG_LINEAR)) confidences[i] = half.formats.GetConfidence(BFG_LINEAR);
    }
    const int better = confidences[0] < confidences[1] ? 1 : 0;
    // Confidences of 60 and 70 leave the zone whole; 60 and 71 are enough to choose.
    if (confidences[better] - confidences[1 - better] < kClearlyBetter) return;

    // Must be copied before the zone takes the half's corners, since the last step may restore it.
    const OVQuadEdges before = edges;
    const OV_Quad& half = halves[better];
    area.SetVertices(half.GetVertices());
    const int width =
        MathUtils::truncate(half.GetEdges()[1].GetMidPoint().DistanceTo(half.GetEdges()[3].GetMidPoint()));
    bool hasChanged = false;
    for (int edgeIndex : {1, 3}) {
        const int opposite = 4 - edgeIndex;
        OV_LineSegmentEnhanced best;
        int bestScore = 0;
        // The search leaves its line in edges and its score in edgeBounds, where the next search
        // overwrites them, so the better result is kept aside. A tie keeps the earlier one.
        const auto searchFrom = [&](const OV_LineSegmentEnhanced& line) {
            mSmallStepAdjuster->SearchBoundLine(line, edgeIndex, mSteps[edgeIndex]);
            if (area.edgeBounds[edgeIndex].score <= bestScore) return;
            bestScore = area.edgeBounds[edgeIndex].score;
            best = edges[edgeIndex];
        };
        // Passes a copy because the search writes its result to this same edge.
        searchFrom(OV_LineSegmentEnhanced(edges[edgeIndex]));
        if (IsVerified(opposite)) {
            OV_LineSegmentEnhanced copy = half.GetEdges()[opposite];
            // A verified end shows the slant of the other one: it is moved across the half by its
            // width. Opposite edges run in contrary directions around a zone, hence the swap.
            copy.TranslateBasedOnDirection(half.IsClockwise() ? LSTD_RIGHT : LSTD_LEFT, width);
            copy.SwapVertices();
            searchFrom(copy);
        }
        if (bestScore >= kGoodScore) {
            edges[edgeIndex] = best;
            hasChanged = hasChanged || best.CalcAngleBetweenLines(before[edgeIndex], 180) > 1;
        } else {
            edges[edgeIndex] = half.GetEdges()[edgeIndex];
        }
    }
    // Unless a newly found end differs in angle by more than 1 from the old one, the choice of the
    // half is undone as well.
    if (!hasChanged) edges = before;
    area.InitQuad();
}

}  // namespace orvane::lvx
