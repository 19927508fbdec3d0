#pragma once

#include "localization/steps/candidate_zones_processor.h"

namespace orvane::lvx {

void LocateByConnectedBlocks(DP_CandidateBarcodeZones& zones);

}  // namespace orvane::lvx
