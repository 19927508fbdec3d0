/*
 * Sets the scan window to 3600 through 6800 after the base constructor.
 */
#include "oned/oned_decoder.h"

namespace orvane::lvx {

LVXDataBarStackedDecoder::LVXDataBarStackedDecoder(LVX_CodeArea* codeArea) : LVXDatabarDecoder(codeArea) {
    mScanWindowStart = 3600;
    mScanWindowEnd = 6800;
}

}  // namespace orvane::lvx
