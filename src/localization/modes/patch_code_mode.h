#pragma once

namespace orvane::lvx {

class DP_CandidateBarcodeZones;

// Patch codes are read from the whole page: this mode finds no zones, it shows what it has read.
void LocalizePatchCode(DP_CandidateBarcodeZones& zones);

}  // namespace orvane::lvx
