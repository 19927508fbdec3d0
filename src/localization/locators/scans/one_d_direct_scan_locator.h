#pragma once

#include <array>
#include <optional>
#include <vector>

#include "localization/locators/scans/direct_scan_locator_base.h"
#include "localization/locators/scans/row_pair_builders.h"
#include "localization/locators/scans/run_window_match.h"

namespace orvane::lvx {

struct LinearScanOptions {
    bool readsStackedCodes = false;  // PDF417 or composite codes are wanted: found ones hold no linear code
    bool readsDataBar = false;
    bool isStacked = false;  // low codes lie above each other
};

// Finds linear codes by six runs of a scanned row that repeat above and below.
class LVX1DDirectScanLocator : public LVXDirectScanLocatorBase {
public:
    LVX1DDirectScanLocator(const OVRef<OVContourImg>& image, const LinearScanOptions& options)
        : LVXDirectScanLocatorBase(image), mOptions(options) {}

    // True when a new zone was made of the window.
    bool Locate(const DirectScanRunWindow& window);
    bool IsStacked() const { return mOptions.isStacked; }

    std::vector<std::vector<int>> excludedRegions;  // top, bottom, left, right

private:
    struct Stretch;
    struct LineMatches;
    bool IsExcluded(const DirectScanRunWindow& window) const;
    std::optional<Stretch> FindStretch(const DirectScanRunWindow& window) const;
    void GrowStretch(Stretch& stretch, const DirectScanRunWindow& window) const;
    std::optional<std::array<RowWindow, 2>> FindInnerRows(const Stretch& stretch, const DirectScanRunWindow& window,
                                                          PixelRows& place) const;
    bool BuildUprightZone(const Stretch& stretch, const DirectScanRunWindow& window);
    bool BuildStackedRow(const Stretch& stretch, int quietLimit);
    bool BuildLeaningZone(int rowStep, const DirectScanRunWindow& window);
    bool FindLeaningLines(int rowStep, const DirectScanRunWindow& window, LineMatches& matches);
    void TakeFindings(const RowPairFindings& findings, int quietLimit, int angle);

    const LinearScanOptions mOptions;
};

}  // namespace orvane::lvx
