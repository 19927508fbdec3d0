#pragma once

#include <vector>

#include "deblur/bars/oned_debluring.h"
#include "main/lvx_img_readbarcode/records/result.h"

namespace orvane::lvx {

// A result was read from idealised module counts. This confidence tells how well the bars and spaces that were measured
// (the last element is the sentinel) fit the characters read. `first` and `last` are the decoded elements in reading
// order.
int RescoreDeblurResult(std::vector<OneDDeblurElement> elements, const matrixcore::Result& result, int first, int last);

}  // namespace orvane::lvx
