#pragma once

#include <vector>

#include "oned/postal/multi_state_base.h"

namespace orvane::lvx {

// Bars in the lower track, the upper one or both: states 1, 2 and 3. Its caller has probed two lines in either track,
// an outer and an inner one.
class LVXTwoTrackPharmaCodeDecoder : public LVXMultiStateBarcodeDecoderBase {
public:
    using LVXMultiStateBarcodeDecoderBase::LVXMultiStateBarcodeDecoderBase;

    OVRef<matrixcore::Result> Decode() override;

private:
    OVRef<matrixcore::Result> BuildTwoTrackPharmaResult(const std::vector<int>& states, bool isUpsideDown) const;
};

}  // namespace orvane::lvx
