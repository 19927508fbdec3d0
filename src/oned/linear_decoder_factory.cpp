#include "oned/oned_decoder.h"

namespace orvane::lvx {
namespace {

OVRef<LVXOnedDecoderBase> MakeDecoder(uint64_t formats, LVX_CodeArea* codeArea) {
    constexpr uint64_t kPlainFormats =
        BF_ONED | BF_CODE_32 | BF_GS1_DATABAR_LIMITED | kAddOnFormats | BF_TELEPEN | BF_TELEPEN_NUMERIC;
    if ((formats & kPlainFormats) || formats == BF_NONSTANDARD_BARCODE || formats == BF_MATRIX_25) {
        return MakeOVRefOfObject<LVXOnedDecoder>(codeArea);
    }
    if (formats & BF_GS1_DATABAR_STACKED_OMNIDIRECTIONAL) return MakeOVRefOfObject<LVXDataBarStackedDecoder>(codeArea);
    if (formats == BF_GS1_DATABAR_EXPANDED) return MakeOVRefOfObject<LVXDatabarExpandedDecoder>(codeArea);
    if (formats == BF_GS1_DATABAR_EXPANDED_STACKED) {
        return MakeOVRefOfObject<LVXDataBarExpandedStackedDecoder>(codeArea);
    }
    return MakeOVRefOfObject<LVXDatabarDecoder>(codeArea);
}

}  // namespace

void CreateOnedDecoderAndDecode(OVRef<matrixcore::Result>& out,
                                const std::vector<LVX_BarcodeFormatSpecification*>* specifications,
                                LVX_CodeArea* codeArea, OVMatrix* binaryImage, bool noStartStop,
                                CodeAreaGroupInfo& progress, LinearRelay& relay, int unitTag, int initialScore,
                                unsigned tryCount, const unsigned directions[2], DecodeHints* hints,
                                const OVRef<ScanRowCache>& rowCache) {
    constexpr unsigned kStrictTries = 2;
    out.Reset();
    if (!codeArea || !hints || !directions) return;
    const OVRef<LVXOnedDecoderBase> decoder = MakeDecoder(hints->formats, codeArea);
    decoder->mFormatSpecifications = specifications;
    decoder->mBinaryImage = OVRef<OVMatrix>(binaryImage);
    decoder->mRowCache = rowCache;
    decoder->mNoStartStop = noStartStop;
    decoder->mUnitTag = unitTag;
    decoder->mRelay = relay;
    decoder->mGroupInfo = progress;  // with what the classifier found
    decoder->mGroupInfo.bestScore = initialScore;
    decoder->mHints = hints;
    decoder->mBarcodeFormat = hints->formats;
    if (hints->formats == BF_NONSTANDARD_BARCODE) decoder->SetupNonstandardBarcode();
    decoder->mFragmentDecoder = SelectFragmentDecoder(decoder->mBarcodeFormat);

    out = decoder->Decode(directions, tryCount <= kStrictTries ? 1.0f : 0.5f);
    if (decoder->mGroupInfo.bestScore > progress.bestScore) progress = decoder->mGroupInfo;
    relay = decoder->mRelay;
}

}  // namespace orvane::lvx
