#pragma once

#include <optional>

#include "oned/postal/multi_state_base.h"

namespace orvane::lvx {

// Which of two lines has bars that the other one lacks. Empty when their bars aren't those of a code with two tracks.
struct TwoTrackLines {
    bool firstHasOwnBars = false, secondHasOwnBars = false;
};
std::optional<TwoTrackLines> CheckTwoTrackLines(int moduleWidth, const ScanRuns& first, const ScanRuns& second);

// Bars in the lower track, the upper one or both: states 1, 2 and 3. It reads the lines 1 to 3 that its caller probed.
class LVXTwoTrackPharmaCodeDecoder : public LVXMultiStateBarcodeDecoderBase {
public:
    using LVXMultiStateBarcodeDecoderBase::LVXMultiStateBarcodeDecoderBase;

    OVRef<matrixcore::Result> Decode() override;

private:
    bool ReadBars(std::vector<int>& states);
    OVRef<matrixcore::Result> BuildTwoTrackPharmaResult(const std::vector<int>& states, bool isUpsideDown) const;
};

}  // namespace orvane::lvx
