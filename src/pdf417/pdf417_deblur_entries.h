#pragma once

#include "decode/module_function_table.h"

// What the decode unit reaches of the deblurring of PDF417 and MicroPDF417.
namespace orvane::lvx {

void FillPDF417DeblurEntries(ModuleFunctionTable& table);

}  // namespace orvane::lvx
