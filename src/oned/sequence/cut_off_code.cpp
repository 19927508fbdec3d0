#include "oned/sequence/cut_off_code.h"

#include <algorithm>
#include <cstdlib>
#include <vector>

#include "oned/oned_decoder_base.h"

namespace orvane::lvx {
namespace {

using Elements = std::vector<SegmentInfo>;

// Elements from one character to the next, of ITF from one pair to the next. 0 = the ends don't look like characters.
int PitchOf(uint64_t format) {
    switch (format) {
        case BF_MATRIX_25:
            return 6;
        case BF_MSI_CODE:
            return 8;
        case BF_INDUSTRIAL_25:
        case BF_ITF:
            return 10;
        default:
            return 0;
    }
}

// The bar that begins next to a place on the row; -1 when the row has no bar.
int FindBarAt(const Elements& elements, int place) {
    int nearest = -1;
    for (int i = 0; i < static_cast<int>(elements.size()); ++i) {
        if (elements[i].colour == 0) continue;
        if (nearest >= 0 &&
            std::abs(elements[i].finerStart - place) >= std::abs(elements[nearest].finerStart - place)) {
            continue;
        }
        nearest = i;
    }
    return nearest;
}

// Elements that an end pattern covers. Industrial 2 of 5 lists its bars alone.
int CountElements(const OnedUnit& end, uint64_t format) {
    const int listed = end.mCandidates[0].mElementCount;
    return format == BF_INDUSTRIAL_25 ? 2 * listed - 1 : listed;
}

// Whether bars go on beside the symbol, where the next element is a space. A single one with paper behind it is a rule
// or a frame. At the end of a picture it may be all that is left of a character; rows without a picture end anywhere.
bool HasBarsAt(const Elements& elements, int beside, int step, int widestSpace, bool endsWithPicture) {
    constexpr float kLeastPaper = 1.2f;  // of the widest space inside
    const int last = static_cast<int>(elements.size()) - 1, behindNextBar = beside + 2 * step;
    const auto isPaper = [&](int i) { return elements[i].length >= kLeastPaper * widestSpace; };
    if (beside <= 0 || beside >= last || isPaper(beside)) return false;
    return behindNextBar < 0 || behindNextBar > last ? endsWithPicture : !isPaper(behindNextBar);
}

}  // namespace

bool IsPartOfLongerCode(const LVXOnedDecoderBase& decoder) {
    const uint64_t format = decoder.mBarcodeFormat;
    const std::vector<int>& sequence = decoder.mUnitSequence;
    const int pitch = PitchOf(format), characters = static_cast<int>(sequence.size()) - 2;
    if (pitch == 0 || characters < 1 || decoder.mNoStartStop) return false;
    const int count = (format == BF_ITF ? characters / 2 : characters) * pitch;
    const OnedUnit &start = decoder.mUnits[sequence.front()], &stop = decoder.mUnits[sequence.back()];
    const int startElements = (CountElements(start, format) + 1) / 2 * 2;  // with the space behind the last bar

    const bool hasPicture = static_cast<bool>(decoder.mSource.image);
    int rows = 0, rowsWithBarsBefore = 0, rowsWithBarsBehind = 0;
    for (const OVRef<LVXOnedRowDecoder>& row : decoder.mScanRows) {
        const Elements& elements = row->mElements;
        const int first = FindBarAt(elements, decoder.mUnits[sequence[1]].mFirstElement);
        const int last = FindBarAt(elements, stop.mFirstElement);
        if (first < 0 || last - first != count) continue;
        int widestSpace = 0;
        for (int i = first + 1; i < last; i += 2) widestSpace = std::max(widestSpace, elements[i].length);
        ++rows;
        rowsWithBarsBefore += HasBarsAt(elements, first - startElements - 1, -1, widestSpace, hasPicture);
        rowsWithBarsBehind += HasBarsAt(elements, last + CountElements(stop, format), 1, widestSpace, hasPicture);
    }
    constexpr int kShare = 4;  // an oblique border leaves few rows that go on
    return kShare * std::max(rowsWithBarsBefore, rowsWithBarsBehind) > rows;
}

}  // namespace orvane::lvx
