#pragma once

namespace orvane::lvx {

class DP_CandidateBarcodeZones;

// Takes zones from how the contour lines of the image lie to each other.
void LocalizeByLines(DP_CandidateBarcodeZones& zones);

}  // namespace orvane::lvx
