/*
 * Hands each call on to the locator passed as `owner`, which holds the state between calls; it is
 * dereferenced straight away, so it has to be a live locator.
 */
#include "localization/locators/scans/direct_scan_services.h"

#include "localization/locators/scans/zone_direct_scan_locator.h"

namespace orvane::lvx {

void DirectScanSetQRContext(ModuleFunctionTable::Locator owner, const ModuleFunctionTable::Regions* regions) {
    owner->SetFoundRegions(regions);
}

ModuleFunctionTable::Regions* DirectScanGetOneDExcludedRegions(ModuleFunctionTable::Locator owner) {
    return owner->GetLinearBandList();
}

void DirectScanClearHits(ModuleFunctionTable::Locator owner) { owner->ClearFamilyZones(); }

int DirectScanScanRows(ModuleFunctionTable::Locator owner, int row, int x0, int x1, bool rotated) {
    return static_cast<int>(owner->ScanRows(row, x0, x1, rotated));
}

void DirectScanGetHitCodeArea(ModuleFunctionTable::Locator owner, int code, OVRef<LVX_CodeArea>* out) {
    *out = owner->GetFamilyZone(static_cast<DirectScanHitCode>(code));
}

// The flags stay the owner's, so the pointer is only good as long as they are; null tells that
// there are none.
const uint8_t* DirectScanGetDataMatrixOrientation(ModuleFunctionTable::Locator owner) {
    const std::array<uint8_t, 4>* flags = owner->GetDataMatrixEdgeFlags();
    return flags ? flags->data() : nullptr;
}

}  // namespace orvane::lvx
