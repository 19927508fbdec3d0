#include "oned/fragment_context.h"

#include "oned/oned_decoder_base.h"

namespace orvane::lvx {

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
    options.moduleWidth = static_cast<int>(row.mDecoder->GetRelativeModuleSize());
    const int* spread = row.mDecoder->GetRelativeInkSpread();
    options.relStartSpread = spread[0];
    options.relStopSpread = spread[1];
    return options;
}

}  // namespace orvane::lvx
