/*
 * Builds short probe lines at one end of a DataBar row, so that finders near that end are read
 * from lines that begin and stop on matching bars. The end of each whole line is measured, the
 * commonest extents are applied to all usable lines, and their ends are then moved to a common
 * colour and on to the end of a run. BuildEdgeAlignedLines runs these steps and stores the lines
 * by kind in their entries; the two search functions at the end look for finders on them. The
 * whole lines must be laid before, since the others are cut from them.
 */
#include "main/lvx_barcodezoneformatdetection/classifiers/databar_aligned_lines.h"

#include <algorithm>
#include <cstdlib>

#include "main/lvx_barcodezoneformatdetection/classifiers/bar_probes.h"
#include "platform/base/mathutils.h"
#include "platform/imaging/ink.h"

namespace orvane::lvx {
namespace {

constexpr int kOutside = -1;  // colour

// The pixels of a line, by their coordinate on the axis that it mostly follows.
class LinePixels {
public:
    LinePixels(const OVMatrix& image, const OV_LineSegmentEnhanced& line)
        : mImage(image), mLine(line), mAxis(line.GetLineDirectionStatus()) {}

    int PlaceOf(const OVPoint_<int>& point) const { return point[mAxis]; }
    // A line without extent on its axis counts as running forward.
    int Direction() const { return PlaceOf(mLine.GetEndPoint()) < PlaceOf(mLine.GetStartPoint()) ? -1 : 1; }
    OVPoint_<int> At(int place) const {
        // The other coordinate is computed from the line, so places before its start and behind
        // its end work too.
        return mAxis == 0 ? OVPoint_<int>(place, MathUtils::round(mLine.CalcY(place)))
                          : OVPoint_<int>(MathUtils::round(mLine.CalcX(place)), place);
    }
    int ColourAt(int place) const {
        const OVPoint_<int> point = At(place);
        return mImage.isValidPoint(point) ? mImage.ptr(point.y)[point.x] : kOutside;
    }

