#pragma once

#include "main/lvx_barcodezoneformatdetection/classifiers/datamatrix_line_scores.h"
#include "main/lvx_barcodezoneformatdetection/edges/bound_probe_line.h"
#include "pipeline/code_area.h"
#include "platform/base/ovlinesegment.h"
#include "platform/imaging/ov_matrix.h"

// Edges of a DataMatrix zone: 2 and 3 are solid, 0 and 1 alternate.
namespace orvane::lvx {

constexpr bool IsDataMatrixTimingEdge(int edgeIndex) { return edgeIndex < 2; }

// How solid, or how regular, the lines on and just inside of the probe are: the probe's DataMatrix score, and on timing
// edges its module size. The probe collects runs. Probes that have a score keep it.
void CalcDataMatrixEdgeScore(BdProbeLineWithNeighbour& probe, int edgeIndex, float moduleSize,
                             DataMatrixLineScores& known);

// Where a solid edge ends on a line laid along it. `edgeIndex` tells on which side of the line the code lies.
OVPoint_<int> FindDataMatrixSolidEdgeEnd(const OV_LineSegmentEnhanced& line, float moduleSize, const OVMatrix& image,
                                         int edgeIndex);
// Where a timing pattern ends on a line laid along it.
OVPoint_<int> FindDataMatrixTimingEnd(const OV_LineSegmentEnhanced& line, float moduleSize, const OVMatrix& image);

// Looks outward from edge 0 or 1 for the timing pattern.
struct DataMatrixTimingOffset {
    static constexpr int kNotFound = 99999;
    int offset = kNotFound;  // pixels outward
    float moduleSize = 0;    // mean of the alternating lines
};
DataMatrixTimingOffset FindDataMatrixTimingOffset(const LVX_CodeArea& area, const OVMatrix& image, int edgeIndex,
                                                  int maxOffset);

}  // namespace orvane::lvx
