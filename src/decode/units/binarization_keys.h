#pragma once

#include <cstdint>
#include <vector>

#include "decode/modes/deblur_records.h"
#include "pipeline/code_area.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

// Grey thresholds that may part ink and paper inside the zone, best first, and what they were measured from. Each has a
// kind of morphology that repairs its binary image.
int CalcCodeAreaGreyThresholds(const OVMatrix& grey, const LVX_CodeArea& area, std::vector<int>& thresholds,
                               std::vector<uint8_t>& morphologyKinds, ThresholdStatistics& statistics);

// Powers of two of the block sides that suit a zone's image, in order of trying.
void BuildBinarizationBlockPowers(int rows, int columns, std::vector<int>& powers, const LVX_CodeArea& area);

}  // namespace orvane::lvx
