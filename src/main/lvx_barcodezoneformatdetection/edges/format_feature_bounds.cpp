/*
 * Corrects the edges of a zone with what its barcode format tells about its shape.
 * AdjustBoundsByBarcodeFormatFeature takes one way per format: GS1 DataBar ends go to a fixed
 * number of modules from the finders, QR is left to RefineQRByFinders, and a misplaced Aztec edge
 * is mirrored from the opposite one. ShrinkDataBarEdge cuts an edge back to the symbol by
 * comparing the ink of its halves; it prepares lines for the edge search in PlaceDataBarEdges and
 * shortens the edges in StretchBdForBetterAdjust_DataBar. Edges are changed in place in mCodeArea,
 * so a method that still needs the former ones copies them first.
 */
#include "main/lvx_barcodezoneformatdetection/edges/format_feature_bounds.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <vector>

#include "main/lvx_barcodezoneformatdetection/code_area_bound_detector.h"
#include "main/lvx_barcodezoneformatdetection/edges/bound_judge.h"
#include "oned/rows/run_profile_helpers.h"
#include "pipeline/function_log.h"
#include "platform/base/mathutils.h"
#include "platform/imaging/ink.h"
#include "platform/imaging/probe_line.h"

namespace orvane::lvx {
namespace {

// Where an end edge of a GS1 DataBar symbol lies beyond its finder patterns, modules.
constexpr int kModulesBeyondFinder = 20;

// Sets the line to the inked stretch between two points.
void TrimLineToRuns(OV_LineSegmentEnhanced& line, OVPoint_<int> start, OVPoint_<int> end, const OVMatrix& image) {
    const OV_BinaryImageProbeLine scan({&image, start, end, {.firstColour = kInk}}, 0);
    const std::vector<SegmentInfo>& runs = scan.GetSegmentInfoVector();
    // With one run or none there is nothing to trim, and the points are taken as given.
    if (runs.size() > 1) {
        start = {runs.front().startX, runs.front().startY};
        // The new end is the first paper pixel behind the last bar.
        if (runs.back().colour == kPaper) end = {runs.back().startX, runs.back().startY};
    }
    line.SetVertices(start, end);
}

// Ink on the two halves of a line.
struct HalvesInk {
    float ratios[2] = {};
    bool isSpread[2] = {};  // over the whole half
};

// The bare half, which lies beyond the symbol; -1 = neither.
int FindBareHalf(const HalvesInk& ink, bool isAcrossBars) {
    constexpr float kBare = 0.05f, kInked = 0.18f;
    // Across the bars the halves must differ more clearly: 0.33 against 0.37 settles it along the
    // bars, but not across them, where 0.2 against 0.5 would.
    const float sparse = isAcrossBars ? 0.3f : 0.35f, dense = isAcrossBars ? 0.4f : 0.35f;
    for (int half = 0; half < 2; ++half) {
        const float own = ink.ratios[half], other = ink.ratios[1 - half];
        // Almost no ink on one side needs less on the other, and here the spread doesn't matter.
        if (own < kBare && other > kInked) return half;
        // Thin ink spread over the whole half may still be bars of the symbol, so such a half
        // isn't cut off.
        if (own < sparse && other > dense && !(isAcrossBars && ink.isSpread[half])) return half;
    }
    return -1;
}

bool CanBeMeasured(const OV_LineSegmentEnhanced& line, const OVMatrix& image) {
    constexpr float kShortest = 4;
    return line.GetRealLength() > kShortest && !line.IsOutOfBounds(image.GetCols(), image.GetRows());
}

// How far the ends of an Aztec zone's edge lie from the middle of the bull's-eye, across the edge, in modules.
struct EdgeDistances {
    float atStart = 0, atEnd = 0;
    // The worse end counts, so an edge that is merely tilted shows up as well.
    float DifferenceFrom(float distance) const {
        return std::max(std::abs(atStart - distance), std::abs(atEnd - distance));
    }
};

EdgeDistances MeasureFromBullseye(const OV_LineSegmentEnhanced& edge, const AztecInfo& bullseye, int edgeIndex) {
    // The mean of the two sides of the bull's-eye that run along the edge.
    const OVQuadPoints& square = bullseye.corners;
    const int a = edgeIndex, b = (a + 1) % 4, c = (a + 2) % 4, d = (a + 3) % 4;
    // Both differences point along the edge, so their sum is twice the mean side. The cross
    // product below grows by the same factor, and the division cancels it.
    const double alongX = double(square[b].x) - square[a].x + square[c].x - square[d].x;
    const double alongY = double(square[b].y) - square[a].y + square[c].y - square[d].y;
    const double unit = std::hypot(alongX, alongY) * bullseye.moduleSize;
    const auto distanceTo = [&](const OVPoint_<int>& point) {
        // The cross product with the side, divided by the side's length, is the distance across
        // it. For a side sum of (80, 0), modules of 4 pixels and a point 40 above the centre, 3200
        // / 320 gives 10 modules.
        const double across = alongX * (point.y - bullseye.centreY) - alongY * (point.x - bullseye.centreX);
        return unit > 0 ? static_cast<float>(std::abs(across) / unit) : 0;
    };
    return {distanceTo(edge.GetStartPoint()), distanceTo(edge.GetEndPoint())};
}

// Lines that lead through the half's middle from the zone's inside to some modules beyond the edge.
float MeasureBeyondEnd(const OV_LineSegmentEnhanced& half, const OV_LineSegmentEnhanced& opposite, float reach,
                       const OVMatrix& image) {
    // The way starts at the opposite edge to take over the zone's slant; the ink is measured from
    // the half's middle on.
    OV_LineSegmentEnhanced way(opposite.GetMidPoint(), half.GetMidPoint());
    way.StretchLength(LSPA_SECOND, reach, LSLTM_PIXELS);
    return CalcLineBandRatio(image, {half.GetMidPoint(), way.GetEndPoint()}, true, 1);
}

}  // namespace

// `halves` is optional and is written only for a ratio above 0, so callers set it to zero
// beforehand.
float CalcLineBandRatio(const OVMatrix& image, const OV_LineSegmentEnhanced& line, bool isBand, int step,
                        float halves[2]) {
    OV_LineSegmentEnhanced best;
    const float ratio = SampleAlongLineBand(image, line, kInk, isBand ? 1 : 0, step, &best);
    if (!halves || !(ratio > 0)) return ratio;
    std::vector<OVPoint_<int>> pixels;
    // The halves are counted on the single line handed back in `best`, even when a band was
    // sampled.
    best.Pixelate(pixels);
    const int half = static_cast<int>(pixels.size()) / 2;
    int ink[2] = {};
    for (int i = 0; i < static_cast<int>(pixels.size()); ++i) {
        ink[i > half] += image.ptr(pixels[i].y)[pixels[i].x] == kInk;
    }
    // A line of one pixel has a half of 0, hence the lower limit on the divisor.
    for (int i = 0; i < 2; ++i) halves[i] = static_cast<float>(ink[i]) / std::max(half, 1);
    return ratio;
}

void CentreOnBullseye(LVX_CodeArea& area) {
    constexpr float kLargestDifference = 1.5f;  // modules; perspective takes up to one
    const AztecInfo& bullseye = area.aztec;
    // Without a module size the distances would have no unit.
    if (!(bullseye.moduleSize > 0)) return;
    OVQuadEdges& edges = area.GetEdges();
    EdgeDistances distances[4];
    std::vector<float> all;
    for (int i = 0; i < 4; ++i) {
        distances[i] = MeasureFromBullseye(edges[i], bullseye, i);
        all.insert(all.end(), {distances[i].atStart, distances[i].atEnd});
    }
    std::sort(all.begin(), all.end());
    // The fifth of eight sorted values. One misplaced edge adds just two of them and can't shift
    // it: with 6, 6 and six times 10 it is 10, and the edge at 6 is off by 4 modules.
    const float halfSide = all[all.size() / 2];
    const auto isMisplaced = [&](int i) { return distances[i].DifferenceFrom(halfSide) > kLargestDifference; };
    // Mirrors a point through the centre. Opposite edges run in opposite directions, so the start
    // of one lands at the start of the other.
    const auto beyondMiddle = [&](const OVPoint_<int>& point) {
        return OVPoint_<int>(MathUtils::round(2 * bullseye.centreX - static_cast<float>(point.x)),
                             MathUtils::round(2 * bullseye.centreY - static_cast<float>(point.y)));
    };
    for (int i = 0; i < 4; ++i) {
        const int opposite = (i + 2) % 4;
        // When both edges of a pair are off, neither can be the model and both stay. The distances
        // date from before the first move, so the order of the edges doesn't matter.
        if (!isMisplaced(i) || isMisplaced(opposite)) continue;
        edges[i].SetVertices(beyondMiddle(edges[opposite].GetStartPoint()),
                             beyondMiddle(edges[opposite].GetEndPoint()));
    }
    area.InitQuad();
}

void CodeAreaBoundDetector::AdjustBoundsByBarcodeFormatFeature(const OVQuadEdges* edgesAtPassStart) {
    const FunctionLog log(5, "AdjustBoundsByBarcodeFormatFeature");
    // Without the edges from the start of the pass, DataBar edges aren't placed and the other
    // formats are tried.
    if (edgesAtPassStart && mCodeArea->formats.IsFormat(BFG_DATABAR)) {
        PlaceDataBarEdges(*edgesAtPassStart);
        if (mCodeArea->dataBar.stacked && mCodeArea->allowEdgeExtension) ReachStackedRows();
    } else if (mCodeArea->formats.IsFormat(BFG_QR)) {
        RefineQRByFinders();
    } else if (mCodeArea->formats.IsFormat(BFG_AZTEC)) {
        CentreOnBullseye(*mCodeArea);
    }
}

void CodeAreaBoundDetector::PlaceDataBarEdges(const OVQuadEdges& edgesAtPassStart) {
    constexpr float kFitting = 5;
    LVX_CodeArea& area = *mCodeArea;
    const float moduleSize = area.moduleSize;
    // Needs a module size to turn modules into pixels, and one of the two layout flags.
    if (!(moduleSize > 0) || !(area.dataBar.layoutFlags[1] || area.dataBar.layoutFlags[3])) return;
    DataBarClearance clearance = MeasureDataBarEdgeClearance(area);
    bool hasMoved = false;
    for (int edgeIndex : {1, 3}) {
        const DataBarEdgeClearance& edge = clearance.Of(edgeIndex);
        // Positive is outward, negative inward. With modules of 3 pixels the target is 60: a
        // distance of 40 moves the edge 20 out, one of 75 moves it 15 in.
        const float missing = kModulesBeyondFinder * moduleSize - edge.distance;
        if (edge.status == DataBarEdgeClearance::kTooNear || edge.status == DataBarEdgeClearance::kTooFar) {
            area.TranslateEdge(edgeIndex, QED_OUTWARD, MathUtils::truncate(missing));
            area.edgeBounds[edgeIndex].status = 1;
            hasMoved = true;
        } else if (edge.status == DataBarEdgeClearance::kFitting && std::abs(missing) < kFitting) {
            // An edge within 5 pixels of its place stays, but gets the same status as a moved one.
            area.edgeBounds[edgeIndex].status = 1;
        }
    }
    // The long edges are searched again only when an end has moved.
    if (!hasMoved) return;

    // Kept to measure how far the long edges shift in the searches below.
    const OVQuadEdges before = area.GetEdges();
    area.InitQuad();
    const int reach = MathUtils::truncate(3 * moduleSize);
    bool hasShifted = false;
    const auto searchFrom = [&](int edgeIndex, const OV_LineSegmentEnhanced& line, int& score) {
        OV_LineSegmentEnhanced start;
        // The search starts from the part of the line that lies on the symbol. VerifyEdge must
        // follow it, as it scores the edge just searched.
        ShrinkDataBarEdge(line, area.GetEdges()[(edgeIndex + 2) % 4], start, true);
        mSmallStepAdjuster->SearchBoundLine(start, edgeIndex, 1, reach);
        return mSmallStepAdjuster->VerifyEdge(edgeIndex, &score);
    };
    for (int edgeIndex : {0, 2}) {
        int score = 0, scoreFromPassStart = 0;
        OV_LineSegmentEnhanced& edge = area.GetEdges()[edgeIndex];
        const bool isVerified = searchFrom(edgeIndex, OV_LineSegmentEnhanced(edge), score);
        // Set aside, because the second search works on the same edge.
        const OV_LineSegmentEnhanced found = edge;
        edge = edgesAtPassStart[edgeIndex];
        area.InitQuad();
        const bool isOtherVerified = searchFrom(edgeIndex, edgesAtPassStart[edgeIndex], scoreFromPassStart);
        // The line found from the pass start wins a tie, and it also stays when neither is
        // verified.
        const bool isFirstBetter = isVerified && (!isOtherVerified || score > scoreFromPassStart);
        if (isFirstBetter) edge = found;
        area.InitQuad();
        // A shift is looked for only where the line from the pass start was kept, and one is
        // enough.
        if (isFirstBetter || hasShifted) continue;
        const double way = before[edgeIndex].GetMidPoint().DistanceTo(edge.GetMidPoint());
        hasShifted = MathUtils::truncate(way) > 3 * moduleSize;
    }
    // The ends are searched last, on the quad that the new long edges make up.
    for (int edgeIndex : {1, 3}) {
        mSmallStepAdjuster->SearchBoundLine(area.GetEdges()[edgeIndex], edgeIndex, 1, reach);
        area.InitQuad();
    }
    // A long edge that moved by more than three modules changes what the zone covers, so the
    // format is determined again.
    if (hasShifted) ClassifyBarcodeFormat();
}

// Out to the finder patterns that the classifier saw beyond the long edges.
void CodeAreaBoundDetector::ReachStackedRows() {
    const CodeAreaGroupInfo& dataBar = mCodeArea->dataBar;
    const auto reach = [this](int edgeIndex, const DataBarFinderRecord& finder) {
        OV_LineSegmentEnhanced& edge = mCodeArea->GetEdges()[edgeIndex];
        const OVPoint_<int> middle = OV_LineSegmentEnhanced(finder.start, finder.end).GetMidPoint();
        const int distance = MathUtils::truncate(std::abs(edge.CalcDistanceToPoint(middle)));
        // Left of an edge is outside the zone. A finder inside it, or no more than two modules
        // beyond the edge, causes no move: with modules of 3 pixels that is up to 6.
        if (edge.CalcPointPositionStatus(middle) != LSTD_LEFT || distance <= 2 * mCodeArea->moduleSize) return;
        edge.TranslateBasedOnDirection(LSTD_LEFT, distance);
    };
    // Row B lies beyond edge 0 and row A beyond edge 2.
    if (dataBar.rowBFound) reach(0, dataBar.rowBFinder);
    if (dataBar.rowAFound) reach(2, dataBar.rowAFinder);
    mCodeArea->InitQuad();
}

// Shortens edges that overhang the symbol, so that extensions begin on it.
CodeAreaBoundDetector::EdgeFlags CodeAreaBoundDetector::StretchBdForBetterAdjust_DataBar() {
    LVX_CodeArea& area = *mCodeArea;
    if (AllowLogging(9, LOG_MODE_TEXT)) {
        OVLog::m_instance.WriteTextLog(9, "Before StretchBdForBetterAdjust_DataBar %s", area.ToText().c_str());
    }
    OVQuadEdges& edges = area.GetEdges();
    // The loop overwrites the edges; the loss at each end is worked out from this copy.
    const OVQuadEdges before = edges;
    EdgeFlags shortened;
    for (int i = 0; i < 4; ++i) {
        const int opposite = (i + 2) % 4;
        // Once edge 1 has been shortened, edge 3 isn't measured and takes over the loss below.
        if (i % 2 == 1 && shortened.isSet[opposite]) continue;
        OV_LineSegmentEnhanced shrunk;
        // Even edges cross the bars. Edges shortened earlier in the loop serve as the opposite of
        // later ones.
        shortened.isSet[i] = ShrinkDataBarEdge(edges[i], edges[opposite], shrunk, i % 2 == 0);
        edges[i] = shrunk;
    }

    // The other end loses as much on each side.
    if (shortened.isSet[1] || shortened.isSet[3]) {
        const int source = shortened.isSet[1] ? 1 : 3, other = 4 - source;
        const int least = MathUtils::truncate(std::max(0.1f * edges[other].GetRealLength(), 3.0f));
        for (int end = 0; end < 2; ++end) {
            const int loss =
                MathUtils::truncate(before[source].GetVertex(end).DistanceTo(edges[source].GetVertex(end)));
            // The cut must leave more than a tenth of the edge, and more than 3 pixels: an edge of
            // 80 can lose 30, but not 75, since 5 isn't above 8.
            if (loss <= 0 || edges[other].GetRealLength() - loss <= least) continue;
            // The two edges run in opposite directions, so a loss at the start of one is taken
            // from the end of the other.
            edges[other].StretchLength(end == 0 ? LSPA_SECOND : LSPA_FIRST, -loss, LSLTM_PIXELS);
            shortened.isSet[other] = true;
        }
    }
    OVLog::m_instance.WriteTextLog(
        9, "After StretchBdForBetterAdjust_DataBar (%d_%d,%d_%d)(%d_%d,%d_%d)(%d_%d,%d_%d)(%d_%d,%d_%d)",
        edges[0].GetStartPoint().x, edges[0].GetStartPoint().y, edges[0].GetEndPoint().x, edges[0].GetEndPoint().y,
        edges[1].GetStartPoint().x, edges[1].GetStartPoint().y, edges[1].GetEndPoint().x, edges[1].GetEndPoint().y,
        edges[2].GetStartPoint().x, edges[2].GetStartPoint().y, edges[2].GetEndPoint().x, edges[2].GetEndPoint().y,
        edges[3].GetStartPoint().x, edges[3].GetStartPoint().y, edges[3].GetEndPoint().x, edges[3].GetEndPoint().y);
    return shortened;
}

// Halves the edge again and again, and cuts off the halves that lie beyond the symbol.
bool CodeAreaBoundDetector::ShrinkDataBarEdge(const OV_LineSegmentEnhanced& edge,
                                              const OV_LineSegmentEnhanced& opposite, OV_LineSegmentEnhanced& out,
                                              bool isAcrossBars) const {
    constexpr int kMostCuts = 10, kLongEdge = 48, kPartOfLongEdge = 16, kShortStep = 3;
    constexpr int kLeastModulesAcrossBars = 15, kLeastModulesAlongBars = 5, kModulesBeyondEnd = 15;
    // Set first, so that `out` is usable when nothing is cut off and the result is false.
    out = edge;
    const int length = MathUtils::truncate(edge.GetRealLength() + 0.5);
    // How far beside the edge the ink is measured across the bars: 3 pixels for an edge of 47, 10
    // for one of 160.
    const int step = length < kLongEdge ? kShortStep : length / kPartOfLongEdge;
    const float moduleSize = std::max(mCodeArea->moduleSize, 1.0f);
    const float shortest = (isAcrossBars ? kLeastModulesAcrossBars : kLeastModulesAlongBars) * moduleSize;

    // The halves of the stretch in question, and those of the opposite edge.
    OV_LineSegmentEnhanced halves[2] = {edge, edge};
    // Turned round, so that both run in the direction of the edge.
    OV_LineSegmentEnhanced far[2] = {{opposite.GetEndPoint(), opposite.GetStartPoint()},
                                     {opposite.GetEndPoint(), opposite.GetStartPoint()}};
    constexpr int kMovedEnd[2] = {LSPA_SECOND, LSPA_FIRST};
    int previous = -1;
    // With modules of 1 pixel, take an edge of 100 across the bars whose symbol ends at 60. The
    // first round finds the second half bare and puts the end at 50 or just before. The next
    // splits 50 to 100, finds 75 to 100 bare and moves the end out to 75, which trimming brings to
    // 60. Then the halves would be shorter than 15, and the loop stops.
    for (int cut = 0; cut < kMostCuts; ++cut) {
        for (int i = 0; i < 2; ++i) halves[i].StretchLength(kMovedEnd[i], -0.5, LSLTM_FRACTION);
        if (halves[0].GetRealLength() < shortest || halves[1].GetRealLength() < shortest) break;

        int bare = -1, offset = 0;
        OV_LineSegmentEnhanced measured[2] = {halves[0], halves[1]};
        HalvesInk ink;
        if (isAcrossBars) {
            for (int sideways : {step, -step}) {
                // A half that is too short or leaves the image ends the search, with the cuts of
                // earlier rounds kept.
                if (!CanBeMeasured(halves[0], *image) || !CanBeMeasured(halves[1], *image)) return previous >= 0;
                for (int i = 0; i < 2; ++i) {
                    measured[i] = halves[i];
                    measured[i].TranslateBasedOnDirection(LSTD_LEFT, sideways);
                    float quarters[2] = {};
                    ink.ratios[i] = CalcLineBandRatio(*image, measured[i], true, 1, quarters);
                    // Three quarters of the ink in one quarter of the line suggest that the symbol
                    // ends there: 0.4 and 0.1 give 0.8, while 0.3 and 0.2 give 0.6 and count as
                    // spread. Without ink, 0 / 0 compares false, so the half isn't spread.
                    ink.isSpread[i] = std::max(quarters[0], quarters[1]) / (quarters[0] + quarters[1]) < 0.75f;
                }
                offset = sideways;
                bare = FindBareHalf(ink, true);
                // The first side of the edge that shows a bare half decides, and `offset` keeps
                // that side for the trimming.
                if (bare >= 0) break;
            }
        } else {
            for (int i = 0; i < 2; ++i) {
                far[i].StretchLength(kMovedEnd[i], -0.5, LSLTM_FRACTION);
                ink.ratios[i] = MeasureBeyondEnd(halves[i], far[i], kModulesBeyondEnd * moduleSize, *image);
            }
            bare = FindBareHalf(ink, false);
        }
        // Later rounds look inside the bare half, where the part farther from the symbol should be
        // the barer one. Anything else ends the search.
        if (bare < 0 || bare == 1 - previous) break;
        previous = bare;

        if (isAcrossBars) {
            // Trimming has to read the line that was measured, so the edge is moved there and back
            // again.
            out.TranslateBasedOnDirection(LSTD_LEFT, offset);
            if (bare == 0) {
                TrimLineToRuns(out, measured[1].GetStartPoint(), out.GetEndPoint(), *image);
            } else {
                TrimLineToRuns(out, out.GetStartPoint(), measured[0].GetEndPoint(), *image);
            }
            out.TranslateBasedOnDirection(LSTD_LEFT, -offset);
        } else if (bare == 0) {
            out.SetStartPoint(halves[1].GetStartPoint());
        } else {
            out.SetEndPoint(halves[0].GetEndPoint());
        }
        // The next round splits the bare half, as the symbol may still reach into it.
        halves[1 - bare] = halves[bare];
    }
    return previous >= 0;
}

}  // namespace orvane::lvx
