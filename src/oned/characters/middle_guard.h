#pragma once

#include "oned/characters/fragment_decoder.h"

namespace orvane::lvx {

// Where the middle guard of an EAN/UPC code stands among the elements: five of one module. The first element is of the
// colour that the guard begins with. False also when it might stand at several places.
bool FindOnlyMiddleGuard(OnedFragmentContext& context, int first, int last, OnedPattern& guard);

}  // namespace orvane::lvx
