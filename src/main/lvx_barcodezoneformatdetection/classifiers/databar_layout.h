#pragma once

#include <vector>

#include "main/lvx_barcodezoneformatdetection/classifiers/databar_finder_records.h"

namespace orvane::lvx {

// Whether the rows that were seen show how long the rows of a DataBar Expanded Stacked symbol are, in every arrangement
// that the standard allows for their finders.
struct DataBarLayout {
    bool showsRowWidth = false;
    bool showsFullRow = false;  // also when that is the last row, which may be shorter
};
DataBarLayout JudgeExpandedLayout(std::vector<DataBarFinderRow> rows);

}  // namespace orvane::lvx
