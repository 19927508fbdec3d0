#pragma once

#include <cstdint>
#include <vector>

#include "pipeline/code_area.h"
#include "platform/imaging/ov_matrix.h"

// What the module function table offers of linear decoding.
namespace orvane::lvx {

// Elements and pixels of ink on a few rows of a binary image.
void MeasureScanRowProfile(std::vector<int>& elementCounts, std::vector<int>& barWidths, int& rowCount,
                           OVMatrix* binaryImage, uint64_t);

void CreateAndDestroyOnedDecoder(uint64_t, OVMatrix* image, LVX_CodeArea* codeArea);

}  // namespace orvane::lvx
