#include "main/lvx_main/entry/decoded_barcodes_unit.h"

namespace orvane::lvx {

const intermediate_results::CDecodedBarcodeElement* BarcodeDecodeResultUnit::GetDecodedBarcode(int index) const {
    return dynamic_cast<const intermediate_results::CDecodedBarcodeElement*>(GetFace(index));
}

int BarcodeDecodeResultUnit::SetDecodedBarcode(const intermediate_results::CDecodedBarcodeElement* element,
                                               const double matrix[9]) {
    OVRef<OVRegionObject> copy;
    if (const int code = TakeCopy(element, matrix, copy)) return code;
    SetElements({copy});
    return EC_OK;
}

}  // namespace orvane::lvx
