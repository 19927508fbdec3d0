/*
 * Picks the decoder for the wanted formats, prepares it and runs it once over a code area.
 * DecodeLinear copies the caller's group info and relay into the decoder before Decode and takes
 * them back afterwards, which lets them pass from one attempt to the next.
 */
#include "oned/oned_decoder.h"
#include "settings/format_families.h"

namespace orvane::lvx {
namespace {

OVRef<LVXOnedDecoderBase> MakeDecoder(const ScanSource& source, const LinearRequest& request) {
    const uint64_t formats = request.format;
    constexpr uint64_t kPlainFormats = BF_ONED | BF_CODE_32 | BF_GS1_DATABAR_LIMITED | kAddOnFormats | kTelepenFormats;
    // One plain format is enough to come here, even beside DataBar ones, while the two compared
    // with == have to be wanted alone.
    if ((formats & kPlainFormats) || formats == BF_NONSTANDARD_BARCODE || formats == BF_MATRIX_25) {
        return MakeOVRefOfObject<LVXOnedDecoder>(source, request);
    }
    if (formats & BF_GS1_DATABAR_STACKED_OMNIDIRECTIONAL)
        return MakeOVRefOfObject<LVXDataBarStackedDecoder>(source, request);
    if (formats == BF_GS1_DATABAR_EXPANDED) return MakeOVRefOfObject<LVXDatabarExpandedDecoder>(source, request);
    if (formats == BF_GS1_DATABAR_EXPANDED_STACKED) {
        return MakeOVRefOfObject<LVXDataBarExpandedStackedDecoder>(source, request);
    }
    return MakeOVRefOfObject<LVXDatabarDecoder>(source, request);
}

}  // namespace

OVRef<matrixcore::Result> DecodeLinear(const LinearAttempt& attempt, CodeAreaGroupInfo& progress, LinearRelay& relay) {
    constexpr int kLastStrictFormat = 2;
    if (!attempt.codeArea || !attempt.hints) return {};
    const uint64_t formats = attempt.hints->formats;
    const OVRef<LVXOnedDecoderBase> decoder =
        MakeDecoder({attempt.codeArea, OVRef<OVMatrix>(attempt.binaryImage), attempt.rowCache},
                    {attempt.hints, attempt.specifications, formats});
    decoder->mNoStartStop = attempt.noStartStop;
    decoder->mRelay = relay;
    decoder->mGroupInfo = progress;  // with what the classifier found
    if (formats == BF_NONSTANDARD_BARCODE) decoder->SetupNonstandardBarcode();
    decoder->mFragmentDecoder = SelectFragmentDecoder(decoder->mBarcodeFormat);

    // The indices 0 to 2 decode with 1.0, later and negative ones with 0.5.
    const bool isStrict = attempt.statisticsIndex >= 0 && attempt.statisticsIndex <= kLastStrictFormat;
    const OVRef<matrixcore::Result> result = decoder->Decode(attempt.scanDirections.data(), isStrict ? 1.0f : 0.5f);
    // The group info goes back only with a higher score, the relay even when nothing was read.
    if (decoder->mGroupInfo.bestScore > progress.bestScore) progress = decoder->mGroupInfo;
    relay = decoder->mRelay;
    return result;
}

}  // namespace orvane::lvx
