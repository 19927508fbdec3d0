#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "dpm/code_area_standardizer.h"
#include "dpm/standardizer_helpers.h"
#include "platform/base/ovlinesegment.h"
#include "platform/base/ovquad.h"

namespace orvane::lvx {

// A column or row of modules between two lines. Strips of axis 0 are columns, ordered along x, those of axis 1 rows,
// ordered along y; the position of a line is that coordinate of its start.
struct ModuleStrip {
    OV_LineSegmentEnhanced leadingLine, trailingLine;  // at the lower and at the higher position
    bool isTwoEdged = false;                           // found by both edges of its modules, or added beside such
    std::array<int, 4> edgeShifts = {0, 0, 0, 0};      // by the fitting: leading start and end, trailing start and end
    bool fitted = false;
    int candidateIndex = 0;  // strips found together have the same
};

// The code in the upright picture.
struct DPMCodeQuad {
    OV_Quad quad;
    PointsExtent boundingBox;
    std::vector<OVPoint_<int>> dots;  // centres
};

// What one decoding of a part mark works on.
struct DPMDecodeContext {
    DPMDecodeContext(CodeAreaStandardizer& standardizer, uint32_t formatGroup)
        : standardizer(standardizer), formatGroup(formatGroup) {}

    const OVMatrix& Grey() const { return *standardizer.secondaryImage; }
    const OVMatrix& Binary() const { return *standardizer.primaryImage; }

    CodeAreaStandardizer& standardizer;
    const uint32_t formatGroup;  // BFG_DATAMATRIX or BFG_QR
    DPMCodeQuad code;
    PointsExtent outerBounds;                        // beyond them the picture is empty
    std::array<std::vector<ModuleStrip>, 2> strips;  // columns, rows
    std::array<std::array<int, 2>, 2> pitches = {};  // by axis, at the start and at the end of its lines
};

// Geometry along an axis

inline int PositionOf(const OV_LineSegment& line, int axis) { return line.GetStartPoint()[axis]; }
inline int WidthOf(const ModuleStrip& strip, int axis) {
    return PositionOf(strip.trailingLine, axis) - PositionOf(strip.leadingLine, axis);
}
// A line of the axis with its start and end at these positions, over the extent of the other axis.
OV_LineSegmentEnhanced LineAcross(int axis, int start, int end, const PointsExtent& extent);
inline OV_LineSegmentEnhanced LineAcross(int axis, int position, const PointsExtent& extent) {
    return LineAcross(axis, position, position, extent);
}
void ShiftLine(OV_LineSegmentEnhanced& line, int axis, int startShift, int endShift);
// The corners of the module where two strips cross, from the top left, clockwise.
OVQuadPoints CellCorners(const ModuleStrip& column, const ModuleStrip& row);
// Between the strip's lines, at this share of its width.
OV_LineSegmentEnhanced LineWithin(const ModuleStrip& strip, double share);

}  // namespace orvane::lvx
