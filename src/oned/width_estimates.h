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
// in the band. `updateFlag` keeps the decoder's mWidthBandFlag.
void EstimateWidthByPercentile(LVXOnedDecoderBase& decoder, const std::vector<int>& widths, const WidthBand& band,
                               bool updateFlag, float& estimate);

}  // namespace orvane::lvx
