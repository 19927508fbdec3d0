#pragma once

#include <vector>

#include "oned/oned_decoder_base.h"

namespace orvane::lvx {

// The scan rows in groups, within each of which the code begins (side 0) or ends (side 1) at the same bar.
std::vector<LVXOnedDecoderBase::Rows> GroupRowsByEdge(const LVXOnedDecoderBase& decoder, int side, bool reversed);

// Whether the bar of one group goes on in the other one.
bool AreRowGroupsCompatible(const LVXOnedDecoderBase& decoder, const LVXOnedDecoderBase::Rows& a,
                            const LVXOnedDecoderBase::Rows& b, int side, bool reversed);

}  // namespace orvane::lvx
