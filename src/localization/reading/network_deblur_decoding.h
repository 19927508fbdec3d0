#pragma once

#include "pipeline/localization_section_records.h"
#include "pipeline/localized_barcode_object.h"
#include "platform/base/ovref.h"
#include "platform/imaging/sections/section_result_unit.h"

namespace orvane::lvx {

// Has a zone decoded on a picture that a deblur network made of it. Afterwards the object links its barcode, if that
// was read.
void DnnDeblurDecodeArea(LVX_CodeAreaDecoder& decoder, OVRef<LocalizedBarcodeObject>& result,
                         OVRef<LocalizedBarcodeObject> object, OVRef<SectionResultUnitBase>* unit);

}  // namespace orvane::lvx
