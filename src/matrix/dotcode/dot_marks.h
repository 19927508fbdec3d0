#pragma once

#include <utility>
#include <vector>

#include "main/lvx_img_readbarcode/sampler_result.h"
#include "pipeline/code_area.h"
#include "platform/base/ovlinesegment.h"

namespace orvane::lvx {

// Spacing and directions of a checkerboard of dots. Angles are degrees, clockwise.
struct DotLattice {
    double pitch = 0;  // of the grid's modules, pixels
    double columnPitch = 0, rowPitch = 0;
    int directions[2] = {0, 0};  // of its two diagonals
};

// The located dots of a zone, and which of them lie on a line.
class DotMarks {
public:
    explicit DotMarks(const LVX_CodeArea& codeArea);  // those inside the zone or on its border

    DotLattice MeasureLattice(const LVX_CodeArea& codeArea) const;

    enum Choice { kAll, kUnassigned, kOfRows };
    // Nearer to the line than `distance`, in their own order.
    std::vector<int> CollectMarksNearLine(const OV_LineSegmentEnhanced& line, double distance, Choice choice) const;

    std::vector<OVPoint_<int>> points;
    std::vector<DotMark> records;

private:
    double EstimateDotSpacing(double expected, std::vector<int>& directions) const;
};

}  // namespace orvane::lvx
