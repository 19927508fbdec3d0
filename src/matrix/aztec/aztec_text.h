#pragma once

#include <string>
#include <vector>

#include "main/lvx_img_readbarcode/records/decoder_result.h"

namespace matrixcore::aztec {

// The text that the first `bitCount` bits spell. Character-set changes are appended to the segments.
std::string getEncodedData(const BitArray& bits, int bitCount, std::vector<ECISegment>& eciSegments);

}  // namespace matrixcore::aztec
