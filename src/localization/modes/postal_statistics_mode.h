#pragma once

namespace orvane::lvx {

class DP_CandidateBarcodeZones;

// Takes postal codes where many short parallel bars stand close together.
void ReadPostalCodeByStatistic(DP_CandidateBarcodeZones& zones);

}  // namespace orvane::lvx
