/*
 * Turns one sorted group of parallel bar edges into barcode zones. Locate sends a group with few
 * edges to the short-group path; otherwise it replaces the members' offsets with the gaps to their
 * neighbours, rejects gratings, looks for codeword columns and splits the group at wide gaps. Each
 * part is trimmed to proper outer edges, framed by four corners, compared with the zones already
 * known, and then appended. The steps share the members, whose offsets change meaning on the way,
 * and the status of the lines, which records what has been examined.
 */
#include "localization/locators/lines/one_d_line_locator.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <map>

#include "localization/shapes/bar_line_geometry.h"
#include "pipeline/geometry_helpers.h"
#include "platform/base/ovlog.h"
#include "platform/imaging/ov_color.h"
#include "platform/imaging/ov_draw.h"
#include "settings/barcode_format.h"
#include "settings/mode_values.h"

namespace orvane::lvx {

// A stretch of the group without a wide gap.
struct LVX1DLineLocator::Run {
    int first, last;  // members
    bool holdsMedian;
    const StackedColumns* columns;  // null for ordinary codes
};

// A request for GS1 Composite switches on all three flags, because such a symbol joins a linear
// part, DataBar among others, with a part in MicroPDF417 or PDF417.
LVX1DLineLocator::LVX1DLineLocator(OVContourImg* contourImage, OVImgLineSet* lineSet, std::vector<uint8_t>& status,
                                   uint64_t formats)
    : LVXBarcodeZoneLocatorBase(contourImage, lineSet),
      LVXLineSegsLocatorBase(contourImage, lineSet, status, formats),
      mWantsPdf417(formats & (BF_PDF417 | BF_GS1_COMPOSITE)),
      mWantsMicroPdf417(formats & (BF_MICRO_PDF417 | BF_GS1_COMPOSITE)),
      mWantsDataBar(formats & (BF_GS1_DATABAR | BF_GS1_COMPOSITE)) {}

void LVX1DLineLocator::MarkExamined(const std::vector<GroupMember>& members, int first, int last) const {
    for (int i = first; i <= last; ++i) StatusOf(members[i].index) |= LS_EXAMINED;
}

bool LVX1DLineLocator::Locate(Areas& areas, ParallelLineGroup& group, const std::vector<WideGap>& gaps, int seed,
                              int level, bool toleratesHoles) {
    constexpr float kLeastSeed = 10, kLeastSeedOfShortGroup = 50, kMostUnequalGap = 4, kMostUnequalColumn = 1.05f;
    constexpr int kFewestEdges = 7, kFewestEdgesOfMicroPdf417 = 5;
    std::vector<GroupMember>& members = group.members;
    const int count = static_cast<int>(members.size());
    if (Line(seed).GetRealLength() < kLeastSeed) return false;
    // Five or six edges may still be a MicroPDF417 if the seed is longer than 50 pixels. Whatever
    // comes of it, the lines are marked as examined, those other than the seed with LS_RECONSIDER
    // added.
    if (count < kFewestEdges) {
        if (count >= kFewestEdgesOfMicroPdf417 && Line(seed).GetRealLength() > kLeastSeedOfShortGroup) {
            LocateMicroPdf417FromShortGroup(areas, members, seed, level);
        }
        for (const GroupMember& member : members) {
            StatusOf(member.index) |= member.index == seed ? LS_EXAMINED : LS_EXAMINED | LS_RECONSIDER;
        }
        return false;
    }
    // Has to be taken while the offsets are still positions; the loop below replaces them.
    const float span = members.back().offset - members.front().offset;
    std::vector<float> sortedGaps;
    // Goes upwards because each step needs the next member's old position. Positions 0, 3 and 9
    // become gaps 3 and 6, and the last member, which has no successor, gets FLT_MAX. From here on
    // an offset is the gap to the next edge.
    for (int i = 0; i + 1 < count; ++i) {
        members[i].offset = members[i + 1].offset - members[i].offset;
        sortedGaps.push_back(members[i].offset);
    }
    members.back().offset = FLT_MAX;
    if (IsEvenlyStriped(members)) {
        MarkExamined(members, 0, count - 1);
        return false;
    }
    const StackedColumns columns = AnalyzeStackedColumns(*this, members, span, Line(seed));
    std::sort(sortedGaps.begin(), sortedGaps.end());
    // Columns allow 5 percent above the widest one. Otherwise the limit is four times the median
    // gap, so a median of 3 pixels gives 12.
    const float widestGap =
        columns.isFound ? kMostUnequalColumn * columns.widest : kMostUnequalGap * sortedGaps[(count - 1) / 2];
    std::vector<std::pair<int, int>> clusters;
    const int mainCluster =
        LocatorGroupLines(members, clusters, group.median >= 0 ? group.median : seed, widestGap, false);
    if (columns.isFound && clusters.size() > 1) clusters.resize(1);

    bool hasZone = false;
    for (int i = 0; i < static_cast<int>(clusters.size()); ++i) {
        Run run{clusters[i].first, clusters[i].second, i == mainCluster, columns.isFound ? &columns : nullptr};
        if (!FindEnds(run, members)) continue;
        const Outcome outcome = MakeZone(areas, group, gaps, run, seed, toleratesHoles);
        if (outcome == Outcome::kEnd) return false;
        hasZone |= outcome == Outcome::kZone;
    }
    return hasZone;
}

// Equal gaps nearly everywhere are those of a grating, not of a code.
bool LVX1DLineLocator::IsEvenlyStriped(const std::vector<GroupMember>& members) const {
    constexpr int kOtherGaps = 6, kFewestEqualGaps = 4;
    const int count = static_cast<int>(members.size()), middle = (count - 1) / 2;
    // The gap in the middle of the row sets the measure, not the median by size. The offsets must
    // already be gaps, and the last member stays out because its offset is FLT_MAX.
    const float gap = members[middle].offset, tolerance = 0.1f * gap;
    const auto isEqual = [&](int i) {
        return members[i].offset > gap - tolerance && members[i].offset < gap + tolerance;
    };
    int high = middle + 1, low = middle - 1;
    while (high < count - 1 && isEqual(high)) ++high;
    while (low >= 0 && isEqual(low)) --low;
    // Both places lie just outside the equal stretch, so their difference is one more than the
    // number of equal gaps. With 20 edges it must exceed 14, which takes at least 14 equal gaps in
    // a row out of 19.
    return high - low > std::max(count - kOtherGaps, kFewestEqualGaps);
}

// A code begins with the left edge of a bar and ends with the right edge of one.
bool LVX1DLineLocator::FindEnds(Run& run, const std::vector<GroupMember>& members) const {
    constexpr int kFewestEdges = 4;
    const int begin = run.first, end = run.last;
    const int firstColumn = run.columns ? run.columns->first : -1, lastColumn = run.columns ? run.columns->last : -1;
    // An edge that bounds the codeword columns ends the trimming even if it looks the wrong way,
    // so a stacked code keeps its columns.
    int first = begin, last = end;
    while (first <= end && members[first].sameDirection && first != firstColumn) ++first;
    while (last >= begin && !members[last].sameDirection && last != lastColumn) --last;
    // These two calls mark what lies outside the trimmed run, over the whole group. If trimming
    // used up the run, the clamped bounds mark all of it.
    MarkExamined(members, 0, std::min(first, end + 1) - 1);
    MarkExamined(members, std::max(last, begin - 1) + 1, static_cast<int>(members.size()) - 1);
    run.first = first;
    run.last = last;
    if (first > end || last < begin) return false;
    if (last - first >= kFewestEdges) return true;
    MarkExamined(members, first, last);
    return false;
}

bool LVX1DLineLocator::FindCorners(const ParallelLineGroup& group, const Run& run, int seed,
                                   OVQuadPoints& corners) const {
    const std::vector<GroupMember>& members = group.members;
    const OV_ContourLine &firstLine = Line(members[run.first].index), &lastLine = Line(members[run.last].index);
    OV_LineSegment axis;
    LocatorBuildQuadLines(axis, firstLine, lastLine, {members, run.first, run.last, lines});
    // The group's corners go from one outermost line to the other at one end of the bars and come
    // back at the other end, so these two lines run in opposite directions.
    OV_LineSegmentEnhanced upper(group.quad[0], group.quad[1]), lower(group.quad[2], group.quad[3]);
    OV_LineSegmentEnhanced reference = Line(group.median >= 0 ? group.median : seed);
    if (!run.holdsMedian) {
        // A line of its own, from the middle of the run outwards.
        const int middle = (run.first + run.last) / 2;
        // Looks for a line with the seed's direction from the middle to the right, then to the
        // left; the second loop stops at once if the first found one. With none at all, the frame
        // and reference of the whole group stay in use.
        int own = middle;
        while (own <= run.last && !members[own].sameDirection) ++own;
        if (own > run.last) own = middle - 1;
        while (own >= run.first && !members[own].sameDirection) --own;
        if (own >= run.first) {
            reference = Line(members[own].index);
            OVQuadPoints around;
            BuildRectAroundSegment(reference, around, -1);
            upper.SetVertices(around[0], around[1]);
            lower.SetVertices(around[2], around[3]);
        }
    }
    const int turn = std::abs(reference.GetAngle(360) - Line(seed).GetAngle(360));
    // A reference at 190 degrees to a seed at 10 looks against it and is swapped; 350 to 10
    // differs by 340 and is left as it is.
    if (turn >= 91 && turn <= 270) reference.SwapVertices();
    LocatorRotateLines(reference, upper, lower, firstLine, lastLine, {axis.GetStartPoint(), axis.GetEndPoint()});
    return FindRowCorners(upper, lower, firstLine, lastLine, mWidth, mHeight, corners);
}

LVX1DLineLocator::Outcome LVX1DLineLocator::MakeZone(Areas& areas, const ParallelLineGroup& group,
                                                     const std::vector<WideGap>& gaps, const Run& run, int seed,
                                                     bool toleratesHoles) {
    constexpr int kSmallZoneShift = 5, kShortRun = 10;
    const std::vector<GroupMember>& members = group.members;
    OVQuadPoints corners;
    if (!FindCorners(group, run, seed, corners)) return Outcome::kEnd;
    bool isReversed = run.columns && run.columns->isReversed;
    // Cross product of the first two edges, in 64 bits so that large coordinates do not overflow.
    // Corners (0,0), (10,0), (10,5) give 50, clockwise in an image; zero or less reverses the
    // order, and isReversed flips with it.
    const int64_t turn = int64_t{corners[1].x - corners[0].x} * (corners[2].y - corners[1].y) -
                         int64_t{corners[1].y - corners[0].y} * (corners[2].x - corners[1].x);
    if (turn < 1) {
        std::reverse(corners.begin(), corners.end());
        isReversed = !isReversed;
    }
    const OVQuadPoints turned{corners[2], corners[3], corners[0], corners[1]};
    const bool isKnown = std::any_of(areas.begin(), areas.end(), [&](const OVRef<LVX_CodeArea>& area) {
        return area->GetVertices() == corners || area->GetVertices() == turned;
    });
    if (isKnown) return Outcome::kNoZone;

    auto area = MakeOVRefOfObject<LVX_CodeArea>(mWidth, mHeight);
    area->SetVertices(corners);
    // Small means below 1/32 of the image, 60000 of 1920000 pixels. Larger zones and stacked codes
    // skip the contour test.
    const auto smallZone = static_cast<float>(int64_t{mWidth} * mHeight >> kSmallZoneShift);
    if (!run.columns && area->GetArea() < smallZone && IsZoneCoveredByBlobs(*area, gaps)) {
        MarkExamined(members, 0, static_cast<int>(members.size()) - 1);
        return Outcome::kNoZone;
    }
    area->directionState = RD_ALONG_FIRST_EDGE;
    area->angle = area->GetOrientationAngle(360);
    area->localizationMode = LM_LINES;
    DrawZone(*area);
    if (run.columns) {
        DescribeStackedCode(area, members, run, isReversed);
    } else {
        area->formats.groups = BFG_LINEAR | BFG_PDF417 | BFG_DATABAR;
    }
    if (AreHolesOfManyContours(members)) {
        if (!toleratesHoles) return Outcome::kEnd;
        area->allowEdgeExtension = false;
    }
    RemoveUnwantedFormats(area->formats);
    for (int i = run.first; i <= run.last; ++i) area->sourceLines.push_back(members[i].index);
    areas.push_back(area);
    // A run of up to ten edges counts as short. The zone is already in the list, so kEnd here
    // stops the search without taking it back.
    return MarkLinesInQuad(area->GetVertices(), LS_IN_BARS, run.last - run.first < kShortRun) ? Outcome::kZone
                                                                                              : Outcome::kEnd;
}

// Start and stop patterns are told by the edges beside the codeword columns.
void LVX1DLineLocator::DescribeStackedCode(const OVRef<LVX_CodeArea>& area, const std::vector<GroupMember>& members,
                                           const Run& run, bool isReversed) const {
    constexpr float kMostRagged = 0.12f, kModulesOfBothWidths = 34;
    const StackedColumns& columns = *run.columns;
    const auto collect = [&](int first, int last, bool isOpposite) {
        PatternSide side;
        for (int i = std::max(first, 0); i <= last; ++i) {
            const OV_ContourLine& line = Line(members[i].index);
            const auto length = static_cast<float>(line.GetPixelLength());
            if (members[i].sameDirection == isOpposite) ++side.count;
            if (static_cast<float>(line.GetPointCount()) - length > kMostRagged * length) ++side.microCount;
        }
        return side;
    };
    // Take a run from 0 to 30 with columns from 8 to 22. Upright, the start side is 0 to 7 and the
    // stop side 22 to 30; reversed, the parts are 0 to 8 and 23 to 30 before the swap. Either way
    // the edge that bounds the columns falls to the stop side.
    PatternSide start = collect(run.first, isReversed ? columns.first : columns.first - 1, false);
    PatternSide stop = collect(isReversed ? columns.last + 1 : columns.last, run.last, true);
    if (isReversed) std::swap(start, stop);
    LocatorLineDistances(start, stop, *area);
    area->pdf417.locatedByScan = true;
    area->pdf417.minCodewordWidth = columns.narrowest;
    area->pdf417.maxCodewordWidth = columns.widest;
    area->pdf417.locatorScore = columns.areMany ? 100 : 0;
    // This is the mean of both widths over 17 modules: 172 and 168 pixels give 10.
    area->moduleSize = (columns.widest + columns.narrowest) / kModulesOfBothWidths;
    if (!isReversed) return;
    const OVQuadPoints& p = area->GetVertices();
    area->SetVertices(OVQuadPoints{p[2], p[3], p[0], p[1]});
}

// The spaces are holes of their own in a body of ink.
bool LVX1DLineLocator::AreHolesOfManyContours(const std::vector<GroupMember>& members) const {
    constexpr int kHole = 1;
    constexpr double kMostOfOneContour = 0.6;
    std::map<int, int> linesOfContour;
    int holes = 0, most = 0;
    for (const GroupMember& member : members) {
        const OV_ContourLine& line = Line(member.index);
        holes += line.GetStatus() == kHole;
        most = std::max(most, ++linesOfContour[line.GetStartContourId()]);
    }
    const auto count = static_cast<int>(members.size());
    // Of 11 lines, 5 on holes suffice, but no contour may own more than 6. One hole that frames
    // most of the edges therefore does not count.
    return holes >= count / 2 && holes > 0 && kMostOfOneContour * count > most;
}

void LVX1DLineLocator::RemoveUnwantedFormats(BarcodeFormatContainer& formats) const {
    if (!mWantsMicroPdf417) formats.RemoveFormats(BFG_MICRO_PDF417);
    if (!mWantsPdf417) formats.RemoveFormats(BFG_PDF417);
    if (!mWantsDataBar) formats.RemoveFormats(BFG_DATABAR);
}

void LVX1DLineLocator::DrawZone(const LVX_CodeArea& area) {
    constexpr int kLogLevel = 5, kColour[3] = {0, 255, 0}, kGreyToColour = 8, kWidth = 3;
    constexpr const char* kName = "LineAssembleResult.png";
    if (!AllowLogging(kLogLevel, LOG_MODE_IMAGE)) return;
    // The copy is made for the first logged zone only and reused, so later pictures show the
    // earlier zones too.
    if (!mDebugImage) {
        mDebugImage = MakeOVRefOfObject<OVMatrix>();
        OVColor::ConvertColor(*contourImage->GetBinaryImage(), *mDebugImage, kGreyToColour);
    }
    OVDraw draw(*mDebugImage, kColour, kWidth);
    const OVQuadPoints& p = area.GetVertices();
    for (int i = 0; i < 4; ++i) {
        draw.DrawLine(p[i], p[(i + 1) % 4]);
        OVDraw::DrawTextStr(*mDebugImage, std::to_string(i), p[i], 0.5, kColour);
    }
    if (AllowLogging(kLogLevel, LOG_MODE_TEXT)) OVLog::m_instance.WriteTextLog(kLogLevel, "%s", kName);
    WriteImgLog(OVMatrixWrite(), *mDebugImage, kLogLevel, kName);
}

}  // namespace orvane::lvx
