#pragma once

#include <vector>

#include "main/lvx_barcodezoneformatdetection/classifiers/databar_finder_records.h"

namespace orvane::lvx {

constexpr int kSegmentGap = -1;

// Whether the finders stand together in a list of finder values, in a stretch without a gap. `span` is the length from
// the first to the last of the stretch's ends that they reach, 0 or less when they reach none; `gapsBefore` counts the
// stretches before.
bool FindIdInSegmentIndexList(const std::vector<DataBarFinderItem>& finders, const std::vector<int>& values, int& span,
                              int& gapsBefore);

}  // namespace orvane::lvx
