#pragma once

#include <vector>

namespace orvane::lvx {

class LVXOnedDecoderBase;

// Which part of a width distribution an estimate looks at.
struct WidthBand {
    int percent = 30;      // centre of the band
    bool fromTop = false;  // counted from the widest element
    bool useLower = true;  // false: the band starts at the narrowest element
    float minWidth = -1;   // only wider elements count
};

// Mean width of the elements in the band. Leaves the estimate alone when fewer than ten widths are given or none lies
// in the band. `updateFlag` keeps the decoder's `mWidths.isBanded`.
void EstimateWidthByPercentile(LVXOnedDecoderBase& decoder, const std::vector<int>& widths, const WidthBand& band,
                               bool updateFlag, float& estimate);

// By how much rows may disagree on where a unit lies: a little more than a module, in fine units. 0 while the length of
// the rows isn't known.
float GetModuleTolerance(const LVXOnedDecoderBase& decoder);

}  // namespace orvane::lvx
