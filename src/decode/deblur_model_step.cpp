/*
 * Walks a fixed list of format groups and turns the first one that the container has into public
 * formats. The order of the list decides: a container with both QR and Data Matrix gives the Data
 * Matrix formats alone.
 */
#include "decode/deblur_model_step.h"

namespace orvane::lvx {

uint64_t MapDeblurFormatFlagsToBarcodeFormat(const BarcodeFormatContainer& container) {
    uint64_t formats = 0;
    for (uint32_t group : {BFG_LINEAR, BFG_DATAMATRIX, BFG_PDF417, BFG_QR, BFG_AZTEC, BFG_DATABAR, BFG_MAXICODE,
                           BFG_MICRO_PDF417, BFG_MICRO_QR, BFG_POSTAL, BFG_DOTCODE}) {
        if (!container.HasAnyFormat(group)) continue;
        GroupMaskToPublicFormats(BarcodeFormatContainer(static_cast<int>(group)), &formats);
        break;
    }
    return formats;
}

}  // namespace orvane::lvx
