#pragma once

#include "oned/postal/multi_state_base.h"

namespace orvane::lvx {

// POSTNET and PLANET: tall and short bars on one baseline. State 1 = tall.
class LVXTwoStateBarcodeDecoder : public LVXPostBarcodeDecoder {
public:
    using LVXPostBarcodeDecoder::LVXPostBarcodeDecoder;

    OVRef<matrixcore::Result> Decode() override;
    // Between the points 0 and 1 across all bars, between 2 and 3 across the tall ones.
    OVRef<matrixcore::Result> DecodeWithBarGroups(const std::vector<OVPoint_<int>>& points);

private:
    void ProbeLines();
    OVRef<matrixcore::Result> DecodeStates(const BarStates& records, bool fromGroups, bool isUpsideDown,
                                           const MultiStateScanLines& lines);
    bool DecodeFramed(BarStates& records, MultiStateReading& reading);
    bool DecodeTwoStateDigits(const BarStates& records, uint64_t format, std::string& text);
    OVQuadPoints GetCornersOfGroups(const MultiStateScanLines& lines, bool isUpsideDown) const;
};

}  // namespace orvane::lvx
