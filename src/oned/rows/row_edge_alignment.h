#pragma once

#include "oned/oned_decoder_base.h"

namespace orvane::lvx {

// The bar at which the code begins (side 0) or ends (side 1) on the row: its centre, and as result its width in pixels,
// -1 without any bar.
int EdgePointOfRow(const LVXOnedDecoderBase& decoder, const LVXOnedRowDecoder& row, int side, bool reversed,
                   OVPoint_<int>& point);

}  // namespace orvane::lvx
