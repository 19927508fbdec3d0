#pragma once

namespace orvane::lvx {

class DP_CandidateBarcodeZones;

// Has the mode's localization networks look for codes in the grey image, and fits what they find to the print.
void LocalizeCodeAreasByNeuralNetwork(DP_CandidateBarcodeZones& zones);

}  // namespace orvane::lvx
