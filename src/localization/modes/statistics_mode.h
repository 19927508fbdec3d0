#pragma once

#include "localization/steps/candidate_zones_processor.h"

namespace orvane::lvx {

// Takes dark regions whose rows look like those of a code.
void LocateByStatistics(DP_CandidateBarcodeZones& zones);

// Whether the task has read all that it asks for.
bool ShouldStopAtCheckPoint(const DP_CandidateBarcodeZones& zones);

}  // namespace orvane::lvx
