/*
 * Edits a list of unit indices while the units themselves stay in the decoder's mUnits. NewUnit
 * hands out the index of each added unit, and the list refers to units by that index. Element
 * ranges include both ends, so neighbouring ranges meet at last + 1.
 */
#include "oned/characters/unit_list.h"

#include "oned/oned_decoder_base.h"
#include "oned/rows/fine_units.h"

namespace orvane::lvx {

int AddGap(LVXOnedDecoderBase& decoder, int first, int last) {
    int index = -1;
    OnedUnit& gap = decoder.NewUnit(index);
    gap.mFirstElement = first;
    gap.mLastElement = last;
    return index;
}

int AddCopyInFineUnits(LVXOnedDecoderBase& decoder, const LVXOnedRowDecoder& row, int unit) {
    const int first = decoder.mUnits[unit].mFirstElement, last = decoder.mUnits[unit].mLastElement;
    if (first < 0 || last < first || last >= static_cast<int>(row.mElements.size())) return -1;
    int index = -1;
    OnedUnit& copy = decoder.NewUnit(index);
    // The assignment also copies the old mIndex, so the new index has to be written again after
    // it.
    copy = decoder.mUnits[unit];
    copy.mIndex = index;
    copy.mFirstElement = row.mElements[first].finerStart;
    copy.mLastElement = FineEnd(row.mElements[last]) - 1;
    return index;
}

void SplitListedUnit(LVXOnedDecoderBase& decoder, std::vector<int>& list, int position, int unitIndex) {
    // A target 0..20 around an inner unit 5..9 becomes 0..4, the unit, and a new gap 10..20. The
    // target's range is read first because its end is cut below.
    const OnedUnit& unit = decoder.mUnits[unitIndex];
    const bool isStart = (unit.mKind & OUK_START) != 0, isStop = (unit.mKind & OUK_STOP) != 0;
    const int targetIndex = list[position];
    const int targetFirst = decoder.mUnits[targetIndex].mFirstElement;
    const int targetLast = decoder.mUnits[targetIndex].mLastElement;

    int parts[3], count = 0;  // what stands in the target's place
    if (!isStart && targetFirst < unit.mFirstElement) {
        decoder.mUnits[targetIndex].mLastElement = unit.mFirstElement - 1;
        parts[count++] = targetIndex;
    }
    parts[count++] = unitIndex;
    if (!isStop && unit.mLastElement < targetLast) {
        parts[count++] = AddGap(decoder, unit.mLastElement + 1, targetLast);
    }
    const auto target = list.begin() + position;
    // For a start unit the erased range begins at the front of the list, so the parts go in at the
    // front too. Otherwise `position` still holds, since nothing before it was erased.
    list.erase(isStart ? list.begin() : target, isStop ? list.end() : target + 1);
    list.insert(isStart ? list.begin() : list.begin() + position, parts, parts + count);
}

}  // namespace orvane::lvx
