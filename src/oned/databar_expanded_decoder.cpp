/*
 * Sets the scan window to 300 through 9700 after the base constructor.
 */
#include "oned/oned_decoder.h"

namespace orvane::lvx {

LVXDatabarExpandedDecoder::LVXDatabarExpandedDecoder(LVX_CodeArea* codeArea) : LVXOnedDecoder(codeArea) {
    mScanWindowStart = 300;
    mScanWindowEnd = 9700;
}

}  // namespace orvane::lvx
