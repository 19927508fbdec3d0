/*
 * Answers a request for a one-track pharmacode with an empty result.
 */
#include "oned/pharmacode_decoder.h"

namespace orvane::lvx {

OVRef<matrixcore::Result> DecodeOneTrackPharmacode(LVX_CodeArea*, const OVRef<OVMatrix>&, uint64_t) { return {}; }

}  // namespace orvane::lvx
