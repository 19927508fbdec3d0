/*
 * Replaces the inherited window of 300 to 9700 with the narrower 1000 to 9000.
 */
#include "oned/oned_decoder.h"

namespace orvane::lvx {

LVXDataBarExpandedStackedDecoder::LVXDataBarExpandedStackedDecoder(LVX_CodeArea* codeArea)
    : LVXDatabarExpandedDecoder(codeArea) {
    mScanWindowStart = 1000;
    mScanWindowEnd = 9000;
}

}  // namespace orvane::lvx
