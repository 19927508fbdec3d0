#include "localization/network_deblur_decoding.h"

namespace orvane::lvx {

void DnnDeblurDecodeArea(LVX_CodeAreaDecoder&, OVRef<LocalizedBarcodeObject>& result,
                         OVRef<LocalizedBarcodeObject> object, OVRef<SectionResultUnitBase>*) {
    result = object;
}

}  // namespace orvane::lvx
