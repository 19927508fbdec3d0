/*
 * Gathers what the character decoders need from a row decoder: a context that points at the row's
 * data, and match options filled from its measured widths.
 */
#include "oned/characters/fragment_context.h"

#include "oned/characters/linear_formats.h"
#include "oned/oned_decoder_base.h"

namespace orvane::lvx {

OnedFragmentContext MakeFragmentContext(LVXOnedRowDecoder& row, const OnedFragmentParams& params,
                                        OnedMatchOptions& options) {
    const LVXOnedDecoderBase& decoder = *row.mDecoder;
    // The context owns nothing. The row, its decoder, the parameters and the options must outlive
    // it, and replacing the decoder's head or tail pattern would leave the nonstandard pointers
    // stale.
    OnedFragmentContext context;
    context.decoder = row.mDecoder;
    context.elements = &row.mElements;
    context.params = &params;
    context.options = &options;
    context.nonstandardStart = decoder.mOwnPatterns.head.get();
    context.nonstandardStop = decoder.mOwnPatterns.tail.get();
    context.nonstandard = decoder.mHasCustomPatterns;
    context.codeSet = decoder.mOwnPatterns.code128Subset;
    return context;
}

OnedMatchOptions MakeCharacterOptions(const LVXOnedRowDecoder& row) {
    LVXOnedDecoderBase& decoder = *row.mDecoder;
    OnedMatchOptions options;
    options.format = decoder.mBarcodeFormat;
    if (options.format & kTwoWidthFormatsAndVariants) {
        // The casts drop fractions, so an average of 2.7 becomes 2.
        options.narrowWidth = static_cast<int>(row.AverageNarrowSample(2, true));
        options.wideWidth = static_cast<int>(row.AverageWideSample(2, true));
    }
    // The elements of a Code 128 character tell its width as a whole.
    const bool isMeasuredAlone = options.format == BF_CODE_128;
    // Zero means that no width is known yet; the Code 93 decoder, for one, then measures the
    // character itself.
    options.moduleWidth = isMeasuredAlone ? 0 : static_cast<int>(decoder.GetRelativeModuleSize());
    const int* spread = decoder.GetRelativeInkSpread();
    options.relStartSpread = spread[0];
    options.relStopSpread = spread[1];
    return options;
}

}  // namespace orvane::lvx