    // The nearest pixel of the colour, before or behind; the place itself when there is none.
    int FindColour(int place, int colour) const {
        int before = place, behind = place;
        // Both sides move one pixel per round, and a tie goes to the one behind. The search goes
        // on while either side is still in the image.
        while (ColourAt(before) != kOutside || ColourAt(behind) != kOutside) {
            if (ColourAt(behind) == colour) return behind;
            if (ColourAt(before) == colour) return before;
            --before;
            ++behind;
        }
        return place;
    }
    // The end of the run in that direction. When the image ends first, the first pixel beyond its other end; outside
    // the image when there is none.
    int FindEndOfRun(int place, int step) const {
        // The place must lie in the image: outside, kOutside would match itself and the loop would
        // not end.
        const int colour = ColourAt(place);
        int end = place;
        while (ColourAt(end + step) == colour) end += step;
        // With the border after pixel 99 and a run from 90 to 99, a search forward from 95 finds
        // the image's end and returns 89 instead.
        if (ColourAt(end + step) != kOutside) return end;
        while (ColourAt(place) == colour) place -= step;
        return place;
    }

private:
    const OVMatrix& mImage;
    // Kept as a reference, so a caller that changes its line while using this object must pass a
    // copy.
    const OV_LineSegmentEnhanced& mLine;
    int mAxis;
};

// How far the last runs reach back from a line's end, and how far the one that the end cuts reaches out.
struct EndExtent {
    bool isValid = false;
    int back = 0, out = 0;  // pixels
};

EndExtent MeasureEnd(const DataBarScanRecord& scan, const OV_LineSegmentEnhanced& outward, Specks specks) {
    constexpr int kRunsBefore = 4, kPixelsBehind = 5;
    if (outward.GetStartPoint() == outward.GetEndPoint()) return {};
    OV_BinaryImageProbeLine line = ProbeBars(scan.image, outward, specks);
    const auto distance = [&](size_t firstRun) {
        // Read anew on each call, because extending the probe line changes its runs.
        const SegmentInfo &first = line.GetSegmentInfoVector()[firstRun], &last = line.GetSegmentInfoVector().back();
        return MathUtils::round(static_cast<float>(
            OVPoint_<int>(first.startX, first.startY).DistanceTo(OVPoint_<int>(last.endX, last.endY))));
    };
    const size_t runCount = line.GetSegmentInfoVector().size();
    if (runCount == 0) return {};
    EndExtent extent;
    // Reaches back over the last four runs, or over all of them when there are fewer.
    extent.back = distance(runCount - std::min<size_t>(runCount, kRunsBefore));
    line.ExtendProbeLine(kPixelsBehind);
    // After the extension this spans from the start of the run that was last to the new end. The
    // size test keeps the index valid should the extended line have fewer runs.
    if (line.GetSegmentInfoVector().size() >= runCount) extent.out = distance(runCount - 1);
    extent.isValid = line.GetSegmentInfoVector().size() > kRunsBefore;
    return extent;
}

// The mean of the largest group of extents that are alike.
int FindCommonExtent(const std::vector<EndExtent>& extents, int EndExtent::*extent, int tolerance) {
    // Each valid extent serves once as the centre of a group. For 40, 42, 43 and 80 with a
    // tolerance of 5, the first three win and give 125 / 3 = 41; without a valid extent the result
    // is 0.
    int best = 0, mostMembers = 0;
    for (const EndExtent& centre : extents) {
        int64_t sum = 0;
        int members = 0;
        for (const EndExtent& other : extents) {
            if (!centre.isValid || !other.isValid || std::abs(other.*extent - centre.*extent) > tolerance) continue;
            sum += other.*extent;
            ++members;
        }
        // Also skips invalid centres, whose groups are empty, so the division below never meets a
        // zero. Of equal groups the first one stays.
        if (members <= mostMembers) continue;
        mostMembers = members;
        best = static_cast<int>(sum / members);
    }
    return best;
}

// From `back` pixels before the line's end to `out` pixels behind it, as far as the image reaches.
OV_LineSegmentEnhanced CutEnd(const OVMatrix& image, const OV_LineSegmentEnhanced& outward, int back, int out) {
    const int length = MathUtils::truncate(outward.GetRealLength());
    // The part of the line to skip: a length of 200 with 50 to keep gives 0.75, so the cut starts
    // three quarters along. When back exceeds the length, the whole line is kept.
    const double share = length > 0 ? static_cast<double>(std::max(length - back, 0)) / length : 0;
    const OVPoint_<int>&start = outward.GetStartPoint(), &end = outward.GetEndPoint();
    const auto blend = [&](int axis) {
        return MathUtils::round(
            static_cast<float>(start[axis] + share * (static_cast<double>(end[axis]) - start[axis])));
    };
    OV_LineSegmentEnhanced cut(OVPoint_<int>(blend(0), blend(1)), end);
    cut.StretchLength(LSPA_SECOND, out, LSLTM_PIXELS);
    // Clipping is done on a copy and only the end is taken over, so that the start stays where the
    // common extent put it.
    OV_LineSegmentEnhanced inside = cut;
    if (inside.MakeLineInBounds(image.GetCols(), image.GetRows())) cut.SetEndPoint(inside.GetEndPoint());
    return cut;
}

// Ends on another colour than most move to the nearest pixel of that colour.
void SnapToCommonColour(const OVMatrix& image, std::vector<OV_LineSegmentEnhanced>& cuts, bool isStart) {
    const auto vertexOf = [&](const OV_LineSegmentEnhanced& cut) {
        return isStart ? cut.GetStartPoint() : cut.GetEndPoint();
    };
    const auto colourOf = [&](const OV_LineSegmentEnhanced& cut) {
        const OVPoint_<int> point = vertexOf(cut);
        return image.isValidPoint(point) ? image.ptr(point.y)[point.x] : kOutside;
    };
    int paper = 0, ink = 0;
    for (const OV_LineSegmentEnhanced& cut : cuts) {
        paper += colourOf(cut) == 0;
        ink += colourOf(cut) == kInk;
    }
    // A tie goes to ink. Ends outside the image have no vote and are not moved either.
    const int colour = paper > ink ? kPaper : kInk;
    for (OV_LineSegmentEnhanced& cut : cuts) {
        if (colourOf(cut) == kOutside || colourOf(cut) == colour) continue;
        // The copy keeps the pixels' geometry fixed while the cut itself is changed.
        const OV_LineSegmentEnhanced line = cut;
        const LinePixels pixels(image, line);
        const OVPoint_<int> moved = pixels.At(pixels.FindColour(pixels.PlaceOf(vertexOf(cut)), colour));
        isStart ? cut.SetStartPoint(moved) : cut.SetEndPoint(moved);
    }
}

// Both ends move outward to the end of their run. False when one lies outside the image.
bool CompleteEndRuns(const OVMatrix& image, OV_LineSegmentEnhanced& cut) {
    const OV_LineSegmentEnhanced line = cut;
    const LinePixels pixels(image, line);
    const int start = pixels.PlaceOf(line.GetStartPoint()), end = pixels.PlaceOf(line.GetEndPoint());
    // Must come before the runs are followed, since FindEndOfRun needs a place inside the image.
    if (pixels.ColourAt(start) == kOutside || pixels.ColourAt(end) == kOutside) return false;
    const int outerStart = pixels.FindEndOfRun(start, -pixels.Direction());
    const int outerEnd = pixels.FindEndOfRun(end, pixels.Direction());
    // The cut is changed even when the result is false; the caller then leaves it out.
    cut.SetVertices(pixels.At(outerStart), pixels.At(outerEnd));
    return pixels.ColourAt(outerStart) != kOutside && pixels.ColourAt(outerEnd) != kOutside;
}

}  // namespace

bool BuildEdgeAlignedLines(const DataBarScanRecord& scan, DataBarLineKind kind,
                           std::vector<DataBarProbeEntry>& entries) {
    constexpr int kUsualTolerance = 5;
    constexpr float kLeastBuilt = 0.5f;
    const Specks specks = scan.wideModule ? Specks::kFolded : Specks::kKept;
    const auto outwardLineOf = [&](const DataBarProbeEntry& entry) {
        OV_LineSegmentEnhanced line = entry.lines[DBL_WHOLE];
        // Reversed for the start, so that the end to be measured is the line's last point for both
        // kinds.
        if (kind == DBL_AT_START) line.SwapVertices();
        return line;
    };

    std::vector<EndExtent> extents;
    extents.reserve(entries.size());
    for (const DataBarProbeEntry& entry : entries) extents.push_back(MeasureEnd(scan, outwardLineOf(entry), specks));
    // A module size of -1 means unknown and allows 5 pixels; otherwise two modules, so 3.6 gives
    // 7.
    const int tolerance = scan.moduleSize == -1 ? kUsualTolerance : MathUtils::truncate(2 * scan.moduleSize);
    const int back = FindCommonExtent(extents, &EndExtent::back, tolerance);
    const int out = FindCommonExtent(extents, &EndExtent::out, tolerance);

    std::vector<OV_LineSegmentEnhanced> cuts;
    // Runs parallel to cuts, since entries without a valid extent have none. The pointers hold
    // because entries is not resized here.
    std::vector<DataBarProbeEntry*> owners;
    for (size_t i = 0; i < entries.size(); ++i) {
        // Cleared for skipped entries too, so no line of an earlier build remains.
        entries[i].lines[kind] = {};
        if (!extents[i].isValid) continue;
        cuts.push_back(CutEnd(*scan.image, outwardLineOf(entries[i]), back, out));
        owners.push_back(&entries[i]);
    }
    // Starts and ends vote separately. Both must be settled before the runs are completed, or
    // lines would stop on bars of different colours.
    SnapToCommonColour(*scan.image, cuts, true);
    SnapToCommonColour(*scan.image, cuts, false);

    int built = 0;
    for (size_t i = 0; i < cuts.size(); ++i) {
        if (!CompleteEndRuns(*scan.image, cuts[i])) continue;
        if (kind == DBL_AT_START) cuts[i].SwapVertices();  // all lines of an entry run the same way
        const OV_BinaryImageProbeLine line = ProbeBars(scan.image, cuts[i], specks);
        if (line.GetSegmentInfoVector().empty()) continue;
        const int lastPoint = line.GetSegmentInfoVector().back().endOffset;
        owners[i]->lines[kind] = line;
        owners[i]->offsets[kind] = kind == DBL_AT_START ? -lastPoint : lastPoint;
        ++built;
    }
    // At least half of the entries need a line: with 10 entries, 5 are enough.
    return built >= MathUtils::round(kLeastBuilt * entries.size());
}

bool FindFinderItemsOnAlignedLines(DataBarScanRecord& scan, DataBarLineKind kind,
                                   std::vector<DataBarFinderItem>& items) {
    // The lines are built into the scan's own entries and stay there for later use; without enough
    // of them no search is made.
    return BuildEdgeAlignedLines(scan, kind, scan.lines) && FindFinderItems(scan, scan.lines, kind, items);
}

bool FindFinderItemsBetweenEdges(const DataBarScanRecord& scan, const OV_LineSegmentEnhanced& first,
                                 const OV_LineSegmentEnhanced& last, const DataBarSearchOrder& order,
                                 std::vector<DataBarFinderItem>& items) {
    // A copy of the row's quad keeps its two ends and takes the given lines as its long edges.
    OV_Quad quad = scan.quad;
    quad.GetEdges()[0] = first;
    quad.GetEdges()[2] = last;
    quad.InitQuad();
    std::vector<DataBarProbeEntry> entries = LayDataBarProbeLines(scan, quad);
    // Stops at the first kind that yields finders, so the order decides which lines are tried at
    // all. Whole lines are already laid and need no building.
    return std::any_of(order.begin(), order.end(), [&](DataBarLineKind kind) {
        return (kind == DBL_WHOLE || BuildEdgeAlignedLines(scan, kind, entries)) &&
               FindFinderItems(scan, entries, kind, items);
    });
}

}  // namespace orvane::lvx
