#pragma once

#include "pipeline/localization_section_records.h"
#include "pipeline/localized_barcode_object.h"
#include "platform/base/ovref.h"
#include "platform/imaging/sections/section_result_unit.h"

namespace orvane::lvx {

// Has a located zone read by the next section. Afterwards the zone links its barcode, if it holds one.
void DecodeLocatedBarcode(LVX_CodeAreaDecoder& decoder, OVRef<LocalizedBarcodeObject> object,
                          OVRef<SectionResultUnitBase>* unit);

}  // namespace orvane::lvx
