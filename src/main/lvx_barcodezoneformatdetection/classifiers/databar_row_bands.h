#pragma once

#include <vector>

#include "main/lvx_barcodezoneformatdetection/classifiers/databar_finder_search.h"

namespace orvane::lvx {

// Cuts the scan where its bars change and searches every part for finders, which it appends. Returns the estimated
// number of rows, 0 when there are no finders.
int SplitIntoRowBands(const DataBarScanRecord& scan, std::vector<DataBarFinderItem>& items, bool& stacked,
                      float& bestScore);

}  // namespace orvane::lvx
