/*
 * Turns the line groups found along both axes of a QR code into a grid of crossings and publishes
 * it. The shared state is mLineLists, one list of group indices for each axis. Unless the lists
 * are ready, they are collected, sorted, trimmed to the finders' borders and cleared of
 * duplicates, in this order, since duplicates are sought among neighbours in the sorted list. Both
 * ways then go through interpolation and crossing.
 */
#include <algorithm>
#include <cmath>

#include "deformation/gridfit/qr_grid.h"
#include "platform/base/mathutils.h"

namespace orvane::lvx {

// Without a grid nothing is published and the corners stay as they were. The corners are taken
// from the grid only if the lists came ready or all four outer borders are known.
void ResistDeformationQRCode::BuildQRCrossingGrid() {
    if (mLineListsReady) {
        for (std::vector<int>& list : mLineLists) {
            // Groups may have merged since the lists were filled.
            for (int& line : list) line = mContext.Representative(line);
            std::erase(list, kNone);
        }
    } else {
        for (std::vector<int>& list : mLineLists) list.clear();
        CollectLongLines();
        SortLinesAcross();
        TrimToFinders();
        for (std::vector<int>& list : mLineLists) DropDuplicates(list);
    }
    InterpolateBetweenAnchors();
    EqualiseCounts();
    const OVRef<GridPointPositionInfo> grid = CrossLines();
    if (!grid) return;
    if (mLineListsReady || HasAllBorders()) {
        mOutputCorners = CornersOf(*grid);
    }
    PublishGrid(*grid, true);
}

// Either finder along the same side of the code can supply the border; the first one found does.
int ResistDeformationQRCode::FinderBorder(int corner, int otherCorner, int axis, int border) const {
    for (int i : {corner, otherCorner}) {
        if (mFinders[i].found) return mContext.Representative(mFinders[i].groups[axis][border]);
    }
    return kNone;
}

// Top and bottom for axis 0, left and right for axis 1.
std::array<int, 2> ResistDeformationQRCode::BordersOf(int axis) const {
    if (axis == 0) {
        return {FinderBorder(kTopLeft, kTopRight, 0, 0), FinderBorder(kBottomRight, kBottomLeft, 0, kFinderModules)};
    }
    return {FinderBorder(kTopLeft, kBottomLeft, 1, 0), FinderBorder(kTopRight, kBottomRight, 1, kFinderModules)};
}

bool ResistDeformationQRCode::HasAllBorders() const {
    const std::array<int, 2> rows = BordersOf(0), columns = BordersOf(1);
    // Relies on kNone being smaller than every valid index.
    return std::min({rows[0], rows[1], columns[0], columns[1]}) != kNone;
}

void ResistDeformationQRCode::TrimToFinders() {
    for (int axis : {0, 1}) TrimToBorders(mLineLists[axis], BordersOf(axis)[0], BordersOf(axis)[1]);
}

// Two pieces that were traced along one border: the longer one stays.
void ResistDeformationQRCode::DropDuplicates(std::vector<int>& list) const {
    // With modules of 10 pixels, lines less than 1.5 pixels apart count as one border.
    const float nearest = 0.15f * mContext.moduleSize;
    const auto extentOf = [this](int index) {
        const GroupedLine& line = mContext.groups[index];
        return line.LastPoint()[line.direction] - line.FirstPoint()[line.direction];
    };
    std::vector<int> kept;
    int previous = kNone, reference = kNone;  // the last lines that lay beside each other
    for (int line : list) {
        float distance = nearest;
        bool isSame = false;
        if (previous != kNone) {
            distance = mContext.groups[previous].AverageDistanceTo(mContext.groups[line]);
            isSame = distance >= 0 && distance < nearest;
        }
        // A negative distance means that the two pieces can't be compared directly, as when one
        // follows the other. Then both are measured from the line before: at 20.4 and 21.2 pixels
        // from it they differ by 0.8 and are one border.
        if (distance < 0 && reference != kNone) {
            const GroupedLine& beside = mContext.groups[reference];
            const float first = beside.AverageDistanceTo(mContext.groups[previous]),
                        second = beside.AverageDistanceTo(mContext.groups[line]);
            isSame = first > 0 && second > 0 && std::abs(first - second) < nearest;
        }
        // At equal length the later piece replaces the earlier one.
        if (isSame && extentOf(line) < extentOf(previous)) continue;
        kept.push_back(line);
        if (isSame) {
            std::erase(kept, previous);
            previous = line;
        } else if (distance >= 0) {
            // A line that couldn't be compared is kept, but doesn't become the one that later
            // lines are measured against.
            reference = previous;
            previous = line;
        }
    }
    list = std::move(kept);
}

// QR codes are square: the lines that cover least of the code are surplus.
void ResistDeformationQRCode::EqualiseCounts() {
    // Taking the longer list keeps the unsigned difference below from wrapping; equal lists give a
    // surplus of 0.
    const int axis = mLineLists[0].size() > mLineLists[1].size() ? 0 : 1;
    std::vector<int>& list = mLineLists[axis];
    const size_t surplus = list.size() - mLineLists[1 - axis].size();
    const std::array<int, 2> borders = BordersOf(1 - axis);
    if (surplus == 0 || mLineListsReady || borders[0] == kNone || borders[1] == kNone) return;
    struct Coverage {
        int pixels, line;
    };
    std::vector<Coverage> coverages;
    for (int line : list) coverages.push_back({CoverageOf(mContext.groups[line], borders[0], borders[1]), line});
    // Stable, so among equally covered lines the earlier ones in the list go first.
    std::stable_sort(coverages.begin(), coverages.end(), [](auto& a, auto& b) { return a.pixels < b.pixels; });
    for (size_t i = 0; i < surplus; ++i) std::erase(list, coverages[i].line);
}

// Pixels of contour lines between two borders of the code.
int ResistDeformationQRCode::CoverageOf(GroupedLine& line, int firstBorder, int lastBorder) {
    OVPoint_<int> first, last;
    // Both lines get a new tracer before they are intersected, and it stays with them afterwards.
    line.tracer = MakeOVRefOfObject<GroupLineSegmentTracer>(line);
    for (const auto& [border, crossing] : {std::pair(firstBorder, &first), std::pair(lastBorder, &last)}) {
        GroupedLine& other = mContext.groups[border];
        other.tracer = MakeOVRefOfObject<GroupLineSegmentTracer>(other);
        line.Intersect(other, *crossing);
    }
    const int axis = line.direction;
    // One module of slack at either end. For crossings at 100 and 300 and modules of 10 pixels, a
    // segment from 80 to 95 still reaches the range from 90 to 310 and counts with its whole
    // length.
    const float low = float(first[axis]) - mContext.moduleSize, high = float(last[axis]) + mContext.moduleSize;
    float covered = 0;
    for (int index : line.segments) {
        const OV_ContourLine& segment = mContext.lines[index];
        if (float(segment.GetEndPoint()[axis]) >= low && float(segment.GetStartPoint()[axis]) <= high) {
            covered += segment.GetRealLength();
        }
    }
    return MathUtils::truncate(covered);
}

}  // namespace orvane::lvx
