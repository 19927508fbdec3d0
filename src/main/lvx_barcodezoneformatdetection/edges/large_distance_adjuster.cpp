/*
 * Moves the edges of a code zone outwards where the code goes on beyond them. ClassifyEdges sorts
 * the edges into those to extend and those to keep, and the lengths of the kept ones limit how far
 * the others may go. ExtendEdge measures along probe lines how far the code continues, shifts the
 * edge there and lets the inherited search settle it in the shared edge set. TrimExtendedEdges
 * then walks back inwards to the first solid line. ResetLines must run before ClassifyEdges, which
 * appends to the lists cleared there, and SetMaxExtension after it.
 */
#include "main/lvx_barcodezoneformatdetection/edges/large_distance_adjuster.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <iterator>

#include "main/lvx_barcodezoneformatdetection/edges/bound_judge.h"
#include "main/lvx_barcodezoneformatdetection/edges/extension_context.h"
#include "main/lvx_barcodezoneformatdetection/edges/extension_rules.h"
#include "pipeline/geometry_helpers.h"
#include "platform/base/mathutils.h"
#include "platform/base/ovlinesegmentalgorithm.h"
#include "platform/base/ovlog.h"
#include "platform/imaging/ink.h"
#include "platform/imaging/probe_line.h"
#include "settings/mode_values.h"

