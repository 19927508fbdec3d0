#pragma once

#include "oned/oned_decoder_base.h"

namespace orvane::lvx {

// Lets the scan rows begin (side 0) or end (side 1) at the bar at which most of them do.
void AlignRowEdges(LVXOnedDecoderBase& decoder, int side, bool reversed);

}  // namespace orvane::lvx
