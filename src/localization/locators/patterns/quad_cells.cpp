/*
 * Finds the index cells that a quad covers and orders them by their distance from a line. The quad
 * is pixelated at the scale of the exponent and the line's ends are shifted down by the same
 * exponent, so both lie on one grid and distances count cells, not pixels.
 */
#include "localization/locators/patterns/quad_cells.h"

#include <algorithm>
#include <cmath>

#include "platform/base/ovquad.h"

namespace orvane::lvx {

QuadCells CollectQuadCellsByDistance(int imageWidth, int imageHeight, const OV_LineSegment& line,
                                     const OVQuadPoints& quad, int exponent, bool signedDistance) {
    constexpr int kSpareCells = 10, kLeftSide = 3;
    QuadCells covered;
    const OV_Quad area(quad);
    std::vector<OVPoint_<int>> cells;
    cells.reserve(area.GetAllPixelsReserveSize(exponent, imageWidth, imageHeight) + kSpareCells);
    covered.result = area.GetAllPixels(cells, PIXELATE_COVERED, exponent, imageWidth, imageHeight);

    // With exponent 4 a cell is 16 pixels wide, so pixel 37 falls into cell 2.
    const auto toCell = [exponent](const OVPoint_<int>& point) {
        return OVPoint_<int>(point.x >> exponent, point.y >> exponent);
    };
    const OV_LineSegmentEnhanced cellLine(toCell(line.GetStartPoint()), toCell(line.GetEndPoint()));
    covered.isDegenerate = cellLine.GetStartPoint() == cellLine.GetEndPoint();
    covered.cells.reserve(cells.size());
    for (const OVPoint_<int>& cell : cells) {
        float distance = covered.isDegenerate ? static_cast<float>(cellLine.GetStartPoint().DistanceTo(cell))
                                              : std::fabs(cellLine.CalcDistanceToPoint(cell));
        // A line of one point has no sides, so its distances stay positive. Otherwise the farthest
        // cell on the left sorts first.
        const bool isBefore =
            signedDistance && !covered.isDegenerate && cellLine.CalcPointPositionStatus(cell, 1) == kLeftSide;
        if (isBefore) distance = -distance;
        covered.cells.push_back({cell, distance});
    }
    std::sort(covered.cells.begin(), covered.cells.end(),
              [](const CellDistance& a, const CellDistance& b) { return a.distance < b.distance; });
    return covered;
}

}  // namespace orvane::lvx
