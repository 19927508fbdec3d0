#pragma once

#include "decode/units/decode_unit.h"
#include "main/lvx_img_readbarcode/records/result.h"
#include "pipeline/code_area.h"
#include "platform/base/ovref.h"

namespace orvane::lvx {

// Reads a PDF417 or MicroPDF417 zone by deblurring its codewords, with what earlier attempts learnt about it.
OVRef<matrixcore::Result> DecodePDF417ByDeblur(MultiThreadUnit& unit, LVX_CodeArea& area);

}  // namespace orvane::lvx
