#pragma once

#include "main/lvx_img_readbarcode/records/bit_matrix.h"
#include "main/lvx_img_readbarcode/records/decoder_result.h"
#include "settings/mode_values.h"

namespace orvane::lvx {

struct DotCodeDecodeState {
    int mirrorMode = MM_BOTH;
    // Out: 0 upright, 1 upside down, 2 turned counter-clockwise, 3 clockwise, as the symbol's long rows run.
    int rotation = 0;
};

// From a bit for every grid position, set where a dot is printed. Empty when the symbol can't be corrected or holds no
// text.
OVRef<matrixcore::DecoderResult> DecodeDotCodeCodewords(DotCodeDecodeState& state,
                                                        const OVRef<matrixcore::BitMatrix>& matrix);

}  // namespace orvane::lvx
