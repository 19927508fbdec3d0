#pragma once

namespace orvane::lvx {

class DP_CandidateBarcodeZones;

// Finds the codes whose modules are separate marks: DotCode, and DataMatrix and QR codes marked on parts.
void LocalizeByStatisticsOfMarks(DP_CandidateBarcodeZones& zones);

}  // namespace orvane::lvx
