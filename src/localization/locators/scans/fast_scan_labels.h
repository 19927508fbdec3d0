#pragma once

#include <cstdint>
#include <vector>

#include "localization/locators/scans/fast_scan_image.h"
#include "localization/search/fast_scan_records.h"

namespace orvane::lvx {

// Which pixels of a fast scan belong to zones found before, and which lie around them.
class FastScanLabels {
public:
    using Records = std::vector<FastScanZoneRecord>;

    explicit FastScanLabels(const FastScanImage& image);

    // Codes that were read already. Only boxes along the axes are marked.
    void MarkKnownRegion(const OVQuadPoints& corners);
    // Columns `first` to `last`, exclusive. Rows that aren't looked at are left out.
    void MarkCore(int row, int first, int last, int zone, bool overwrites);
    void MarkMargin(int row, int first, int last, int zone, bool overwrites);

    bool IsTaken(int x, int y) const { return At(x, y) < kFirstMargin; }

    // Whether eight runs of a line belong to a zone found before.
    bool IsRunBlockInKnownZone(const Records& records, const RunList& runs, int block) const;
    // Whether a zone that was just built repeats one.
    bool IsCoveredByKnownZone(const Records& records, const FastScanZoneRecord& zone, float moduleSize) const;
    // Whether a zone has been found again in the meantime; zones up to `firstNewRecord` don't count.
    bool IsLabelAccepted(const Records& records, const FastScanZoneRecord& zone, int firstNewRecord) const;

private:
    // Free, or the zone in whose margin the pixel lies counted down from kFirstZoneMargin, or taken: by the zone's
    // number.
    static constexpr int kFree = 65535, kFirstZoneMargin = 65534, kFirstMargin = 32768, kKnown = 0;

    int At(int x, int y) const { return mLabels.ptr<uint16_t>(y / mRowStep)[x]; }
    template <class NewLabel>
    void Mark(int row, int first, int last, const NewLabel& newLabel);

    int mWidth, mHeight, mRowStep;
    OVMatrix mLabels;  // one row for each that is looked at
};

}  // namespace orvane::lvx
