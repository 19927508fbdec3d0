/*
 * Sets the decoder's scan window, 1800 to 8200, once the base is constructed.
 */
#include "oned/oned_decoder.h"

namespace orvane::lvx {

LVXDatabarDecoder::LVXDatabarDecoder(LVX_CodeArea* codeArea) : LVXOnedDecoder(codeArea) {
    mScanWindowStart = 1800;
    mScanWindowEnd = 8200;
}

}  // namespace orvane::lvx
