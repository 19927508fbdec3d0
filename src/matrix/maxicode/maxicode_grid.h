#pragma once

#include <vector>

#include "platform/base/ovpoint.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

// Where the modules of an upright MaxiCode symbol lie that fills its picture.
struct MaxiCodeGrid {
    std::vector<int> rows;         // 34 boundaries, or 33 middles of small modules
    std::vector<int> evenColumns;  // 31 boundaries of the even rows' modules
    std::vector<int> oddColumns;   // 30
    bool IsComplete() const;
};

MaxiCodeGrid FindMaxiCodeGrid(const OVMatrix& grey, const OVMatrix& binary, const OVPoint_<float>& pitch);

// Splits gaps that are too wide until the sorted list has the wanted size. Lists of up to three entries stay.
void FillMissingBoundaries(std::vector<int>& boundaries, int pitch, int wanted);

}  // namespace orvane::lvx
