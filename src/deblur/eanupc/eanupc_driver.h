#pragma once

#include <vector>

#include "deblur/bars/oned_debluring.h"

namespace orvane::lvx {

// Reads the refined elements as an EAN/UPC symbol where the hypothesis puts it: module counts, all settled, and the
// module width in pixels of the band. False: there is no such symbol.
bool ReadEanUpcHypothesis(OneD_Debluring& engine, EanUpcHypothesis& hypothesis, std::vector<ModuleCountEntry>& entries,
                          std::vector<DeblurredElementInfo>& elements, int& moduleSize);

}  // namespace orvane::lvx
