/*
 * Finds blocks of evenly spaced marks in the work image and turns them into zones.
 * DetectMarkBlocks collects the marks, sorts them into size classes and puts one class after the
 * other into the spatial index of the context. SearchBlocksOfClass then takes dense regions from
 * that index, estimates the pitch of their marks and has zones assembled from them. The context
 * carries the index, the classes and the stop request through all steps, so a class must be in the
 * index before its blocks are searched.
 */
#include "localization/marks/mark_block_detection.h"

#include <algorithm>
#include <cmath>
#include <cstdint>

#include "localization/marks/mark_size_classes.h"
#include "localization/marks/mark_zone_assembly.h"
#include "platform/base/mathutils.h"
#include "platform/base/median.h"

namespace orvane::lvx {
namespace {

// Serves twice: as the least size of a class worth searching and as the number asked of the index
// for a block.
constexpr int kLeastMarks = 20;

// Median distance of the nearest neighbours, as the centres' whole pixels shorten one and lengthen the next; -1 without
// neighbours.
int EstimateMarkPitch(const MarkMatrixLocatorContext& context, const MarkSizeClass& sizeClass,
                      const std::vector<int>& entries) {
    // For marks of 5 by 5 pixels this is 20 pixels, four times their size.
    const int reach = 2 * (sizeClass.peakWidth + sizeClass.peakHeight);
    std::vector<double> distances;
    for (size_t i = 0; i + 1 < entries.size(); ++i) {
        const OVPoint_<int>& mark = sizeClass.marks[entries[i]];
        // 0 stands for no neighbour so far. A mark that keeps it adds nothing to the median.
        double nearest = 0;
        VisitNeighbours(context, sizeClass, mark, reach, [&](const OVPoint_<int>& other) {
            const double distance = mark.DistanceTo(other);
            if (nearest == 0 || distance < nearest) nearest = distance;
        });
        if (nearest > 0) distances.push_back(nearest);
    }
    if (distances.empty()) return -1;
    // Cut off instead, half a pixel is enough for a checkerboard's diagonals to be taken for its rows.
    return MathUtils::round(static_cast<float>(MedianOf(distances)));
}

// Text and noise make large classes too, but of uneven marks.
bool AreSizesEven(const std::vector<int>& counts, int first) {
    constexpr double kMostDeviation = 0.5;  // of the mean
    int64_t number = 0, sum = 0;
    for (size_t i = 0; i < counts.size(); ++i) {
        number += counts[i];
        sum += int64_t{counts[i]} * (first + static_cast<int>(i));
    }
    if (number == 0) return false;
    const double mean = double(sum) / number;
    double variance = 0;
    for (size_t i = 0; i < counts.size(); ++i) {
        const double difference = first + static_cast<int>(i) - mean;
        variance += counts[i] * difference * difference / number;
    }
    return std::sqrt(variance) <= kMostDeviation * mean;
}

// Up to the limit the number alone decides; beyond it, both widths and heights must be even as
// well.
bool IsWorthSearching(const MarkSizeClass& sizeClass, bool isDotCode) {
    const int count = static_cast<int>(sizeClass.marks.size()), limit = isDotCode ? 3000 : 1000;
    if (count <= limit) return count >= kLeastMarks;
    return AreSizesEven(sizeClass.widthCounts, sizeClass.minWidth) &&
           AreSizesEven(sizeClass.heightCounts, sizeClass.minHeight);
}

// Looks at the cells along the four sides just outside the region. Cells that touch it merely at a
// corner don't count.
bool TouchesGoodMarks(const OVSpatialIndexOfMarkMatrix& index, const IndexRegion& cells) {
    const auto isGood = [&index](int row, int column) { return index.GetCell(row, column).good > 0; };
    for (int column = cells.firstColumn; column <= cells.lastColumn; ++column) {
        if (isGood(cells.firstRow - 1, column) || isGood(cells.lastRow + 1, column)) return true;
    }
    for (int row = cells.firstRow; row <= cells.lastRow; ++row) {
        if (isGood(row, cells.firstColumn - 1) || isGood(row, cells.lastColumn + 1)) return true;
    }
    return false;
}

// A zone far larger than any code of such marks: what it lies in isn't searched again.
bool IsFarTooLarge(const LVX_CodeArea& zone, const MarkSizeClass& sizeClass) {
    // Marks of 5 by 5 pixels allow 2560 pixels. One pair of edges whose mean length is beyond that
    // is enough.
    const float longest = 512.0f * ((sizeClass.peakWidth + sizeClass.peakHeight) / 2);
    const OVQuadEdges& edges = zone.GetEdges();
    return longest <= (edges[1].GetRealLength() + edges[0].GetRealLength()) * 0.5f ||
           longest < (edges[3].GetRealLength() + edges[2].GetRealLength()) * 0.5f;
}

// False when its marks have no neighbours.
bool SearchBlocksOfClass(MarkMatrixLocatorContext& context, MarkSizeClass& sizeClass, CodeAreas& zones) {
    IndexRegion region;
    for (int found; (found = context.index.GetMaxScoreNeededNum(kLeastMarks, region, false, true)) != -1;) {
        // True, as a stop says nothing about the neighbours; the zones found so far stay.
        if (context.IsStopped()) return true;
        context.index.CalcScoreForAllLevel(found, region.level, region.level > 0 ? 40 : 30);
        context.index.GetRegionOfInterest(region, region.level);
        region = ToFinestLevel(context.index, region);
        const std::vector<int> entries = CollectRegionEntries(context.index, region);
        const int pitch = EstimateMarkPitch(context, sizeClass, entries);
        if (pitch < 0) return false;

        // Asked before the zones are assembled, so the answer describes the surroundings as the
        // search met them.
        const bool touchesOthers = TouchesGoodMarks(context.index, region);
        const size_t known = zones.size();
        AssembleZonesFromBlock(context, sizeClass, entries, region, pitch, zones);
        // Starts at the zones of this block; those of earlier blocks and classes keep their state.
        for (size_t i = known; i < zones.size(); ++i) {
            if (IsFarTooLarge(*zones[i], sizeClass)) ClearRegion(context, region);
            // Good marks right beside the region suggest that the block goes on there, so the
            // zone's bounds may fall short.
            if (touchesOthers) zones[i]->refinedBounds.uncertain = true;
        }
        ++context.zoneCounter;
    }
    return true;
}

}  // namespace

MarkBlockDetection DetectMarkBlocks(MarkMatrixLocatorContext& context, bool hasContours) {
    MarkBlockDetection detection;
    if (!hasContours) context.contourImage = MakeOVRefOfObject<OVContourImg>(context.workImage, INT32_MAX, nullptr, 1);
    // Leaves leastMarkSize at -1, which tells the caller not to go on.
    if (!context.contourImage) return detection;
    context.sizeClasses.clear();
    const CollectedMarks marks = CollectMarks(context);
    BuildMarkSizeClasses(context, marks);
    detection.leastMarkSize = marks.leastWidth;
    if (context.sizeClasses.empty() || context.IsStopped()) return detection;

    detection.leastMarkSize = INT32_MAX;
    for (MarkSizeClass& sizeClass : context.sizeClasses) {
        // Comes before the check below, so classes that aren't searched count too. Least sizes of
        // 3 by 4 and 6 by 5 give 3.
        detection.leastMarkSize = std::min({detection.leastMarkSize, sizeClass.minWidth, sizeClass.minHeight});
        if (!IsWorthSearching(sizeClass, context.IsDotCode())) continue;
        context.index.InsertSelectedContourSetIntoSpatialIndex(sizeClass.marks);
        if (context.IsStopped()) break;
        if (!SearchBlocksOfClass(context, sizeClass, detection.zones)) {
            // With zones in hand the least size stands; without any, another pass is of no use.
            // The remaining classes are skipped in both cases.
            if (detection.zones.empty()) detection.leastMarkSize = -1;
            break;
        }
    }
    return detection;
}

}  // namespace orvane::lvx
