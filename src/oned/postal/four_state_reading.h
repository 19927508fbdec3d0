#pragma once

#include <optional>

#include "oned/postal/multi_state_base.h"

namespace orvane::lvx {

// How far a bar of a four-state code reaches: the tracker is the middle part that every bar has.
enum FourState : int { FS_FULL = 0, FS_ASCENDER = 1, FS_DESCENDER = 2, FS_TRACKER = 3 };

constexpr FourState MakeFourState(bool ascends, bool descends) {
    return ascends ? (descends ? FS_FULL : FS_ASCENDER) : (descends ? FS_DESCENDER : FS_TRACKER);
}

// USPS Intelligent Mail, Australia Post, Royal Mail 4-state customer code and KIX.
class LVXFourStateBarcodeDecoder : public LVXPostBarcodeDecoder {
public:
    using LVXPostBarcodeDecoder::LVXPostBarcodeDecoder;

    OVRef<matrixcore::Result> Decode() override;  // by scan lines, then by the bars' outlines
    // Between the points 0 and 1 across all bars, between 2 and 3 below and between 4 and 5 above their middle.
    OVRef<matrixcore::Result> DecodeWithBarGroups(const std::vector<OVPoint_<int>>& points);
    OVRef<matrixcore::Result> DecodeStates(BarStates records);

private:
    OVRef<matrixcore::Result> ReadFourStateBarsByScanLines();
    OVRef<matrixcore::Result> ReadFourStateBarsByContours();
    void ProbeOuterLine(int line, int row, int inwardStep, int barWidth);
    bool DecodeIdentified(BarStates& records, MultiStateReading& reading, bool& isMirrored);
    OVRef<matrixcore::Result> BuildFourStateResult(const BarStates& records, const MultiStateReading& reading,
                                                   bool isMirrored) const;
    OVRef<matrixcore::Result> BuildTurnedKixResult(BarStates records, bool isUpsideDown, bool isMirrored) const;
};

// Top and height of a bar, rows.
struct BarExtent {
    int top, height;
};

// The state of a bar by that of a neighbour; ends that differ by no more than the tolerance are equal. Empty when it
// reaches where no bar can.
std::optional<FourState> ClassifyBarAgainstNeighbour(FourState neighbourState, const BarExtent& neighbour,
                                                     const BarExtent& bar, int tolerance, int fullHeight);

}  // namespace orvane::lvx
