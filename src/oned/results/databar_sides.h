#pragma once

#include "oned/oned_decoder_base.h"

namespace orvane::lvx {

// Lines along the first and the last bar of a GS1 DataBar code, as most of the rows show them. The code area's own
// sides may have print or a frame inside; they are taken where too few rows tell.
struct DataBarSides {
    DataBarSides(const LVXOnedDecoderBase& decoder, const LVXOnedDecoderBase::Rows& rows);
    OV_LineSegmentEnhanced left, right;
};

}  // namespace orvane::lvx
