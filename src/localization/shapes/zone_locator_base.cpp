/*
 * Turns rows of bars into the parts of a barcode zone and judges which stacked code a zone may
 * hold. Rows are split at wide gaps into clusters, an axis is laid through the middles of a run's
 * outer bars, and the end edges are fitted to the shorter outer bar. The bars matched at the start
 * and stop side then decide between PDF417 and MicroPDF417 and give a first module size. These
 * steps are static and pass their results through arguments; the object itself just holds borrowed
 * pointers to the contour image and line set. Bars are named indirectly: a position in the member
 * list leads to an index into blocks or contour lines.
 */
#include "localization/shapes/zone_locator_base.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <tuple>

#include "localization/shapes/bar_line_geometry.h"

namespace orvane::lvx {
namespace {

// The difference is measured against the shorter length, so the order of the arguments doesn't
// matter: 100 and 109 are close, 100 and 110 aren't. A length of zero is close to nothing, because
// the division then gives infinity or NaN.
bool IsCloseLength(float length, float reference) {
    return std::abs(length - reference) / std::min(length, reference) < 0.1f;
}

// Bars between two wide gaps. A cluster grows over neighbouring segments while the gap between them isn't too wide.
class BarSegments {
public:
    // A segment ends at each member whose gap reaches the threshold, and at the last member. The
    // list must not be empty, since the lookups index it by these breaks.
    BarSegments(const std::vector<GroupMember>& members, float gapThreshold, int minSize)
        : members(members), widestGapInside(2 * gapThreshold), minSize(minSize) {
        for (int i = 0; i < static_cast<int>(members.size()); ++i) {
            if (members[i].offset >= gapThreshold) breaks.push_back(i);
        }
        const int last = static_cast<int>(members.size()) - 1;
        if (breaks.empty() || breaks.back() != last) breaks.push_back(last);
    }

    int Count() const { return static_cast<int>(breaks.size()); }
    int First(int segment) const { return segment == 0 ? 0 : breaks[segment - 1] + 1; }
    int Last(int segment) const { return breaks[segment]; }
    bool IsLargeEnough(int segment) const { return Last(segment) - First(segment) + 1 >= minSize; }
    // A gap that breaks segments may still be bridged by a cluster up to twice the threshold: with
    // 10, a gap of 15 is bridged and one of 25 isn't. The last member's FLT_MAX keeps anything
    // from joining behind it.
    bool HasNarrowGapBehind(int segment) const { return members[breaks[segment]].offset <= widestGapInside; }

