#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "localization/locators/scans/aztec_direct_scan_locator.h"
#include "localization/locators/scans/direct_scan_hit_code.h"
#include "localization/locators/scans/maxi_dm_direct_scan_locator.h"
#include "localization/locators/scans/one_d_direct_scan_locator.h"
#include "localization/locators/scans/pdf417_direct_scan_locator.h"
#include "localization/locators/scans/postal_direct_scan_locator.h"
#include "localization/locators/scans/qr_direct_scan_locator.h"

namespace orvane::lvx {

// Scans single rows of a binary image for anything that looks like a part of a code, and has the locator of its family
// confirm it. Used by one thread at a time.
class LVX_BarcodeZoneDirectScanLocator : public OVObjectBase {
public:
    using Regions = std::vector<std::vector<int>>;  // top, bottom, left, right

    // The size settings are borrowed.
    LVX_BarcodeZoneDirectScanLocator(const OVRef<OVContourImg>& image, uint64_t formats, bool isOneDStacked,
                                     const BarcodeSizeSettings* sizeSettings);

    void SetImage(const OVRef<OVContourImg>& image);
    // From column x0 to x1, to the first code. `rotated`: the image is turned by 90 degrees.
    DirectScanHitCode ScanRows(int row, int x0, int x1, bool rotated);

    // The zone that the last hit of a family has made, maybe null.
    OVRef<LVX_CodeArea> GetFamilyZone(DirectScanHitCode code) const;
    void ClearFamilyZones();
    void SetFoundRegions(const Regions* regions);      // borrowed; QR codes don't reach across them
    Regions* GetLinearBandList();                      // regions without linear codes; null when they don't matter
    std::array<uint8_t, 4>* GetDataMatrixEdgeFlags();  // null without DataMatrix

private:
    class RowScan;
    std::vector<LVXDirectScanLocatorBase*> GetLocators() const;

    OVRef<OVContourImg> mImage;
    OVRef<LVXQRDirectScanLocator> mQr;
    OVRef<LVXPDF417DirectScanLocator> mPdf417;
    OVRef<LVX1DDirectScanLocator> mLinear;
    OVRef<LVXDMDirectScanLocator> mDataMatrix;
    OVRef<LVXAztecDirectScanLocator> mAztec;
    OVRef<LVXMaxicodeDirectScanLocator> mMaxiCode;
    OVRef<LVXPostCodeDirectScanLocator> mPostal;
    std::vector<int> mRunStarts;  // working space
};

}  // namespace orvane::lvx
