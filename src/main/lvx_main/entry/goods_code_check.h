#pragma once

#include "pipeline/decoded_barcode.h"
#include "platform/imaging/sections/section_output.h"
#include "settings/task_setting.h"

namespace orvane::lvx {

// Looks at an EAN/UPC result once more in the picture itself, where the add-on beside a code lies even when its zone
// was cut off. Corners and add-on become what is seen there, a text that the bars confirm becomes surer. False when
// they contradict it.
bool CheckGoodsCode(DecodeBarcodeObject& code, const LVX_BarcodeReaderTaskSetting& task);
// All results; those with a wrong text go.
void CheckGoodsCodes(SectionOutputStruct& output, const LVX_BarcodeReaderTaskSetting& task);

}  // namespace orvane::lvx