    // The first one with the most bars before its break.
    int Longest() const {
        int longest = 0;
        for (int segment = 1; segment < Count(); ++segment) {
            if (Last(segment) - First(segment) > Last(longest) - First(longest)) longest = segment;
        }
        return longest;
    }

private:
    const std::vector<GroupMember>& members;
    const float widestGapInside;
    const int minSize;
    std::vector<int> breaks;
};

// Clusters hold positions in the member list while the key is a member's index, so it is
// translated first. The result is -1 for an unknown key and for a bar whose segment was too small
// to enter a cluster.
int FindClusterOf(const std::vector<GroupMember>& members, const std::vector<std::pair<int, int>>& clusters, int key) {
    const auto member =
        std::find_if(members.begin(), members.end(), [key](const GroupMember& m) { return m.index == key; });
    if (member == members.end()) return -1;
    const int position = static_cast<int>(member - members.begin());
    for (size_t i = 0; i < clusters.size(); ++i) {
        if (clusters[i].first <= position && position <= clusters[i].second) return static_cast<int>(i);
    }
    return -1;
}

// Length that most bars share; negative when they have none in common.
float FindCommonBarLength(const BarRun& run) {
    constexpr double kCommonShare = 0.66;
    const int count = run.last - run.first + 1;
    std::vector<float> lengths(count);
    for (int i = 0; i < count; ++i) lengths[i] = run.LengthOf(run.first + i);
    std::sort(lengths.begin(), lengths.end());

    // Sorting puts the lengths close to the median next to each other, so walking outwards from it
    // finds them. For 20, 96, 98, 100, 104, 150 the median is 100, four lengths are close to it,
    // and 4 > 0.66 * 6 = 3.96 makes 100 the common length.
    const int middle = count / 2;
    const float median = lengths[middle];
    int low = middle, high = middle;
    while (low > 0 && IsCloseLength(lengths[low - 1], median)) --low;
    while (high + 1 < count && IsCloseLength(lengths[high + 1], median)) ++high;
    return high - low + 1 > kCommonShare * count ? median : -1.0f;
}

// Moves both ends of the axis to the outermost bars of common length, unless these lie too close together.
bool MoveAxisToCommonBars(OV_LineSegment& axis, const BarRun& run) {
    // Nothing has been written to the axis at this point, so a failure leaves the caller's axis
    // intact.
    const float common = FindCommonBarLength(run);
    if (common < 0) return false;
    int low = run.first, high = run.last;
    while (low < run.last && !IsCloseLength(run.LengthOf(low), common)) ++low;
    while (high > run.first && !IsCloseLength(run.LengthOf(high), common)) --high;
    if (!(high - low + 1 > 0.66 * (run.last - run.first + 1))) return false;
    axis.SetVertices(run.LineOf(low).CalcMiddlePointCoord(), run.LineOf(high).CalcMiddlePointCoord());
    return true;
}

// Looks inwards from one end for a bar as long as the one at the other end.
bool MoveAxisEnd(OV_LineSegment& axis, const BarRun& run, bool startSide, float wantedLength) {
    // A bar has two edges, so six contour lines reach about as far as three blocks.
    const int reach = run.contourLines ? 6 : 3;
    const int middle = (run.first + run.last) >> 1;
    for (int i = 1; i <= reach; ++i) {
        const int member = startSide ? run.first + i : run.last - i;
        // Stopping short of the middle keeps the two ends of the axis from crossing.
        if (member == middle) break;
        const OV_LineSegmentEnhanced line = run.LineOf(member);
        if (!IsCloseLength(line.GetRealLength(), wantedLength)) continue;
        if (startSide) {
            axis.SetStartPoint(line.CalcMiddlePointCoord());
        } else {
            axis.SetEndPoint(line.CalcMiddlePointCoord());
        }
        return true;
    }
    return false;
}

bool PointOppositeWays(const OV_LineSegmentEnhanced& a, const OV_LineSegmentEnhanced& b) {
    // The angles are compared on the full circle: 10 and 200 differ by 190 and are opposite, while
    // 10 and 350 differ by 340, which is just 20 across zero, and aren't.
    const int difference = std::abs(a.GetAngle(360) - b.GetAngle(360));
    return difference >= 91 && difference <= 270;
}

// Counts of matched bars that make a start or stop pattern, and its width in modules along the block.
struct StackedCodePattern {
    uint32_t group;
    int startBars, stopBars;
    float startModules, stopModules;
};
// The widths reach from the outer edge to the far side of the innermost bar. A PDF417 start
// pattern has 17 modules but ends in a space of 3, which leaves 14.
constexpr StackedCodePattern kPDF417Pattern = {BFG_PDF417, 4, 5, 14, 18};
constexpr StackedCodePattern kMicroPDF417Pattern = {BFG_MICRO_PDF417, 3, 4, 9, 11};

// Taking the farthest corner includes the block's own width in the distance. The absolute value
// makes it independent of the side of the line the block lies on.
float FarthestVertex(const CodeConnBlock& block, const OV_LineSegmentEnhanced& line) {
    float farthest = 0;
    for (const OVPoint_<int>& vertex : block.vertices) {
        farthest = std::max(farthest, std::abs(line.CalcDistanceToPoint(vertex)));
    }
    return farthest;
}

bool IsMeasurable(const PatternSide& side) { return side.innermost && side.edge; }

// Both pointers must be set, so callers ask IsMeasurable first. A distance of 28 pixels over 14
// modules gives 2 pixels per module.
float GetModuleSize(const PatternSide& side, float modules) {
    return FarthestVertex(*side.innermost, *side.edge) / modules;
}

// Rates the match by how well the bar counts fit. Both sides together give 100 or 90, a single
// side 80 or 70, and too few bars on both leave the area unchanged.
void StoreStackedCodeMatch(LVX_CodeArea& area, const StackedCodePattern& pattern, const PatternSide& start,
                           const PatternSide& stop) {
    PDF417PatternInfo& record = area.pdf417;
    const int expectedBars = pattern.startBars + pattern.stopBars;
    const bool exactSide = start.count == pattern.startBars || stop.count == pattern.stopBars;
    // One exact side plus a sufficient total means that the other side has enough bars too. For
    // PDF417, 4 and 5 score 100 and 4 and 6 score 90, but 5 and 6 fail here and are rated by one
    // side below.
    if (start.count + stop.count >= expectedBars && exactSide) {
        area.formats.SetConfidence(pattern.group, start.count + stop.count == expectedBars ? 100 : 90);
        record.startFound = record.stopFound = true;
        // The patterns count as found even when they can't be measured; the widths then keep their
        // former values.
        if (!IsMeasurable(start) || !IsMeasurable(stop)) return;
        // The two sides may differ, for instance through perspective, so the smaller size becomes
        // the minimum and the larger the maximum. 28 / 14 = 2 and 45 / 18 = 2.5 are stored as 2
        // and 2.5.
        std::tie(record.minCodewordWidth, record.maxCodewordWidth) =
            std::minmax({GetModuleSize(start, pattern.startModules), GetModuleSize(stop, pattern.stopModules)});
        return;
    }

    // The start side takes precedence when both have enough bars.
    const bool startSide = start.count >= pattern.startBars;
    if (!startSide && stop.count < pattern.stopBars) return;
    const PatternSide& side = startSide ? start : stop;
    const int sideBars = startSide ? pattern.startBars : pattern.stopBars;
    area.formats.SetConfidence(pattern.group, side.count == sideBars ? 80 : 70);
    (startSide ? record.startFound : record.stopFound) = true;
    if (!IsMeasurable(side)) return;
    // With one side measured, there is no range, so both widths get the same value.
    record.minCodewordWidth = record.maxCodewordWidth =
        GetModuleSize(side, startSide ? pattern.startModules : pattern.stopModules);
}

// Symbols of small modules are enlarged, which has to be known before the kind is settled. Larger ones are measured
// later, and better.
void MeasureSmallModules(LVX_CodeArea& area, const StackedCodePattern& pattern, const PatternSide& start,
                         const PatternSide& stop) {
    constexpr float kLargestEnlarged = 2;
    float sum = 0;
    int sides = 0;
    const auto add = [&](const PatternSide& side, int bars, float modules) {
        // The module count holds for the complete pattern. With more or fewer bars the innermost
        // one lies elsewhere, and the quotient would be wrong.
        if (side.count != bars || !IsMeasurable(side)) return;
        sum += GetModuleSize(side, modules);
        ++sides;
    };
    add(start, pattern.startBars, pattern.startModules);
    add(stop, pattern.stopBars, pattern.stopModules);
    // Compares the mean without dividing: 1.5 and 2.1 add up to 3.6, less than 2 * 2, so 1.8 is
    // stored. With a mean of 2 or more the area's module size stays as it was.
    if (sides > 0 && sum < kLargestEnlarged * static_cast<float>(sides)) {
        area.moduleSize = sum / static_cast<float>(sides);
    }
}

}  // namespace

// The argument is a position in the member list, not an index into lines or blocks. Contour lines
// take precedence, so blocks must be set when there are none.
OV_LineSegmentEnhanced BarRun::LineOf(int member) const {
    const int index = members[member].index;
    if (contourLines) return (*contourLines)[index];
    OV_LineSegmentEnhanced side;
    CalcBarSideLines((*blocks)[index], side, sidePoint);
    return side;
}

// For blocks this is the stored long side, which spares working out the side line.
float BarRun::LengthOf(int member) const {
    const int index = members[member].index;
    return contourLines ? (*contourLines)[index].GetRealLength() : static_cast<float>((*blocks)[index].longSide);
}

// The vectors are reached through the line set, which therefore has to outlive the locator.
// Without a line set both pointers are null, and users must check them.
LVXBarcodeZoneLocatorBase::LVXBarcodeZoneLocatorBase(OVContourImg* contourImage, OVImgLineSet* lineSet)
    : contourImage(contourImage),
      lineSet(lineSet),
      lines(lineSet ? &lineSet->GetLinesVec() : nullptr),
      lineLinks(lineSet ? lineSet->GetContourChains() : nullptr) {}

// With blocks, a threshold of 10 and gaps of 5, 5, 15, 5, 5, 5, 30, 5, 5, FLT_MAX, the segments
// are 0-2, 3-6 and 7-9. The longest one, 3-6, takes in 0-2 across the gap of 15 but stops at 30,
// so the clusters are {0, 6} and {7, 9}.
int LVXBarcodeZoneLocatorBase::LocatorGroupLines(const std::vector<GroupMember>& members,
                                                 std::vector<std::pair<int, int>>& clusters, int key,
                                                 float gapThreshold, bool blockMembers) {
    clusters.clear();
    if (members.empty()) return -1;
    // The smallest segment that may join or found a cluster is three bars, or their six edges.
    const BarSegments segments(members, gapThreshold, blockMembers ? 3 : 6);

    // The main cluster grows from here even if this segment is below the smallest size, so a row
    // that isn't empty yields at least one cluster.
    const int longest = segments.Longest();
    int first = longest, last = longest;
    while (first > 0 && segments.HasNarrowGapBehind(first - 1) && segments.IsLargeEnough(first - 1)) --first;
    while (last + 1 < segments.Count() && segments.HasNarrowGapBehind(last) && segments.IsLargeEnough(last + 1)) ++last;
    clusters.emplace_back(segments.First(first), segments.Last(last));

    // The inner loop moves the seed along, so segments that have joined a cluster are not visited
    // again.
    for (int seed = first - 1; seed >= 0; --seed) {
        if (!segments.IsLargeEnough(seed)) continue;
        const int end = seed;
        // The segment at the group's end never joins another one here, it only stands alone.
        while (seed >= 2 && segments.HasNarrowGapBehind(seed - 1) && segments.IsLargeEnough(seed - 1)) --seed;
        clusters.emplace_back(segments.First(seed), segments.Last(end));
    }
    for (int seed = last + 1; seed < segments.Count(); ++seed) {
        if (!segments.IsLargeEnough(seed)) continue;
        const int start = seed;
        while (seed + 1 < segments.Count() && segments.HasNarrowGapBehind(seed) && segments.IsLargeEnough(seed + 1)) {
            ++seed;
        }
        clusters.emplace_back(segments.First(start), segments.Last(seed));
    }
    return FindClusterOf(members, clusters, key);
}

void LVXBarcodeZoneLocatorBase::LocatorBuildQuadLines(OV_LineSegment& axis, const OV_LineSegmentEnhanced& firstLine,
                                                      const OV_LineSegmentEnhanced& lastLine, const BarRun& run) {
    // This axis stands whenever none of the corrections below succeeds.
    axis.SetVertices(firstLine.CalcMiddlePointCoord(), lastLine.CalcMiddlePointCoord());
    const float firstLength = firstLine.GetRealLength(), lastLength = lastLine.GetRealLength();
    const bool unequal = std::abs(firstLength - lastLength) / std::min(firstLength, lastLength) >= 0.1f;
    if (!unequal || run.last - run.first < 2) return;

    // Shared length across the run is tried first. The search from the ends needs at least five
    // members, so that there are inner bars before the middle.
    if (MoveAxisToCommonBars(axis, run) || run.last - run.first < 4) return;
    const bool endSideFirst = firstLength < lastLength;
    // The end with the longer line is tried first. With 60 at the start and 100 at the end, a bar
    // of about 60 is sought from the end inwards, and failing that, one of about 100 from the
    // start.
    for (const bool startSide : {!endSideFirst, endSideFirst}) {
        if (MoveAxisEnd(axis, run, startSide, startSide ? lastLength : firstLength)) return;
    }
}

void LVXBarcodeZoneLocatorBase::LocatorRotateLines(const OV_LineSegmentEnhanced& mainLine,
                                                   OV_LineSegmentEnhanced& endLineA, OV_LineSegmentEnhanced& endLineB,
                                                   const OV_LineSegmentEnhanced& sideLineP,
                                                   const OV_LineSegmentEnhanced& sideLineQ,
                                                   const OV_LineSegmentEnhanced& referenceLine) {
    const float lengthP = sideLineP.GetRealLength(), lengthQ = sideLineQ.GetRealLength();
    const float shorter = std::min(lengthP, lengthQ), mainLength = mainLine.GetRealLength();
    // Small differences are tolerated: with a shorter side of 100, a main line of 104 stays and
    // one of 106 gives way to the side line.
    const bool moveToSide = mainLength > shorter && mainLength - shorter > 0.05f * shorter;

    OV_LineSegmentEnhanced side = mainLine;
    if (moveToSide) {
        side = lengthP < lengthQ ? sideLineP : sideLineQ;
        // Vertex 0 has to stay at the same end of the bars as the main line's, or the two end
        // lines would change places.
        if (PointOppositeWays(mainLine, side)) side.SwapVertices();
        endLineA.TranslateToPoint(side.GetVertex(0), LSPA_MIDDLE);
        endLineB.TranslateToPoint(side.GetVertex(1), LSPA_MIDDLE);
    }

    // A reference at right angles to the main line leaves the end lines with the directions they
    // came with.
    if (std::abs(mainLine.GetAngle(180) - referenceLine.GetAngle(180)) == 90) return;
    // Each end line turns about its own end of the side line by the angle it lacks to the
    // reference, so both become parallel to it.
    endLineA.Rotate(side.GetVertex(0), referenceLine.GetAngle(360) - endLineA.GetAngle(360));
    endLineB.Rotate(side.GetVertex(1), referenceLine.GetAngle(360) - endLineB.GetAngle(360));
    // The rotation leaves both lines pointing along the reference, so one is turned round to make
    // them run in opposite directions.
    if (!PointOppositeWays(endLineA, endLineB)) endLineA.SwapVertices();
}

void LVXBarcodeZoneLocatorBase::LocatorLineDistances(const PatternSide& start, const PatternSide& stop,
                                                     LVX_CodeArea& area) {
    const int microCount = start.microCount + stop.microCount;
    // Ragged bars speak for MicroPDF417, so fewer than two are accepted here. Exactly two fit
    // neither this case nor the next and leave the decision open.
    if ((start.count >= kPDF417Pattern.startBars || stop.count >= kPDF417Pattern.stopBars) && microCount < 2) {
        area.formats.AddFormats(BFG_PDF417);
        StoreStackedCodeMatch(area, kPDF417Pattern, start, stop);
    } else if (microCount > 2 && start.count - start.microCount < 3 && stop.count - stop.microCount < 4) {
        area.formats.AddFormats(BFG_MICRO_PDF417);
        // This case can be reached with few bars, such as 2 at the start and 1 at the stop; the
        // group is then added without a confidence being set.
        StoreStackedCodeMatch(area, kMicroPDF417Pattern, start, stop);
    } else {
        // Both groups remain possible, and the module size is estimated from the MicroPDF417
        // pattern where its bar counts match exactly.
        area.formats.AddFormats(BFG_PDF417 | BFG_MICRO_PDF417);
        area.formats.SetConfidence(BFG_MICRO_PDF417, 65);
        MeasureSmallModules(area, kMicroPDF417Pattern, start, stop);
    }
}

bool LineCountsBelowThresholds(const LVXBarcodeZoneLocatorBase& locator, int line, int threshold, int threshold2) {
    // A missing line set or an index out of range, including -1 for no line, gives false.
    if (!locator.lines || line < 0 || static_cast<size_t>(line) >= locator.lines->size()) return false;
    const OV_ContourLine& contourLine = (*locator.lines)[line];
    // This limit must be settled before the second is derived from it. A line of 200 pixels gets
    // 200 / 64 = 3 for the mean and 4 for the maximum; lines shorter than 128 get 1 and 2.
    if (threshold == -1) threshold = std::max(1, contourLine.GetPixelLength() / 64);
    if (threshold2 == -1) threshold2 = threshold + 1;
    const auto& deviation = contourLine.deviation;
    // Deviations to both sides of the line are tested separately, so a bulge on one side can't be
    // balanced by one on the other.
    return deviation.meanPositive < threshold && deviation.maxPositive < threshold2 &&
           deviation.meanNegative < threshold && deviation.maxNegative < threshold2;
}

}  // namespace orvane::lvx
