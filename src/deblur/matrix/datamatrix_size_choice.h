#pragma once

#include <vector>

#include "deblur/grid/deblur_types.h"
#include "matrix/datamatrix/dm_version.h"

namespace orvane::lvx {

struct DataMatrixSize {
    bool IsSet() const { return modules[0] > 0; }

    ModuleCounts modules = {0, 0};
    OVRef<matrixcore::datamatrix::DMVersion> version;  // ECC 200 only
};

struct DataMatrixSizeQuery {
    std::array<float, 2> estimate;          // modules
    ModuleCounts hint = {-1, -1};           // the size that failed attempts found, -1 none
    std::array<float, 2> weights = {1, 1};  // how much a difference on that axis counts
    bool isEcc000To140 = false;
    bool wantsAlternative = false;
};

struct DataMatrixSizeChoice {
    bool isFound = false;
    bool isExact = false;
    DataMatrixSize size{}, alternative{};  // the second fits equally well
};

// The symbol size nearest to an estimate; none for more modules than there are.
DataMatrixSizeChoice ChooseSymbolSize(const DataMatrixSizeQuery& query);

std::vector<DataMatrixSize> GetDataMatrixSizes();  // ECC 200, lying and upright

}  // namespace orvane::lvx
