#pragma once

#include <array>
#include <vector>

#include "main/lvx_img_readbarcode/records/result_point.h"
#include "platform/base/ovlinesegment.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

// The centre of each module on a timing side, from `origin` to `end`, when exactly `expected` modules lie there.
// Appends nothing otherwise.
bool SampleTimingEdgePoints(const OVMatrix& image, const OVRef<matrixcore::ResultPoint>& origin,
                            const OVRef<matrixcore::ResultPoint>& end, int expected,
                            std::vector<OVRef<matrixcore::ResultPoint>>& points);

// Moves a timing side to the parallel whose modules are the most regular. False when none shows modules.
bool ChooseTimingProbeLine(const OVMatrix& image, OV_LineSegmentEnhanced& side, float moduleSize, int& modules);

// Points between the corners top left, top right, bottom left and bottom right, both counts at least 2. Row by row,
// from the bottom up.
std::vector<OVPoint_<float>> InterpolateGridPoints(const std::array<OVPoint_<int>, 4>& corners, int columns, int rows);

}  // namespace orvane::lvx
