#pragma once

#include "decode/module_function_table.h"

namespace orvane::lvx {

// Puts every service that the module has into its slot.
void FillModuleFunctionTable(ModuleFunctionTable& table);

}  // namespace orvane::lvx
