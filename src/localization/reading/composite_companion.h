#pragma once

#include <vector>

#include "localization/steps/barcode_locater_base.h"

namespace orvane::lvx {

// Looks beside or inside a zone for the linear component of a GS1 composite symbol, and appends it.
void SearchCompositeCompanionZone(DP_BarcodeLocaterBase& locater, LVXCodeAreaUnit& unit,
                                  std::vector<OVRef<LVXCodeAreaUnit>>& companions, const OVRef<OVMatrix>& grayImage);

}  // namespace orvane::lvx
