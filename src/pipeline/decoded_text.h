#pragma once

#include <string>
#include <vector>

#include "main/lvx_img_readbarcode/records/result.h"

namespace orvane::lvx {

// Decoded bytes as UTF-8, each stretch by the character set of its segment; bytes before the first segment are
// ISO-8859-1. Without segments the text is UTF-8 where all of it is valid, else ISO-8859-1. One stretch that can't be
// converted replaces the whole text by a warning.
std::string ConvertTextByECISegments(const std::string& text, std::vector<matrixcore::ECISegment> segments);

}  // namespace orvane::lvx
