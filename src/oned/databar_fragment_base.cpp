/*
 * Answers null for every format, so no fragment decoder is selected.
 */
#include "oned/databar_fragment_base.h"

namespace orvane::lvx {

const LVXIFragmentDecoder* SelectDataBarFragmentDecoder(uint64_t) { return nullptr; }

}  // namespace orvane::lvx
