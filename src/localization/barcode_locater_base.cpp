#include "localization/barcode_locater_base.h"

namespace orvane::lvx {

DP_BarcodeLocaterBase::DP_BarcodeLocaterBase(const DP_BarcodeLocaterBase& other)
    : formatIds(other.formatIds), taskSetting(other.taskSetting), zoneTransform(other.zoneTransform) {}

bool DP_BarcodeLocaterBase::IsOutsideDecodedBarcodes(LVX_CodeArea*) { return true; }

bool DP_BarcodeLocaterBase::DetectCodeBound(OVRef<LVXCodeAreaUnit> unit, uint32_t* status, OVRef<OVMatrix>) {
    BarcodeFormatContainer& formats = unit->codeArea->formats;
    formats.groups &= ~formats.groups + 1;
    *status = 1;
    return !formats.IsFormat(0);
}

}  // namespace orvane::lvx
