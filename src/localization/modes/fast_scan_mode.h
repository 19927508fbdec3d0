#pragma once

namespace orvane::lvx {

class DP_CandidateBarcodeZones;

// Looks for linear codes on a few rows, then on a few columns, of the grey image.
void LocalizeByOneDFastScan(DP_CandidateBarcodeZones& zones);

}  // namespace orvane::lvx
