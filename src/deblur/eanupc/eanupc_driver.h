#pragma once

#include "deblur/bars/oned_debluring.h"

namespace orvane::lvx {

// Reads the refined elements as an EAN/UPC symbol where the hypothesis puts it; all module counts are settled. Empty
// when there is no such symbol.
DeblurredWidths ReadEanUpcHypothesis(OneD_Debluring& engine, EanUpcHypothesis& hypothesis);

}  // namespace orvane::lvx
