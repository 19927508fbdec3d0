/*
 * Returns false for either direction and leaves the decoder's state unchanged.
 */
#include "oned/oned_decoder_base.h"

namespace orvane::lvx {

bool LVXOnedDecoderBase::AssembleSegments(bool) { return false; }

}  // namespace orvane::lvx
