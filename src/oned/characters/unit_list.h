#pragma once

#include <vector>

namespace orvane::lvx {

class LVXOnedDecoderBase;
class LVXOnedRowDecoder;

int AddGap(LVXOnedDecoderBase& decoder, int first, int last);  // index of the new unit

// A copy of a row's unit, placed in fine units as the sequence has them; -1 when it lies outside of the row.
int AddCopyInFineUnits(LVXOnedDecoderBase& decoder, const LVXOnedRowDecoder& row, int unit);

// Puts the unit into the listed one that covers it; what is left of that one stays as gaps. What lies outside a start
// or stop unit isn't part of the symbol and leaves the list.
void SplitListedUnit(LVXOnedDecoderBase& decoder, std::vector<int>& list, int position, int unitIndex);

}  // namespace orvane::lvx
