#pragma once

#include "oned/oned_row_decoder.h"

namespace orvane::lvx {

// The x at row `y` of the line through the ends of two rows: their start points (end 0) or their end points (end 1).
int InterpolateRowEndX(const LVXOnedRowDecoder& a, const LVXOnedRowDecoder& b, int endIndex, int y);

}  // namespace orvane::lvx
