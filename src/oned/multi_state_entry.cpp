/*
 * Both calls leave the caller's run counts and result exactly as passed in.
 */
#include "oned/multi_state_entry.h"

namespace orvane::lvx {

void CountPostalRunsOnScanLines(std::vector<int>&, int, OVMatrix*, LVX_CodeArea*, DecodeHints*) {}

void DecodePostalAlongPresetLines(OVRef<matrixcore::Result>&, OVMatrix*, LVX_CodeArea*, DecodeHints*) {}

}  // namespace orvane::lvx
