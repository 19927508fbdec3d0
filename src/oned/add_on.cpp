/*
 * Both add-on steps do nothing here: no range is found, nothing is merged.
 */
#include "oned/oned_decoder_base.h"

namespace orvane::lvx {

bool LVXOnedDecoderBase::FindAddOnRange(OVRef<OVArray<int>>&, bool&, bool) { return false; }

void LVXOnedDecoderBase::DecodeAndMergeAddOn(OVRef<matrixcore::Result>&, bool) {}

}  // namespace orvane::lvx
