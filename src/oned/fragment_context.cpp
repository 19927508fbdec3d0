#include "oned/fragment_context.h"

#include "oned/oned_decoder_base.h"

namespace orvane::lvx {

namespace {

// Fine units of the row, 0 where each character had better be measured itself: with modules of few pixels, where they
// vary over the row, and where a character's elements tell its width as a whole.
int FindModuleWidth(const LVXOnedRowDecoder& row) {
    LVXOnedDecoderBase& decoder = *row.mDecoder;
    if ((decoder.mBarcodeFormat & (BF_CODE_128 | BF_CODE_93)) || decoder.GetRelativeModuleSize() <= 0) return 0;
    return static_cast<int>(decoder.GetAverageWidthSample(-1) / row.GetPixelLength() * kFineRowLength);
}

}  // namespace

OnedFragmentContext MakeFragmentContext(LVXOnedRowDecoder& row, OnedFragmentParams& params, OnedMatchOptions& options) {
    const LVXOnedDecoderBase& decoder = *row.mDecoder;
    OnedFragmentContext context;
    context.decoder = row.mDecoder;
    context.elements = &row.mElements;
    context.params = &params;
    context.options = &options;
    context.nonstandardStart = decoder.mHeadPattern.get();
    context.nonstandardStop = decoder.mTailPattern.get();
    context.nonstandard = decoder.mHasCustomPatterns;
    context.codeSet = decoder.mCode128Subset;
    return context;
}

OnedMatchOptions MakeCharacterOptions(const LVXOnedRowDecoder& row) {
    OnedMatchOptions options;
    options.format = row.mDecoder->mBarcodeFormat;
    options.narrowWidth = static_cast<int>(row.AverageNarrowSample(2, true));
    options.wideWidth = static_cast<int>(row.AverageWideSample(2, true));
    options.moduleWidth = FindModuleWidth(row);
    const int* spread = row.mDecoder->GetRelativeInkSpread();
    options.relStartSpread = spread[0];
    options.relStopSpread = spread[1];
    return options;
}

}  // namespace orvane::lvx
