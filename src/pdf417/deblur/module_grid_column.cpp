/*
 * Finds the borders of the modules in one column of codewords and, with them, turns measured edges
 * into module counts. The column is cut out with a margin of one module on both sides, a
 * perspective transform makes its sides upright, and the grid lines are then located in the
 * straightened strip. The borders are in pixels of that strip, so edges that are snapped to them
 * must be measured from the same origin.
 */
#include "pdf417/deblur/module_grid_column.h"

#include <algorithm>
#include <cstdlib>

#include "deblur/grid/boundary_refiner.h"
#include "deblur/grid/module_grid_lines.h"
#include "pipeline/geometry_helpers.h"
#include "platform/imaging/ov_transform.h"

namespace matrixcore::pdf417 {
namespace {

using orvane::OV_LineSegmentEnhanced;
using orvane::OVQuadPoints;
using orvane::OVTransform;
using namespace orvane::lvx;

OV_LineSegmentEnhanced RefineSide(const OVMatrix& strip, const OV_LineSegmentEnhanced& side, int reach,
                                  PixelRect margin) {
    constexpr int kMostDegrees = 10;
    int firstLevel = 0, threshold = 0;
    // Without a threshold from the margin, the side stays where it was assumed.
    if (!IdentifyCriticalGreyScaleInRect(strip, margin, firstLevel, threshold)) return side;
    BoundaryRefineContext context(&strip, nullptr);
    OV_LineSegmentEnhanced refined = side;
    bool lightAtLargerCoordinate = false;
    RefineBoundaryLineOnBinaryImage(context, lightAtLargerCoordinate, side,
                                    {.band = reach, .threshold = threshold, .angle = kMostDegrees}, refined);
    return refined;
}

// Makes the sides of the column upright.
bool StraightenStrip(OVMatrix& strip, int module, int top, int bottom) {
    const int left = module, right = strip.GetCols() - module;
    const OVQuadPoints ideal{{{left, top}, {right, top}, {right, bottom}, {left, bottom}}};
    const OV_LineSegmentEnhanced leftSide =
        RefineSide(strip, {ideal[3], ideal[0]}, module, {top, bottom, 0, 2 * module});
    const OV_LineSegmentEnhanced rightSide =
        RefineSide(strip, {ideal[1], ideal[2]}, module, {top, bottom, right - module, strip.GetCols()});
    // The upper and lower sides aren't refined, so the corners found differ from the ideal ones
    // only along the rows.
    const OV_LineSegmentEnhanced topSide(ideal[0], ideal[1]), bottomSide(ideal[3], ideal[2]);
    OVQuadPoints found;
    IntersectLineSegments(leftSide, topSide, found[0]);
    IntersectLineSegments(rightSide, topSide, found[1]);
    IntersectLineSegments(rightSide, bottomSide, found[2]);
    IntersectLineSegments(leftSide, bottomSide, found[3]);
    OVMatrix straight;
    if (!OVTransform::OVWarpPerspective(strip, straight, *OVTransform::GetPerspectiveTransform(found, ideal),
                                        strip.GetCols(), strip.GetRows())) {
        return false;
    }
    strip = std::move(straight);
    return true;
}

}  // namespace

std::vector<int> FindModuleLines(const SymbolPicture& picture, const ColumnRange& column, float moduleWidth, int top,
                                 int bottom, int rows) {
    constexpr size_t kModules = 17;
    const int module = static_cast<int>(moduleWidth);
    OVMatrix strip(*picture.image, orvane::OVRect_<int>(column.x0 - module, 0, column.x1 - column.x0 + 2 * module,
                                                        picture.image->GetRows()));
    // A strip with full margins is the column plus two modules, so this asks for a column wider
    // than two modules.
    if (top < 0 || bottom <= top || strip.GetCols() <= 4 * module) return {};
    if (!StraightenStrip(strip, module, top, bottom)) return {};
    const PixelRect rect{top, bottom, module, strip.GetCols() - module};
    const ModuleSizes sizes{static_cast<float>(bottom - top) / rows,
                            static_cast<float>(column.x1 - column.x0) / kModules};
    const ModuleCounts counts{rows, static_cast<int>(kModules)};
    EdgeRegions regions;
    GridLines lines;
    CreateEdgeRegionsOfInterest1D(strip, rect, sizes, regions);
    if (!LocateModuleGridLines(rect, sizes, regions, lines, true, false, &counts)) return {};
    // Seventeen modules have 18 borders. With another number the indexes would no longer count
    // modules from the start of the codeword.
    return lines[1].size() == kModules + 1 ? lines[1] : std::vector<int>();
}

std::vector<int> SnapEdgesToModuleGrid(const std::vector<int>& edges, const std::vector<int>& gridLines) {
    std::vector<int> counts;
    const int last = static_cast<int>(gridLines.size()) - 1;
    int next = 0, previous = 0;
    for (size_t k = 1; k < edges.size(); ++k) {
        int line = next;
        while (line < last && gridLines[line] < edges[k]) ++line;
        // An edge halfway between two lines goes to the later one, and an edge beyond the last
        // line stays on that line.
        const bool isNearerBefore =
            line > next && gridLines[line] >= edges[k] && edges[k] - gridLines[line - 1] < gridLines[line] - edges[k];
        if (isNearerBefore) --line;
        counts.push_back(line - previous);
        previous = line;
        // Starting behind the line just used gives an element at least one module. Once the last
        // line is reached, further counts are 0.
        next = std::min(line + 1, last);
    }
    return counts;
}

}  // namespace matrixcore::pdf417
