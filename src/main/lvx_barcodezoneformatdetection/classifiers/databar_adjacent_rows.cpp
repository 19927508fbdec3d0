/*
 * Looks for further DataBar finders in the rows on either side of a row that already shows some.
 * Search widens a copy of the row to hold its finders, checks for bars beyond each long edge, lays
 * a band over the neighbouring row and cuts it into parts. SearchPart tests each part for bars and
 * returns finders that are not known yet. Those that form a group with the known ones are appended
 * at once, so the list that was passed in steers the parts still to come.
 */
#include "main/lvx_barcodezoneformatdetection/classifiers/databar_adjacent_rows.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "main/lvx_barcodezoneformatdetection/classifiers/bar_probes.h"
#include "main/lvx_barcodezoneformatdetection/classifiers/databar_aligned_lines.h"
#include "main/lvx_barcodezoneformatdetection/classifiers/databar_finder_grouping.h"
#include "main/lvx_barcodezoneformatdetection/classifiers/linear_scan.h"
#include "pipeline/corner_measures.h"
#include "platform/base/mathutils.h"

namespace orvane::lvx {
namespace {

// Finders may reach beyond the ends of the row: the edge moves out to hold them.
bool ExtendToFinders(OV_Quad& quad, int edge, const std::vector<DataBarFinderItem>& items,
                     OVPoint_<int> DataBarFinderItem::*end) {
    const OV_LineSegmentEnhanced& line = quad.GetEdges()[edge];
    // Which side of an edge is outside depends on the direction in which the quad's vertices run.
    const int outside = quad.IsClockwise() ? LSTD_LEFT : LSTD_RIGHT;
    float farthest = 0;
    for (const DataBarFinderItem& item : items) {
        if (line.CalcPointPositionStatus(item.*end) != outside) continue;
        // One module is added as a margin: a point 6.5 pixels outside with a module of 2.2 gives
        // 8.7, cut to a move of 8 pixels. Less than one pixel counts as no move.
        farthest = std::max(farthest, std::abs(line.CalcDistanceToPoint(item.*end)) + item.module);
    }
    const int distance = MathUtils::truncate(farthest);
    if (distance > 0) quad.TranslateEdge(edge, QED_OUTWARD, distance);
    return distance > 0;
}

// Where finders were cut off by an end of the row, those of its neighbours are too.
DataBarSearchOrder OrderFor(bool movedEnd, bool movedStart) {
    // The parts are searched between the ends of the row as first found, not the widened ones, so
    // lines aligned to a moved end are tried first.
    if (movedEnd && movedStart) return {DBL_AT_END, DBL_AT_START, DBL_WHOLE};
    if (movedEnd) return {DBL_AT_END, DBL_WHOLE, DBL_AT_START};
    if (movedStart) return {DBL_AT_START, DBL_WHOLE, DBL_AT_END};
    return {DBL_WHOLE, DBL_AT_END, DBL_AT_START};
}

// Distances from the row's border, in pixels.
struct RowSizes {
    RowSizes(float height, int heightHint, float module) {
        // A hint below 1 means none was given, and the measured height takes its place.
        if (heightHint < 1) heightHint = MathUtils::round(height);
        if (module > 0) {
            // With a module of 2 and a hint of 50 the separator is 8, the lowest distance 24, the
            // highest max(50, 64) = 64 and the step 4.
            separator = MathUtils::truncate(4 * module);
            lowest = MathUtils::truncate(12 * module);
            highest = MathUtils::truncate(std::max<float>(heightHint, 32 * module));
        } else {
            separator = MathUtils::truncate(0.1 * heightHint);
            // Without a module there is just one distance to try: a height of 55 gives 49, and a
            // separator of 5.
            lowest = highest = MathUtils::truncate(0.9 * heightHint);
        }
        step = std::max(2, MathUtils::truncate(2 * module));
    }
    int separator, lowest, highest, step;
};

bool HasBarsBeyond(const OVMatrix* image, const OV_Quad& quad, int edge, int step) {
    constexpr int kLines = 6, kMostBlankLines = 3;
    constexpr double kLeastShareOfRuns = 0.1;
    const auto countRuns = [&](int direction, int distance) {
        return ProbeBars(image, quad.GetTranslatedEdge(edge, direction, distance), Specks::kFolded, INT_MAX)
            .GetSegmentInfoVector()
            .size();
    };
    // The row itself, one step inside the edge, sets the scale: with 80 runs there, a line outside
    // with fewer than 8 is blank.
    const double leastRuns = kLeastShareOfRuns * countRuns(QED_INWARD, step);
    int blankLines = 0;
    for (int i = 1; i <= kLines; ++i) {
        // Only blank lines in succession count; a line with bars resets the count, and the fourth
        // in a row ends the test.
        blankLines = countRuns(QED_OUTWARD, i * step) < leastRuns ? blankLines + 1 : 0;
        if (blankLines > kMostBlankLines) return false;
    }
    return true;
}

// The neighbouring row, as high as the image allows.
std::optional<OV_Quad> FindBandBeyond(const OVMatrix* image, const OV_Quad& quad, int edge, const RowSizes& sizes) {
    const double nearBorder = MeanLength(quad.GetEdges(), 1) + sizes.separator;
    // From the greatest distance down, so the first band that fits in the image is the highest.
    // Each try starts from a fresh copy, or the shifts would add up.
    for (int distance = sizes.highest; distance >= sizes.lowest; distance -= sizes.step) {
        OV_Quad band = quad;
        // The far edge of the row moves across its whole height and the separator, and so becomes
        // the near border of the band.
        band.TranslateEdge((edge + 2) & 3, QED_INWARD, nearBorder);
        band.TranslateEdge(edge, QED_OUTWARD, distance);
        band.InitQuad();
        const OVQuadPoints& vertices = band.GetVertices();
        if (band.IsConvex() && std::all_of(vertices.begin(), vertices.end(),
                                           [&](const OVPoint_<int>& vertex) { return image->isValidPoint(vertex); })) {
            return band;
        }
    }
    return std::nullopt;
}

bool IsSameFinder(const DataBarFinderItem& a, const DataBarFinderItem& b) {
    constexpr int kModulesApart = 3;
    // The smaller module limits the difference: 2.0 and 2.5 differ by 0.5, within 0.3 * 2.0 = 0.6.
    const float module = std::min(a.module, b.module);
    return a.tableKind == b.tableKind && a.value == b.value && a.firstIsSpace == b.firstIsSpace &&
           std::abs(a.module - b.module) <= 0.3f * module &&
           std::abs(a.firstPoint - b.firstPoint) <= kModulesApart * a.module &&
           std::abs(a.lastPoint - b.lastPoint) <= kModulesApart * a.module;
}

}  // namespace

bool DataBarRowSearch::Search(const DataBarScanRecord& row, bool reversed, int rowHeightHint,
                              std::vector<DataBarFinderItem>& items) {
    constexpr float kWidestRow = 16.7f;  // heights; longer ones are not stacked
    OV_Quad quad = row.quad;
    const bool movedEnd = ExtendToFinders(quad, 1, items, &DataBarFinderItem::endPoint);
    const bool movedStart = ExtendToFinders(quad, 3, items, &DataBarFinderItem::startPoint);
    quad.InitQuad();
    const float height = MeanLength(quad.GetEdges(), 1);
    if (MeanLength(quad.GetEdges(), 0) > kWidestRow * height) return false;

    // The zone's module size serves only when there are no finders to take a mean from.
    float module = mModuleSize;
    if (!items.empty()) {
        module = std::accumulate(items.begin(), items.end(), 0.0f,
                                 [](float sum, const DataBarFinderItem& item) { return sum + item.module; }) /
                 items.size();
    }
    const RowSizes sizes(height, rowHeightHint, module);
    // Parts are ten modules high, or 20 pixels when the module is unknown or tiny.
    const int unit = module > 0.1f ? std::max(1, MathUtils::truncate(10 * module)) : 20;
    bool isFound = false;
    for (int edge : {2, 0}) {
        if (!HasBarsBeyond(row.image, quad, edge, sizes.step)) continue;
        const std::optional<OV_Quad> band = FindBandBeyond(row.image, quad, edge, sizes);
        if (!band) continue;
        const int nearEdge = (edge + 2) & 3;
        // A remainder of at least 0.8 of a part counts as a whole one: with a unit of 20, a band
        // of 56 gives (4 + 56) / 20 = 3 parts, one of 55 gives 2.
        const int partCount =
            MathUtils::truncate((0.2 * unit + MathUtils::truncate(MeanLength(band->GetEdges(), 1))) / unit);
        for (int i = 0; i < partCount; ++i) {
            OV_Quad part = *band;
            part.GetEdges()[nearEdge] = band->GetTranslatedEdge(nearEdge, QED_INWARD, i * unit);
            part.GetEdges()[edge] = band->GetTranslatedEdge(nearEdge, QED_INWARD, (i + 1) * unit);
            part.InitQuad();
            std::vector<DataBarFinderItem> found = SearchPart(row, part, OrderFor(movedEnd, movedStart), items);
            if (found.empty()) continue;
            std::vector<DataBarFinderItem> together = found;
            together.insert(together.end(), items.begin(), items.end());
            // Finders that form no group with the known ones are dropped, and the next part is
            // tried.
            if (!GroupFinderItems(together).isFound) continue;
            // Edge 0 belongs to rowB and edge 2 to rowA, or the other way round when reversed. A
            // value that is already set stays, also across calls.
            std::optional<DataBarFinderItem>& first = (edge == 0) != reversed ? rowB : rowA;
            if (!first) first = found[0];
            items.insert(items.end(), found.begin(), found.end());
            isFound = true;
        }
    }
    return isFound;
}

// New finders in a part of the neighbouring row that shows bars.
std::vector<DataBarFinderItem> DataBarRowSearch::SearchPart(const DataBarScanRecord& row, const OV_Quad& part,
                                                            const DataBarSearchOrder& order,
                                                            const std::vector<DataBarFinderItem>& known) const {
    OneDScanRecord scan(row.image, part, mLooseMatching, mEnabledFormats);
    scan.LayProbeLines();
    // The bar test comes first, so blank parts skip the evaluation and the finder search.
    if (!scan.HasBars()) return {};
    scan.Evaluate(mEnableSequenceTest);
    if (!scan.isOned) return {};
    std::vector<DataBarFinderItem> found;
    FindFinderItemsBetweenEdges(row, part.GetEdges()[0], part.GetEdges()[2], order, found);
    // The result of the search is not needed: an empty list after removing known finders tells the
    // caller the same.
    found.erase(std::remove_if(found.begin(), found.end(),
                               [&](const DataBarFinderItem& item) {
                                   return std::any_of(known.begin(), known.end(), [&](const DataBarFinderItem& other) {
                                       return IsSameFinder(item, other);
                                   });
                               }),
                found.end());
    return found;
}

}  // namespace orvane::lvx
