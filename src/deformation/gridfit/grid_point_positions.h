#pragma once

#include <vector>

#include "platform/base/ovobjectbase.h"
#include "platform/base/ovpoint.h"

namespace orvane::lvx {

// Where the lines of a code's grid cross: rows from the top, columns from the left.
struct GridPointPositionInfo : OVObjectBase {
    GridPointPositionInfo(int rows, int columns)
        : rowCount(rows), columnCount(columns), pointStore(size_t(rows) * size_t(columns)) {}
    OVPoint_<int>* operator[](int row) { return pointStore.data() + size_t(row) * columnCount; }
    const OVPoint_<int>* operator[](int row) const { return pointStore.data() + size_t(row) * columnCount; }

    const int rowCount, columnCount;

private:
    std::vector<OVPoint_<int>> pointStore;  // row after row
};

}  // namespace orvane::lvx
