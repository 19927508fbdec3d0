/*
 * Adds and replaces zones by copy: TakeCopy makes the copy from the element and the caller's
 * matrix, and the list changes only after it reports no error.
 */
#include "main/lvx_main/entry/localized_barcodes_unit.h"

namespace orvane::lvx {

const intermediate_results::CLocalizedBarcodeElement* BarcodeLocalizationResultUnit::GetLocalizedBarcode(
    int index) const {
    // Null when the face is null or not a localized barcode, so callers must test the result.
    return dynamic_cast<const intermediate_results::CLocalizedBarcodeElement*>(GetFace(index));
}

int BarcodeLocalizationResultUnit::AddLocalizedBarcode(const intermediate_results::CLocalizedBarcodeElement* element,
                                                       const double matrix[9]) {
    OVRef<OVRegionObject> copy;
    if (const int code = TakeCopy(element, matrix, copy)) return code;
    AddElement(copy);
    return EC_OK;
}

int BarcodeLocalizationResultUnit::SetLocalizedBarcode(int index,
                                                       const intermediate_results::CLocalizedBarcodeElement* element,
                                                       const double matrix[9]) {
    // Checked first, so a bad index is reported before any copying starts.
    if (index < 0 || index >= GetCount()) return EC_INDEX_INVALID;
    OVRef<OVRegionObject> copy;
    if (const int code = TakeCopy(element, matrix, copy)) return code;
    SetElement(index, copy);
    return EC_OK;
}

}  // namespace orvane::lvx
