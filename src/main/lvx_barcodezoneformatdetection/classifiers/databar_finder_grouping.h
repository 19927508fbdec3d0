#pragma once

#include <vector>

#include "main/lvx_barcodezoneformatdetection/classifiers/databar_finder_records.h"

namespace orvane::lvx {

// The finders that stand like those of one symbol.
struct DataBarGroup {
    bool isFound = false;                // two finders or more belong together
    float score = 0;                     // 0 to 100, also without a group
    bool rowsApart = false;              // some group has rows above each other
    std::vector<DataBarFinderRow> rows;  // of the best group
    int meanFinderScore = 0;             // in these rows
};

DataBarGroup GroupFinderItems(const std::vector<DataBarFinderItem>& itemsByScore);

}  // namespace orvane::lvx
