#pragma once

#include <vector>

#include "decode/modes/deblur_records.h"
#include "platform/base/ovlinesegment.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

using EdgeLines = std::vector<OV_LineSegmentEnhanced>;

// Ink on the middle row of a zone; `end` lies behind it.
struct BarRun {
    int row, start, end;
    int Length() const { return end - start; }
};

// Binary images of one zone, ink 255.
struct EdgeImages {
    const OVMatrix& grey;
    const OVMatrix& low;  // by the lower threshold
    const OVMatrix& high;
    const OVMatrix& block;
    const ThresholdStatistics& statistics;
};

// The edges of the bars that a run may hold, in pairs; the widths are 0 when they weren't measured.
struct RunEdges {
    EdgeLines lines;
    double elementWidth = 0, thinWidth = 0;
};

// Slant of the bars in whole degrees, 90 = upright, measured right of an ink pixel; -1 = none to be seen.
int EstimateBarEdgeAngle(const OVMatrix& binary, const ThresholdStatistics& statistics, int row, int column, int width);
RunEdges AnalyseRunAcrossRows(const EdgeImages& images, const BarRun& run, int moduleWidth, int angle, bool isWide);
// Both edges of a run that every row shows as a single one; empty otherwise.
EdgeLines FindRunGapLines(const OVMatrix& block, const ThresholdStatistics& statistics, const BarRun& run,
                          int moduleWidth, int angle);

void ShiftLineX(OV_LineSegmentEnhanced& line, int dx);
void ClampLineToWidth(OV_LineSegmentEnhanced& line, int width);
// Between two rows on the line's own course.
OV_LineSegmentEnhanced SpanRows(const OV_LineSegmentEnhanced& line, int top, int bottom);
int RoundHalfUp(double value);
constexpr bool IsBarUpright(int angle) { return angle >= 71 && angle <= 109; }

}  // namespace orvane::lvx
