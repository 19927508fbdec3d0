#pragma once

#include "main/lvx_img_readbarcode/records/bit_matrix.h"

namespace orvane::lvx {

// Corrects the message round the bull's-eye in place; only its data words are kept. False when there are too many
// errors: a compact message then stays as it was, a full-range one is cleared.
bool CorrectAztecModeMessage(OVRef<matrixcore::BitArray>& bits, bool compact, int* wordsCorrected = nullptr);

}  // namespace orvane::lvx
