/*
 * Answers each call with an empty result, whatever the arguments.
 */
#include "oned/oned_decoder.h"

namespace orvane::lvx {

OVRef<matrixcore::Result> LVXOnedDecoder::DecodeRows(bool, OnedAttempt*) { return {}; }

}  // namespace orvane::lvx