namespace orvane::lvx {
namespace {

constexpr int kSearchStep = 2;
// In pixels. A shorter reach counts as not found, which opens the way to the fallbacks in
// MeasureReach.
constexpr int kLeastReach = 3;

// Turns a line about its middle until it is parallel to the other.
void TurnParallel(OV_LineSegmentEnhanced& line, const OV_LineSegmentEnhanced& other) {
    // The angle within 360 degrees gives the direction and the one within 90 the amount, so that
    // the line takes the shorter way round and may end up pointing against the other. A turn of
    // 100 becomes -80, one of 350 becomes -10, one of 190 becomes 10.
    const int turn = line.CalcAngleBetweenLines(other, 360);
    const int size = line.CalcAngleBetweenLines(other, 90);
    const bool isCounterClockwise = turn > 270 || (turn > 90 && turn < 180);
    line.Rotate(LSPA_MIDDLE, isCounterClockwise ? -size : size);
}

// Within a code, in pixels; 0 or less without a module size.
float WidestSpaceOf(uint32_t groups, float moduleSize) {
    const float modules = groups & (BFG_PDF417 | BFG_MICRO_PDF417) ? 6 : 4;
    // Half a module is added for blurred borders: at 2 pixels a module this gives 13 pixels for
    // PDF417 and 9 for the others. As callers take the maximum with their own interval, a missing
    // module size has no effect.
    return (modules + 0.5f) * moduleSize;
}

int RoundedLength(const OV_LineSegmentEnhanced& line) { return MathUtils::round(line.GetRealLength()); }

float CalcSegmentWhiteRatio(const OVMatrix& image, const OVPoint_<int>& start, const OVPoint_<int>& end) {
    // Keeps the cost of long lines down: below 256 pixels each pixel is read, from 256 every
    // second one, from 512 every third.
    const int step = (OV_LineSegmentEnhanced(start, end).GetPixelLength() >> 8) + 1;
    return OV_BinaryImageProbeLine({&image, start, end, {.pixelStep = step, .wantsRuns = false}}, 0)
        .CalcWhitePixelRatio();
}

// The pixels from one point to another, led by one before them.
std::vector<OVPoint_<int>> MakeTrack(const OVPoint_<int>& start, const OVPoint_<int>& end, const OVMatrix& image) {
    std::vector<OVPoint_<int>> track;
    OV_LineSegmentEnhanced(start, end).Pixelate(track);
    // A single pixel has no direction, so nothing can be put before it.
    if (track.size() < 2) return track;
    // Continues the first step backwards: (10, 20) followed by (11, 20) gives (9, 20). At the
    // image border the clamping may repeat the first pixel; the track then begins with two equal
    // places, between which TrimExtendedEdges can see no change.
    const OVPoint_<int> before(std::clamp(2 * track[0].x - track[1].x, 0, image.GetCols() - 1),
                               std::clamp(2 * track[0].y - track[1].y, 0, image.GetRows() - 1));
    track.insert(track.begin(), before);
    return track;
}

// Whether the lines see a light place between two dark ones at much the same distance.
bool HasBarEndNear(const std::vector<OVPoint_<int>>& pixels, int place, const OVMatrix& image) {
    constexpr int kTolerance = 4;
    // The pair i and i + 1 is read, so the last i is two below the size. For place 10 the pairs
    // run from 6 and 7 to 13 and 14; ink followed by paper in one of them is enough.
    const int last = std::min(place + kTolerance - 1, static_cast<int>(pixels.size()) - 2);
    for (int i = std::max(0, place - kTolerance); i <= last; ++i) {
        const OVPoint_<int>&bar = pixels[i], &beside = pixels[i + 1];
        if (image.ptr(bar.y)[bar.x] == kInk && image.ptr(beside.y)[beside.x] == kPaper) return true;
    }
    return false;
}

}  // namespace

LargeDisExtendBdAdjuster::LargeDisExtendBdAdjuster(CodeAreaEdgeSet* edgeSet, const OVMatrix* image)
    : SmallStepBoundAdjuster(edgeSet, image) {
    std::fill(std::begin(maxBlackInterval), std::end(maxBlackInterval), 5.0f);
    std::fill(std::begin(extensionUnit), std::end(extensionUnit), 5.0f);
    ResetLines();
}

// Takes the snapshot to which TrimExtendedEdges returns, so it has to run before edges are moved.
// A maxExtension of -1 means no limit in LimitDistance. The intervals are left alone, as
// InitExtension sets them.
void LargeDisExtendBdAdjuster::ResetLines() {
    mSavedEdges = edgeSet->GetEdges();
    std::fill(std::begin(maxExtension), std::end(maxExtension), -1);
    edgesToExtend.clear();
    edgesKept.clear();
    mIsRepeatPass = false;
}

float LargeDisExtendBdAdjuster::GetExtensionUnit(int edgeIndex, int* longestRun) const {
    constexpr int kLeast = 3;
    const int width = MathUtils::truncate(CalcSimilar1DModuleSize(edgeIndex, (edgeIndex + 2) % 4, longestRun));
    // Very thin bars would give gaps that noise can fill, so a measured width of 1 or 2 is raised
    // to 3. A width of 0 means that nothing was measured: statistical zones pass this on as 0, the
    // others fall back to 3.
    if (width != 0) return std::max(width, kLeast);
    return edgeSet->IsFoundBy(LM_STATISTICS) ? 0 : kLeast;
}

// Across the bars of linear and stacked codes, from an end that hasn't been found yet.
float LargeDisExtendBdAdjuster::GetExtensionUnit(int* longestRun) const {
    constexpr float kUsual = 5;
    if (!edgeSet->codeArea || !IsLinearFamily(edgeSet->GetGroups())) return kUsual;
    const LVX_CodeArea& area = *edgeSet->codeArea;
    if (area.directionState == RD_ALONG_SECOND_EDGE) return GetExtensionUnit(0, longestRun);
    if (area.directionState != RD_ALONG_FIRST_EDGE) return kUsual;
    // A missing stop pattern is looked at first, from edge 1, then a missing start pattern, from
    // edge 3. With both found there is no open end to measure from. The paths that return kUsual
    // don't write longestRun, so the caller has to initialise it.
    if (!area.pdf417.stopFound) return GetExtensionUnit(1, longestRun);
    return area.pdf417.startFound ? kUsual : GetExtensionUnit(3, longestRun);
}

// Sets the widest gap that the probe lines may cross before the code counts as ended. The order of
// the branches matters: the formats with a rule of their own come before the linear family. A
// repeat pass doubles the gap for linear and unknown codes, and also lets MeasureReach look for a
// common bar end.
void LargeDisExtendBdAdjuster::InitExtension(bool isRepeatPass) {
    mIsRepeatPass = isRepeatPass;
    std::fill(std::begin(maxBlackInterval), std::end(maxBlackInterval), 5.0f);
    std::fill(std::begin(extensionUnit), std::end(extensionUnit), 5.0f);
    const uint32_t groups = edgeSet->GetGroups();
    const float moduleSize = edgeSet->GetModuleSize();
    const auto setIntervals = [this](float interval) {
        std::fill(std::begin(maxBlackInterval), std::end(maxBlackInterval), interval);
    };
    if (IsQRFamily(groups)) {
        // The added pixel allows for rounding: modules of 3 pixels give 7.
        setIntervals(2 * moduleSize + 1);
    } else if (groups == BFG_DATABAR && moduleSize > 0) {
        setIntervals(9 * moduleSize + 1);
    } else if (groups == BFG_PDF417) {
        constexpr int kModulesOfCodeword = 17, kWidestElement = 6;
        // Three times the unit, so 15 pixels for the usual 5, unless the widest space of the
        // symbol is larger.
        float interval = std::max(2 * 1.5f * GetExtensionUnit(), WidestSpaceOf(groups, moduleSize));
        const LVX_CodeArea* area = edgeSet->codeArea;
        if (area && (area->pdf417.startFound || area->pdf417.stopFound)) {
            const float codeword = (area->pdf417.minCodewordWidth + area->pdf417.maxCodewordWidth) / 2;
            // A codeword has 17 modules and its widest element 6. With a mean codeword width of 51
            // pixels a module is 3 pixels, and the interval at least 18.
            interval = std::max(interval, codeword / kModulesOfCodeword * kWidestElement);
        }
        setIntervals(interval);
    } else if (IsLinearFamily(groups)) {
        int longestRun = 0;
        const float unit = 1.5f * GetExtensionUnit(&longestRun);
        std::fill(std::begin(extensionUnit), std::end(extensionUnit), unit);
        float interval = isRepeatPass ? 2 * unit : unit;
        // A run just above the interval is probably a wide element of the code itself and must not
        // end it. With an interval of 7.5 a run of 8 raises it to 8, while one of 9 or more is
        // left out.
        if ((groups & BFG_LINEAR) && longestRun > interval && longestRun < 1.2f * interval) interval = longestRun;
        interval = std::max(interval, WidestSpaceOf(groups, moduleSize));
        setIntervals(groups == BFG_DATABAR ? 2 * interval : interval);
    } else if (edgeSet->IsFoundBy(LM_STATISTICS)) {
        // Opposite edges share a width: 0 with 2, and 3 with 1. A width of 4 gives 12, one of 1 is
        // raised to 3 and gives 9. Where nothing was measured, the 5 set above stays.
        for (int first : {0, 3}) {
            const int opposite = first == 0 ? 2 : 1;
            const int width = MathUtils::truncate(CalcSimilar1DModuleSize(first, opposite));
            const int interval = width == 0 ? 0 : 3 * std::max(width, 3);
            if (interval > 1) maxBlackInterval[first] = maxBlackInterval[opposite] = interval;
        }
    } else {
        // GetExtensionUnit answers 5 for codes outside the linear family, so this gives 7.5, or 15
        // on a repeat pass. ExtendEdge cuts the fraction off.
        const float unit = 1.5f * GetExtensionUnit();
        setIntervals(isRepeatPass ? 2 * unit : unit);
    }
}

// Puts each edge index into exactly one of the two lists. Without an area, or for a format that no
// branch covers, all edges are kept. When all are extended, none is left to measure against, and
// the limits stay off.
void LargeDisExtendBdAdjuster::ClassifyEdges() {
    bool isExtended[4] = {};
    if (edgeSet->codeArea) {
        const LVX_CodeArea& area = *edgeSet->codeArea;
        const uint32_t groups = area.formats.groups;
        if (groups == BFG_DATABAR) {
            ExtendDataBarEdges(isExtended);
        } else if (groups == BFG_PDF417 && (area.pdf417.startFound || area.pdf417.stopFound)) {
            const bool isAlongSecondEdge = area.directionState == RD_ALONG_SECOND_EDGE;
            // The side depends on which pattern is found and on the reading direction. A found
            // start in a symbol that isn't reversed leaves the far end open, edge 1 or 2. If it is
            // reversed, or if only the stop was found in an upright one, the open end is edge 3 or
            // 0.
            if (area.pdf417.startFound == area.pdf417.reversed) {
                isExtended[isAlongSecondEdge ? 0 : 3] = true;
            } else {
                isExtended[isAlongSecondEdge ? 2 : 1] = true;
            }
        } else if (IsLinearFamily(groups)) {
            isExtended[1] = isExtended[3] = true;
        } else if (groups == BFG_DATAMATRIX) {
            for (int i = 0; i < 4; ++i) {
                // Solid and alternating borders have been recognised as the real borders of the
                // Data Matrix symbol, so only the remaining sides may move.
                const int status = area.edgeStates[i].status;
                isExtended[i] = status != DMES_SOLID && status != DMES_ALTERNATING;
            }
        } else if (area.localizationMode == LM_STATISTICS) {
            std::fill(std::begin(isExtended), std::end(isExtended), true);
        }
    }
    for (int i = 0; i < 4; ++i) (isExtended[i] ? edgesToExtend : edgesKept).push_back(i);
}

// Ends that don't fit the finder patterns, and the sides on which another row was seen.
void LargeDisExtendBdAdjuster::ExtendDataBarEdges(bool (&isExtended)[4]) {
    LVX_CodeArea& area = *edgeSet->codeArea;
    const CodeAreaGroupInfo& dataBar = area.dataBar;
    DataBarClearance clearance = MeasureDataBarEdgeClearance(area);
    // Compares by the numeric order of the status constants, so renumbering them changes which
    // ends are extended.
    for (int end : {1, 3}) isExtended[end] = clearance.Of(end).status < DataBarEdgeClearance::kTooFar;
    if (!dataBar.classified) {
        isExtended[0] = isExtended[2] = true;
        return;
    }
    if (area.directionState == RD_UNKNOWN) return;
    // Two whole modules: 2.6 pixels round to 3 and give 6.
    const int distance = area.moduleSize > 0 ? 2 * MathUtils::truncate(area.moduleSize + 0.5) : 3;
    const auto reachRow = [&](int edgeIndex) {
        isExtended[edgeIndex] = true;
        // Moves the edge in the area at once, before any search, to get it off the border between
        // the rows. The snapshot of ResetLines still holds the old place.
        area.GetEdges()[edgeIndex].TranslateBasedOnDirection(LSTD_LEFT, distance);
    };
    const int first = area.directionState == RD_ALONG_FIRST_EDGE ? 0 : 1;
    if (dataBar.rowBFound) reachRow(first);
    if (dataBar.rowAFound) reachRow(first + 2);
}

void LargeDisExtendBdAdjuster::SetMaxExtension() {
    // Also guards the division below. Otherwise the limit is twice the mean length: kept edges of
    // 100 and 140 pixels allow 240.
    if (edgesKept.empty()) return;
    int sum = 0;
    for (int edgeIndex : edgesKept) sum += RoundedLength(edgeSet->GetEdges()[edgeIndex]);
    std::fill(std::begin(maxExtension), std::end(maxExtension), 2 * (sum / static_cast<int>(edgesKept.size())));
}

// Returns how many pixels the middle of the edge moved, or 0 if no extension was found. The
// searches overwrite the edge and its bound, so candidates are compared as copies and the best one
// is written back at the end.
int LargeDisExtendBdAdjuster::ExtendEdge(int edgeIndex, const OVQuadEdges& referenceEdges) {
    if (!edgeSet->codeArea || !edgeSet->codeArea->IsConvex()) return 0;
    LVX_CodeArea& area = *edgeSet->codeArea;
    OV_LineSegmentEnhanced& edge = area.GetEdges()[edgeIndex];
    EdgeBoundState& bound = area.edgeBounds[edgeIndex];
    OVLog::m_instance.WriteTextLog(5, "extend Line (%d,%d)(%d,%d)", edge.GetStartPoint().x, edge.GetStartPoint().y,
                                   edge.GetEndPoint().x, edge.GetEndPoint().y);
    ExtensionContext context(area, edgeIndex, referenceEdges, *image, edgeSet->sideCodes[edgeIndex],
                             MathUtils::truncate(maxBlackInterval[edgeIndex]),
                             MathUtils::truncate(extensionUnit[edgeIndex]));
    const Reach reach = area.formats.IsFormat(BFG_PDF417) ? MeasureReachOfPDF417(context) : MeasureReach(context);
    OVLog::m_instance.WriteTextLog(5, "maxDistance %d", reach.distance);
    if (!reach.isFound) return 0;
    const int distance = LimitDistance(reach.distance, edgeIndex);
    OVLog::m_instance.WriteTextLog(5, "maxDistance result %d", distance);

    if (reach.line < 0 || reach.line >= ExtensionContext::kLineCount) return 0;
    const OV_BinaryImageProbeLine& outward = context.lines[reach.line].outward;
    const std::vector<OVPoint_<int>>& pixels = outward.GetPixels();
    if (pixels.empty()) return 0;
    // The distance is an index into the pixels of the probe line and may exceed them after
    // measuring, so it is held at the last one.
    const OVPoint_<int>& codeEnd = pixels[std::min(static_cast<int>(pixels.size()) - 1, distance)];
    const OVPoint_<int> way(codeEnd.x - outward.GetStartPoint().x, codeEnd.y - outward.GetStartPoint().y);
    if (way == OVPoint_<int>()) return 0;

    const FoundEdge before{edge, bound};
    const OVPoint_<int> middle = edge.GetMidPoint();
    const OVPoint_<int>&start = edge.GetStartPoint(), &end = edge.GetEndPoint();
    // Both ends move by the same way, which keeps length and slant. If the probe line starts at
    // (200, 80) and the code ends at (212, 80), both move by (12, 0).
    OV_LineSegmentEnhanced moved({start.x + way.x, start.y + way.y}, {end.x + way.x, end.y + way.y});
    if (reach.guide) TurnParallel(moved, *reach.guide);

    FoundEdge best = SearchFrom(moved, edgeIndex);
    const bool isEndOfBars = IsLinearFamily(area.formats.groups) && edgeIndex % 2 == 1;
    // Half an edge must still be long compared with the gaps, or it could settle on a stray mark.
    // With an interval of 7 the edge needs at least 35 pixels.
    if (isEndOfBars && bound.status != 1 && 5 * context.maxBlackInterval <= moved.GetRealLength()) {
        SearchFromHalves(moved, edgeIndex, best);
    }
    // The fitted direction is tried only while the edge isn't settled, and it has to beat the best
    // score so far, not just equal it.
    if (bound.status != 1) {
        if (const auto fitted = FitToEnds(context, moved)) {
            const FoundEdge found = SearchFrom(*fitted, edgeIndex);
            if (found.bound.score > best.bound.score) best = found;
        }
    }
    if (best.bound.score >= 1) {
        constexpr float kClear = 0.9f;
        // An end that had clear paper beyond it is not given up lightly for a less certain one
        // more than a module away. PDF417 is left out here. If the old place is confirmed, it is
        // put back and the method returns 0.
        const bool isDoubtful = before.bound.confidence > kClear && best.bound.confidence <= kClear && isEndOfBars &&
                                !area.formats.HasAnyFormat(BFG_PDF417 | BFG_MICRO_PDF417) && area.moduleSize > 0 &&
                                best.line.GetMidPoint().DistanceTo(middle) > area.moduleSize;
        if (isDoubtful && IsStillOnBorder(context, before, reach.line, edgeIndex)) best = before;
        edge = best.line;
        bound = best.bound;
    }
    return MathUtils::truncate(edge.GetMidPoint().DistanceTo(middle));
}

// Tries the cheapest evidence first: the measured distance, then a check between two lines that
// disagree, then more lines, and on a repeat pass a bar end common to three lines. Each later step
// runs only if nothing has been found before it.
LargeDisExtendBdAdjuster::Reach LargeDisExtendBdAdjuster::MeasureReach(ExtensionContext& context) const {
    const LVX_CodeArea& area = context.area;
    const ExtensionDistance measured = extendDisBeforeLargeInterval(context);
    Reach reach{measured.distance, measured.line, measured.distance >= kLeastReach, {}};
    int lineA = -1, lineB = -1;
    if (reach.isFound && !measured.isAgreed && area.formats.IsFormat(BFG_LINEAR) && !area.dataBar.confirmed) {
        // Pairs the chosen line with the next shorter one. The pair is remembered so that
        // TakeSecondChance doesn't check it again.
        const int place = reach.line == measured.byLength[0] ? 0 : 1;
        lineA = measured.byLength[place];
        lineB = measured.byLength[place + 1];
        reach.isFound = CheckExtensionOnIntermediateLines(context, lineA, lineB, reach.distance);
    }
    if (!reach.isFound && area.handled) {
        const Reach second = TakeSecondChance(context, lineA, lineB);
        if (second.isFound) reach = second;
    }
    const bool hasPDF417End =
        area.formats.HasAnyFormat(BFG_PDF417) && (area.pdf417.startFound || area.pdf417.stopFound);
    if (!reach.isFound && mIsRepeatPass && hasPDF417End && !measured.byLength.empty()) {
        const int place = FindCommonBarEdge(context, measured.byLength);
        if (place > 0) reach = {place, measured.byLength[0], place >= kLeastReach, {}};
    }
    return reach;
}

// The five lines of a PDF417 symbol end at the same pattern.
LargeDisExtendBdAdjuster::Reach LargeDisExtendBdAdjuster::MeasureReachOfPDF417(ExtensionContext& context) const {
    constexpr int kSameDistance = 4;
    if (!context.BuildExtensionLines({0, 1, 2, 3, 4})) return {};
    std::vector<ExtensionLineRecord*> lines;
    for (ExtensionLineRecord& line : context.lines) lines.push_back(&line);
    CalculateExtensionDistance(context, lines, true);
    const std::vector<int> byLength = SortByDistance(context, {0, 1, 2, 3, 4});
    const auto infoAt = [&](int place) -> const ExtensionDisInfo& { return context.lines[byLength[place]].info; };

    Reach reach;
    // The lines are sorted from the longest distance down, so the farthest group that agrees wins,
    // and three lines go before two. For 40, 22, 21, 20 and 5 the first three spread by 19, but
    // 22, 21 and 20 by only 2, so the reach is 22.
    for (int agreeing : {3, 2}) {
        for (int first = 0; first + agreeing <= ExtensionContext::kLineCount; ++first) {
            const ExtensionDisInfo &nearEnd = infoAt(first), &farEnd = infoAt(first + agreeing - 1);
            if (nearEnd.distance - farEnd.distance >= kSameDistance) continue;
            reach = {nearEnd.distance, byLength[first], nearEnd.distance >= kLeastReach, {}};
            // Two equal points would give a line without direction.
            if (nearEnd.point != farEnd.point) reach.guide = OV_LineSegmentEnhanced(nearEnd.point, farEnd.point);
            return reach;
        }
    }
    // No two lines agree, so each distance is tested on the shorter lines. A later match replaces
    // an earlier one, which leaves the shortest distance that was confirmed.
    for (int first = 0; first + 1 < ExtensionContext::kLineCount; ++first) {
        for (int other = first + 1; other < ExtensionContext::kLineCount; ++other) {
            const int distance = infoAt(first).distance;
            if (!IsExtensionEndClear(context, context.lines[byLength[other]].outward, distance)) continue;
            reach = {distance, byLength[first], distance >= kLeastReach, {}};
        }
    }
    return reach;
}

// Zones that were located with the help of a neural network are worth lines near the ends of the edge too.
LargeDisExtendBdAdjuster::Reach LargeDisExtendBdAdjuster::TakeSecondChance(ExtensionContext& context, int lineA,
                                                                           int lineB) const {
    constexpr int kLargeSpread = 4;
    if (!context.BuildExtensionLines({1, 3, 4})) return {};
    CalculateExtensionDistance(context, {&context.lines[3], &context.lines[1], &context.lines[4]}, true);
    const auto distanceOf = [&](int line) { return context.lines[line].info.distance; };
    const std::vector<int> three = SortByDistance(context, {3, 1, 4});
    OVLog::m_instance.WriteTextLog(9, "newExtendDis %d, %d, %d", distanceOf(three[0]), distanceOf(three[1]),
                                   distanceOf(three[2]));

    const std::vector<int> byLength = SortByDistance(context, {0, 1, 2, 3, 4});
    const auto beyondGap = std::count_if(byLength.begin(), byLength.end(),
                                         [&](int line) { return distanceOf(line) > context.maxBlackInterval; });
    // One line alone beyond the gap may have met print next to the code, so two are needed.
    if (beyondGap < 2) return {};
    const LVX_CodeArea& area = context.area;
    const bool isLinear = area.formats.HasAnyFormat(BFG_LINEAR) && !area.dataBar.confirmed;
    if (isLinear && distanceOf(byLength.front()) - distanceOf(byLength.back()) > kLargeSpread) {
        for (const auto& [first, last] : GroupConsistentLines(context, byLength)) {
            // Compared without regard to order, as the same two lines may come the other way
            // round.
            if (std::minmax(first, last) == std::minmax(lineA, lineB)) continue;
            const int distance = distanceOf(first);
            if (std::min(first, last) < 3 && !CheckExtensionOnIntermediateLines(context, first, last, distance))
                continue;
            return {distance, first, distance >= kLeastReach, {}};
        }
        return {};
    }
    // In descending order this is the shortest distance that still exceeds the gap. With an
    // interval of 7 and distances of 22, 21, 20, 5 and 0, three lies beyond it and 20 is taken,
    // provided that another line is clear there.
    const int nearest = byLength[beyondGap - 1], distance = distanceOf(nearest);
    const bool isClear = std::any_of(byLength.begin(), byLength.end(), [&](int line) {
        return line != nearest && IsExtensionEndClear(context, context.lines[line].outward, distance);
    });
    return {distance, nearest, isClear, {}};
}

// The farthest place, not beyond the second distance, where a bar ends on all three lines.
int LargeDisExtendBdAdjuster::FindCommonBarEdge(const ExtensionContext& context,
                                                const std::vector<int>& byLength) const {
    const auto pixelsOf = [&](int place) -> const std::vector<OVPoint_<int>>& {
        return context.lines[byLength[place]].outward.GetPixels();
    };
    const int farthest = context.lines[byLength[1]].info.distance;
    if (farthest < kLeastReach) return 0;
    const std::vector<OVPoint_<int>>& pixels = pixelsOf(0);
    const auto valueAt = [&](int i) { return image->ptr(pixels[i].y)[pixels[i].x]; };
    // Starts at the second longest distance and goes inwards, so the first hit is the farthest.
    // Stopping above 0 keeps place - 1 valid, and leaves 0 free to mean that there is none.
    for (int place = std::min(farthest, static_cast<int>(pixels.size()) - 1); place > 0; --place) {
        if (valueAt(place - 1) == kInk && valueAt(place) == kPaper && HasBarEndNear(pixelsOf(1), place, *image) &&
            HasBarEndNear(pixelsOf(2), place, *image)) {
            return place;
        }
    }
    return 0;
}

// A code is not much longer than the edges that were found.
int LargeDisExtendBdAdjuster::LimitDistance(int distance, int edgeIndex) const {
    const OVQuadEdges& edges = edgeSet->GetEdges();
    int mean = 0;
    for (int kept : edgesKept) mean += RoundedLength(edges[kept]);
    if (!edgesKept.empty()) mean /= static_cast<int>(edgesKept.size());
    const int length = RoundedLength(edges[edgeIndex]);
    // With a mean of 100 and an edge of 120 pixels, a distance of 350 exceeds 300 and is cut to
    // 200. An edge of 80 is cut from 200 on. If the mean is at least three times the edge, only
    // maxExtension applies.
    if (mean >= 1 && distance > (mean < length ? 3 : 2) * mean && mean < 3 * length) distance = 2 * mean;
    const int limit = maxExtension[edgeIndex];
    return limit > 0 ? std::min(distance, limit) : distance;
}

LargeDisExtendBdAdjuster::FoundEdge LargeDisExtendBdAdjuster::SearchFrom(const OV_LineSegmentEnhanced& line,
                                                                         int edgeIndex) {
    // The result lands in the edge set and replaces that of the search before, hence the copies
    // returned here.
    SearchBoundLine(line, edgeIndex, kSearchStep, 2 * maxExtension[edgeIndex]);
    return {edgeSet->GetEdges()[edgeIndex], edgeSet->GetEdgeBounds()[edgeIndex]};
}

// One half of a bar may be hidden: each half is searched by itself, and made whole again.
void LargeDisExtendBdAdjuster::SearchFromHalves(const OV_LineSegmentEnhanced& line, int edgeIndex, FoundEdge& best) {
    OV_LineSegmentEnhanced& edge = edgeSet->GetEdges()[edgeIndex];
    EdgeBoundState& bound = edgeSet->GetEdgeBounds()[edgeIndex];
    int bestScore = 0;
    for (int movedEnd : {LSPA_FIRST, LSPA_SECOND}) {
        OV_LineSegmentEnhanced half = line;
        half.StretchLength(movedEnd, -0.5, LSLTM_FRACTION);
        SearchFrom(half, edgeIndex);
        // Gives back at the same end what was taken off: a line of 80 pixels is searched as 40 and
        // lengthened by 40. The status from the search holds for the half only, so the whole edge
        // is verified again.
        edge.StretchLength(movedEnd, 0.5 * line.GetRealLength(), LSLTM_PIXELS);
        int score = 0;
        bound.status = VerifyEdge(edgeIndex, &score);
        if (bound.status != 1 && score <= bestScore) continue;
        bestScore = score;
        // A verified edge replaces the best one whatever its score and ends the search.
        if (bound.score > best.bound.score || bound.status == 1) best = {edge, bound};
        if (bound.status == 1) return;
    }
}

// Through the places where the lines end, when they lie on one straight line.
std::optional<OV_LineSegmentEnhanced> LargeDisExtendBdAdjuster::FitToEnds(const ExtensionContext& context,
                                                                          OV_LineSegmentEnhanced line) const {
    constexpr size_t kLeastPoints = 3;
    constexpr float kLargestDistance = 5;
    std::vector<OVPoint_<int>> ends;
    for (const ExtensionLineRecord& record : context.lines) {
        const std::vector<OVPoint_<int>>& pixels = record.outward.GetPixels();
        const int distance = record.info.distance;
        // A distance of 0 means that the line found no code to follow, and one past the last pixel
        // has no place in the image.
        if (distance > 0 && distance < static_cast<int>(pixels.size())) ends.push_back(pixels[distance]);
    }
    OV_LineSegment fitted;
    if (ends.size() < kLeastPoints || !OVLineSegmentAlgorithm::FitLine(fitted, ends, imageWidth, imageHeight))
        return {};
    const OV_LineSegmentEnhanced codeEnd(fitted.GetStartPoint(), fitted.GetEndPoint());
    const bool isStraight = std::all_of(ends.begin(), ends.end(), [&](const OVPoint_<int>& point) {
        return std::abs(codeEnd.CalcDistanceToPoint(point)) <= kLargestDistance;
    });
    if (!isStraight) return {};
    // Only the direction of the fit is used; the line keeps its middle. A single end more than 5
    // pixels off the fit rejects it altogether.
    TurnParallel(line, codeEnd);
    return line;
}

// An edge that had clear paper beyond it was right when searches from the first bars inside lead back to a border.
bool LargeDisExtendBdAdjuster::IsStillOnBorder(const ExtensionContext& context, const FoundEdge& before, int lineIndex,
                                               int edgeIndex) {
    constexpr int kBars = 3;
    const OV_BinaryImageProbeLine& across = context.lines[lineIndex].across;
    const std::vector<SegmentInfo>& runs = across.GetSegmentInfoVector();
    // Picks the first light run after run 0. Colours alternate, so steps of two stay on light
    // runs, whose ends lead up to the next bar.
    const size_t first = runs.size() >= 2 && runs[1].colour == kPaper ? 1 : 2;
    int settled = 0;
    for (size_t i = first; i < runs.size() && settled < kBars; i += 2) {
        const OVPoint_<int> way(runs[i].endX - across.GetStartPoint().x, runs[i].endY - across.GetStartPoint().y);
        const OVPoint_<int>&start = before.line.GetStartPoint(), &end = before.line.GetEndPoint();
        if (SearchFrom({{start.x + way.x, start.y + way.y}, {end.x + way.x, end.y + way.y}}, edgeIndex).bound.status !=
            1) {
            // One failed search is enough to refuse, and so are fewer than three light runs. The
            // searches leave their own results in the edge set, so the caller has to write its
            // choice back afterwards.
            return false;
        }
        ++settled;
    }
    return settled == kBars;
}

void LargeDisExtendBdAdjuster::TrimExtendedEdges() {
    constexpr float kSolid = 0.8f;
    OVQuadEdges& edges = edgeSet->GetEdges();
    for (int edgeIndex : edgesToExtend) {
        OV_LineSegmentEnhanced& edge = edges[edgeIndex];
        const OV_LineSegmentEnhanced& saved = mSavedEdges[edgeIndex];
        const OVPoint_<int>&savedStart = saved.GetStartPoint(), &savedEnd = saved.GetEndPoint();
        // The saved edge, moved out as far as the end that moved less.
        const bool isByStart = edge.GetStartPoint().DistanceTo(savedStart) <= edge.GetEndPoint().DistanceTo(savedEnd);
        OV_LineSegmentEnhanced outer = saved;
        outer.TranslateToPoint(isByStart ? edge.GetStartPoint() : edge.GetEndPoint(),
                               isByStart ? LSPA_FIRST : LSPA_SECOND);
        OVPoint_<int> ends[4] = {outer.GetStartPoint(), outer.GetEndPoint(), savedStart, savedEnd};
        // The neighbours are read as they are now, so an edge trimmed earlier in this loop already
        // bounds the later ones.
        IntersectLineSegments(outer, edges[(edgeIndex + 3) % 4], ends[0]);
        IntersectLineSegments(outer, edges[(edgeIndex + 1) % 4], ends[1]);
        for (OVPoint_<int>& end : ends) {
            end = {std::clamp(end.x, 0, imageWidth - 1), std::clamp(end.y, 0, imageHeight - 1)};
        }

        const std::vector<OVPoint_<int>> starts = MakeTrack(ends[0], ends[2], *image);
        const std::vector<OVPoint_<int>> stops = MakeTrack(ends[1], ends[3], *image);
        // The two corners move inwards in step, one pixel each, as far as the shorter track goes.
        const size_t count = std::min(starts.size(), stops.size());
        if (count == 0) continue;
        // Stays in force if no solid line is met, so an extension without a border is undone.
        edge = saved;
        float outside = CalcSegmentWhiteRatio(*image, starts[0], stops[0]);
        for (size_t i = 1; i < count; ++i) {
            const float ink = CalcSegmentWhiteRatio(*image, starts[i], stops[i]);
            // Needs a change from below 0.8 to above it: ratios of 0.1, 0.3 and 0.9 stop at the
            // third line. As the walk starts outside, the outermost such border is taken.
            if (ink > kSolid && outside < kSolid) {
                edge.SetVertices(starts[i], stops[i]);
                break;
            }
            outside = ink;
        }
    }
}

}  // namespace orvane::lvx
