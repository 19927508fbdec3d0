/*
 * Drives a decoder through its passes and, for formats that may carry one, through the search for
 * an add-on. Decode checks its input, settles the format the rows are read as and hands over to
 * DecodePasses, which resets the decoder before a pass and stops at the first result. The passes
 * share the score factor, format and start/stop setting on the decoder, so the order of changing
 * and restoring them decides how a pass reads.
 */
#include <algorithm>

#include "oned/oned_decoder_base.h"
#include "oned/results/add_on.h"
#include "platform/base/ovlog.h"
#include "settings/format_families.h"
#include "settings/format_specification.h"

namespace orvane::lvx {
namespace {

constexpr uint64_t kWithAddOnSearch = kEanUpcFormats | BF_TWO_DIGIT_ADD_ON;

// The format that the rows are read as.
void ChooseRowFormat(LVXOnedDecoderBase& decoder) {
    // Extended wins when both bits are set; its flag keeps the distinction that is lost once the
    // format becomes plain Code 39.
    if (decoder.mBarcodeFormat & BF_CODE_39_EXTENDED) {
        decoder.mExtendedCode39 = true;
        decoder.ReadAs(BF_CODE_39);
    } else if (decoder.mBarcodeFormat & BF_CODE_32) {
        decoder.ReadAs(BF_CODE_39);
    }
}

// The passes of one decoder, each stricter or looser than the one before.
class DecodePasses {
public:
    explicit DecodePasses(LVXOnedDecoderBase& decoder)
        : mDecoder(decoder), mFormat(decoder.mBarcodeFormat), mMayLackEnds(decoder.mNoStartStop) {}

    OVRef<matrixcore::Result> Run(const unsigned directions[2], bool& isReversed) {
        const int rounds = mMayLackEnds ? 2 : 1;
        for (int round = 0; round < rounds; ++round) {
            mDecoder.mNoStartStop = round > 0;
            for (int i = 0; i < 2; ++i) {
                // A value above 1 leaves its slot unused: {1, 2} runs a single reversed pass.
                if (directions[i] > 1) continue;
                if (mDecoder.IsStopRequested()) break;
                // Loosening goes with the second slot, whichever direction it holds. From a factor
                // of 1, Code 128 runs at 1, then 0.5; when ends may lack, the first round runs at
                // 1 and 1, the second at 1 and 0.5.
                if (i == 1) RelaxThresholds(round);
                isReversed = directions[i] == 1;
                const OVRef<matrixcore::Result> result = RunPass(isReversed);
                if (result) return result;
                // Called while the rows and units of the failed pass are still there; the next
                // RunPass clears them.
                if (mFormat & BF_GS1_DATABAR) mDecoder.AssembleSegments(isReversed);
                mDecoder.ReadAs(mFormat);  // a text may have changed it
            }
            if (mFormat & kWithAddOnSearch) break;
        }
        return {};
    }

    OVRef<matrixcore::Result> RunPass(bool isReversed) {
        mDecoder.Reset(false);
        ++mCount;
        return mDecoder.mRelay.skipDecoding ? OVRef<matrixcore::Result>() : mDecoder.DecodePass(isReversed, false);
    }

    int GetCount() const { return mCount; }

private:
    void RelaxThresholds(int round) {
        constexpr uint64_t kAlwaysStrict = kEanUpcAFormats | BF_GS1_DATABAR_STACKED | BF_GS1_DATABAR_EXPANDED_STACKED;
        if (!(mFormat & kAlwaysStrict) && !mMayLackEnds) mDecoder.mScoreFactor *= 0.5f;
        if (round == 1) mDecoder.mScoreFactor *= 0.5f;
    }

    LVXOnedDecoderBase& mDecoder;
    uint64_t mFormat;
    // Holds the caller's setting, because Run overwrites mNoStartStop in every round.
    bool mMayLackEnds;
    int mCount = 0;
};

}  // namespace

OVRef<matrixcore::Result> LVXOnedDecoderBase::Decode(const unsigned directions[2], float factor) {
    if (!mSource.image || mSource.image->empty() || !mFragmentDecoder) return {};
    mScoreFactor = factor;
    RefreshMinQuietZoneWidth();
    // Must precede the construction of DecodePasses, which copies the format and restores that
    // copy after a failed pass.
    ChooseRowFormat(*this);
    FillFragmentParams();

    // A text may change the format of the decoder, what follows goes by the one that was asked for.
    const bool hasAddOns = (mBarcodeFormat & kWithAddOnSearch) != 0;
    const bool isTwoDigits = (mBarcodeFormat & BF_TWO_DIGIT_ADD_ON) != 0;
    DecodePasses passes(*this);
    bool isReversed = false;
    OVRef<matrixcore::Result> result = passes.Run(directions, isReversed);
    if (!result && !hasAddOns) {
        OVLog::m_instance.WriteTextLog(9, "LVXOnedDecoderBase::Decode DecodeInnerCount %d, mBarcodeFormat %d",
                                       passes.GetCount(), static_cast<int>(mBarcodeFormat));
    }
    if (!hasAddOns) return result;

    const bool isMainRead = static_cast<bool>(result);
    // After failed passes isReversed only tells the last direction tried, so the direction is
    // taken from mRelay, or forward if firstX is -1.
    if (!isMainRead) isReversed = mRelay.firstX != -1 && mRelay.direction != 0;
    if (!FindAddOnRange(*this, isReversed, isTwoDigits)) return result;
    if (!isMainRead) result = passes.RunPass(isReversed);  // the add-on may have been taken for a part of the symbol
    DecodeAndMergeAddOn(*this, result, isReversed);
    if (result && mHints && mHints->specification && mHints->specification->enableAddOnCode > 0) {
        result->addOnEnabled = true;
    }
    return result;
}

}  // namespace orvane::lvx
