#pragma once

#include "dpm/dpm_records.h"

// Repairs the strips of the search before their edges are fitted.
namespace orvane::lvx {

// Searches an axis again, on the binary picture and on a thinned one, when its strips cover too little of the code.
void RetryModuleStripSearch(DPMDecodeContext& context);

// Keeps the strongest borders of an axis that has far too many, and those whole pitches away from them.
void ThinModuleStripsToPitch(DPMDecodeContext& context, int axis, int pitch);

// Moves single displaced borders of long regular runs back between their neighbours.
void EqualiseStripBoundaries(DPMDecodeContext& context);

}  // namespace orvane::lvx
