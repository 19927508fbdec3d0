/*
 * Holds what the linear decoders share: the image, the wanted format, the units found and the
 * parameters for matching bar patterns. The format selects a fragment decoder, which fills the
 * parameter blocks, and GetFragmentParams hands out copies of these adjusted to the segment being
 * read. A fragment decoder therefore has to be selected before the blocks are filled.
 */
#include "oned/oned_decoder_base.h"

#include <algorithm>
#include <iterator>

#include "oned/characters/linear_formats.h"
#include "settings/format_families.h"

namespace orvane::lvx {
namespace {

// Elements of one data character; -1 leaves the count of the parameter block alone.
int DataBarElementCount(uint64_t format, int segmentCase, int finderCase) {
    switch (format) {
        case BF_GS1_DATABAR_OMNIDIRECTIONAL:
        case BF_GS1_DATABAR_STACKED_OMNIDIRECTIONAL:
        case kDataBarRowFormats:
        case BF_MSI_CODE:
            return 8;
        case BF_GS1_DATABAR_LIMITED:
            return 14;
        case BF_GS1_DATABAR_EXPANDED:
        case BF_GS1_DATABAR_EXPANDED_STACKED:
            break;
        default:
            return -1;
    }
    // The finder decides between 5 and 8 elements, and segments 1 and 2 are mirror images: finder
    // 1 gives 8 in segment 1 but 5 in segment 2.
    if (segmentCase == 0) return finderCase == -1 ? 5 : 8;
    if (segmentCase == 1 && (finderCase == 0 || finderCase == 1)) return finderCase == 1 ? 8 : 5;
    if (segmentCase == 2 && (finderCase == 0 || finderCase == 1)) return finderCase == 1 ? 5 : 8;
    return finderCase == -1 ? 8 : -1;
}

}  // namespace

LVXOnedDecoderBase::LVXOnedDecoderBase() { ForgetEnds(); }

LVXOnedDecoderBase::LVXOnedDecoderBase(ScanSource source, const LinearRequest& request) : LVXOnedDecoderBase() {
    mSource = std::move(source);
    mHints = request.hints;
    mFormatSpecifications = request.specifications;
    mBarcodeFormat = request.format;
    SeedUnitSequence();
}

// The index is taken before the unit is added, so it equals the place of the unit in mUnits.
OnedUnit& LVXOnedDecoderBase::NewUnit(int& index) {
    index = static_cast<int>(mUnits.size());
    OnedUnit& unit = mUnits.Add();
    unit.mIndex = index;
    return unit;
}

bool LVXOnedDecoderBase::IsValidSegmentLayout(int, int) { return false; }

bool LVXOnedDecoderBase::FillSegmentValues(LVXOnedRowDecoder&, const OnedPositionRecord&, const OnedPositionRecord&,
                                           std::pair<int, int>&) {
    return false;
}

// Rows keep a format of their own, so those already built have to be changed along with the
// decoder.
void LVXOnedDecoderBase::ReadAs(uint64_t format) {
    mBarcodeFormat = format;
    for (const OVRef<LVXOnedRowDecoder>& row : mScanRows) row->mFormat = format;
}

// Keeps the current choice unless a refresh is asked for. A format without an entry among the
// linear formats also leaves it unchanged, even on refresh.
const LVXIFragmentDecoder* LVXOnedDecoderBase::GetFragmentDecoder(bool refresh) {
    if (mFragmentDecoder && !refresh) return mFragmentDecoder;
    // Named by a text, these leave the decoder that read it.
    const bool isNamedByText = (mBarcodeFormat & BF_CODE_32) || mBarcodeFormat == kTelepenFormats;
    if (!isNamedByText && FindLinearFormat(mBarcodeFormat)) mFragmentDecoder = SelectFragmentDecoder(mBarcodeFormat);
    return mFragmentDecoder;
}

// Needs a selected fragment decoder, as the pointer isn't checked. The second block is filled only
// for the EAN/UPC-A formats.
void LVXOnedDecoderBase::FillFragmentParams() {
    mFragmentDecoder->FillFragmentParams(mFragmentParams[0], 0, 0);
    if (mBarcodeFormat & kEanUpcAFormats) mFragmentDecoder->FillFragmentParams(mFragmentParams[1], 1, 0);
}

// Works on a copy, so the count for one segment doesn't carry over to the next. The reverse block
// is returned unadjusted.
OnedFragmentParams LVXOnedDecoderBase::GetFragmentParams(bool reverse, int segmentCase, int finderCase) const {
    if (reverse) return mFragmentParams[1];
    OnedFragmentParams params = mFragmentParams[0];
    const int elements = DataBarElementCount(mBarcodeFormat, segmentCase, finderCase);
    if (elements > 0) params.elementsPerPattern = elements;
    return params;
}

// The alternative image needs both the switch and a pointer; otherwise the source image is used.
const OVMatrix* LVXOnedDecoderBase::GetImage() const {
    return mUseAltImage && mAltImagePtr ? mAltImagePtr : mSource.image.get();
}

}  // namespace orvane::lvx
