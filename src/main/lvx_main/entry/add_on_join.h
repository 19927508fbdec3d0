#pragma once

#include "pipeline/decoded_barcode.h"

namespace orvane::lvx {

// The article number's result takes over text, place and own results of the add-on beside it. Changes nothing when one
// of them was made by the application.
void JoinAddOn(DecodeBarcodeObject& main, const DecodeBarcodeObject& addOn);
// `whole`: the place of both.
void JoinAddOn(DecodeBarcodeObject& main, const DecodeBarcodeObject& addOn, const OV_Quad& whole);

}  // namespace orvane::lvx
