#pragma once

#include "localization/locators/scans/direct_scan_locator_base.h"

namespace orvane::lvx {

// Finds postal codes by a scanned row across their bars.
class LVXPostCodeDirectScanLocator : public LVXDirectScanLocatorBase {
public:
    using LVXDirectScanLocatorBase::LVXDirectScanLocatorBase;

    // The row shows even bars from one column to another. True when a zone was made of them.
    bool Locate(int row, int firstX, int lastX);

private:
    struct BarTrain;
    class TrainFitting;
    bool IsRefused(const OV_LineSegmentEnhanced& scan) const;
    // Of a line that runs across all bars. The edges, below and above, move from it to the ends of the bars.
    bool BuildZone(const OV_LineSegmentEnhanced& scan, int barCount, OV_LineSegmentEnhanced edges[2]);
    bool FindPostalEdgeLines(const OV_LineSegmentEnhanced& scan, int barCount, OV_LineSegmentEnhanced edges[2]) const;
    bool FindSideOfBars(const OV_LineSegmentEnhanced& centre, const BarTrain& train, int direction, int height,
                        OV_LineSegmentEnhanced& found) const;
    OV_BinaryImageProbeLine Probe(const OV_LineSegmentEnhanced& line) const;
    BarTrain Judge(const OV_BinaryImageProbeLine& line, bool allowFewBars) const;
    void ExtendAndMeasurePostalScan(BarTrain& train) const;

    // The bars that led to no zone last.
    OVRef<OVContourImg> mRefusedImage;
    OV_LineSegmentEnhanced mRefusedEdges[2];
};

}  // namespace orvane::lvx
