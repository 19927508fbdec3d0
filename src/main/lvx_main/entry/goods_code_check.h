#pragma once

#include "pipeline/decoded_barcode.h"
#include "pipeline/localized_barcode_object.h"
#include "platform/imaging/sections/section_output.h"
#include "settings/task_setting.h"

namespace orvane::lvx {

// Looks at an EAN/UPC result once more in the picture itself, where the add-on beside a code lies even when its zone
// was cut off. What most rows agree on counts: text, corners and add-on. A result that they don't show stays as it is.
void CheckGoodsCode(DecodeBarcodeObject& code, const LVX_BarcodeReaderTaskSetting& task);
void CheckGoodsCodes(const SectionOutputStruct& output, const LVX_BarcodeReaderTaskSetting& task);

// An EAN/UPC code where nothing else could be read, null when there is none: damage may hide it from the usual reading,
// and some look like another kind of code.
OVRef<DecodeBarcodeObject> FindGoodsCode(const LocalizedBarcodeObject& zone, const LVX_BarcodeReaderTaskSetting& task);

}  // namespace orvane::lvx
