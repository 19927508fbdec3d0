#include "oned/oned_decoder_base.h"

namespace orvane::lvx {

void LVXOnedDecoderBase::LocateCornersByProbeLines(OVQuadPoints& corners, bool, bool) { corners.fill({-1, -1}); }

}  // namespace orvane::lvx
