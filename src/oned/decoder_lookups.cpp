/*
 * Holds the small state and lookup helpers that the decoding passes lean on: clearing a decoder
 * between passes, default passes that find nothing, and searches for a format's specification, a
 * row or the angle of a scan. The lookups leave the decoder unchanged and report a miss as null or
 * -1.
 */
#include <algorithm>
#include <cstdlib>

#include "oned/oned_decoder_base.h"
#include "settings/format_specification.h"

namespace orvane::lvx {
namespace {

// An angle this close to 180 degrees stands for a code that lies flat and is read from its other end.
constexpr int kFlatAngleTolerance = 3;

const LVX_BarcodeFormatSpecification* FindIn(const std::vector<LVX_BarcodeFormatSpecification*>* specifications,
                                             uint64_t formats) {
    if (!specifications) return nullptr;
    for (const LVX_BarcodeFormatSpecification* specification : *specifications) {
        // One shared bit is enough, so with a mask of several formats the order of the list
        // decides which specification wins.
        if (specification->GetBarcodeFormatIds() & formats) return specification;
    }
    return nullptr;
}

}  // namespace

void LVXOnedDecoderBase::Reset(bool keepWidthSamples) {
    // Rows refer to units by index, so both lists are emptied together; a row kept alone would
    // point at units of a later pass.
    mRows.clear();
    mUnits.clear();
    mWidths.BeginPass(keepWidthSamples);
    SeedUnitSequence();
    ForgetEnds();
}

OVRef<matrixcore::Result> LVXOnedDecoderBase::DecodePass(bool, bool) { return {}; }

OVRef<matrixcore::Result> LVXOnedDecoderBase::DecodeRows(bool, OnedAttempt*) { return {}; }

const LVX_BarcodeFormatSpecification* LVXOnedDecoderBase::GetFormatSpecification() const {
    // A list of the decoder's own shuts out the hints, even when it holds no match.
    if (mFormatSpecifications) return FindIn(mFormatSpecifications, mBarcodeFormat);
    return mHints ? FindIn(mHints->specifications, mBarcodeFormat) : nullptr;
}

const LVX_BarcodeFormatSpecification* LVXOnedDecoderBase::FindFormatSpecification(uint64_t formats) const {
    return FindIn(mFormatSpecifications, formats);
}

int LVXOnedDecoderBase::GetScanAngle(bool reversed) const {
    const LVX_CodeArea* area = mSource.area;
    const int angle = area ? area->GetAngle() : 0;
    // Has to come before std::abs, which overflows on INT_MIN.
    if (angle == INT_MIN) return 0;
    const bool isFlat = std::abs(180 - std::abs(angle)) <= kFlatAngleTolerance;
    // At 90 degrees a forward scan gives 90 and a reversed one 270. At 178 the code counts as flat
    // and the roles swap: reversed gives 178, forward 358.
    return reversed == isFlat ? angle : (angle + 180) % 360;
}

bool LVXOnedDecoderBase::IsStopRequested() const { return mHints && mHints->skip; }

int LVXOnedDecoderBase::FindRowIndex(int rowNumber) const {
    const auto row = std::find_if(mRows.begin(), mRows.end(), [rowNumber](const OVRef<LVXOnedRowDecoder>& candidate) {
        return candidate->mRowNumber == rowNumber;
    });
    // Where rows share a number, the first one is returned.
    return row == mRows.end() ? -1 : static_cast<int>(row - mRows.begin());
}

void StringToByteArray(const std::string& text, OVRef<OVArray<unsigned char>>& bytes) {
    auto copy = MakeOVRefOfObject<OVArray<unsigned char>>(static_cast<std::ptrdiff_t>(text.size()));
    std::copy(text.begin(), text.end(), copy->data());
    // The caller's pointer moves to a new array; the one it held before isn't written to.
    bytes = copy;
}

}  // namespace orvane::lvx
