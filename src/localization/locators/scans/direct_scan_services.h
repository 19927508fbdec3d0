/*
 * Declares plain functions that each take the locator as `owner`, so a table of function pointers
 * can reach it without knowing its class.
 */
#pragma once

#include "decode/module_function_table.h"

// The direct-scan locator as the module's function table offers it.
namespace orvane::lvx {

void DirectScanSetQRContext(ModuleFunctionTable::Locator owner, const ModuleFunctionTable::Regions* regions);
ModuleFunctionTable::Regions* DirectScanGetOneDExcludedRegions(ModuleFunctionTable::Locator owner);
void DirectScanClearHits(ModuleFunctionTable::Locator owner);
int DirectScanScanRows(ModuleFunctionTable::Locator owner, int row, int x0, int x1, bool rotated);
void DirectScanGetHitCodeArea(ModuleFunctionTable::Locator owner, int code, OVRef<LVX_CodeArea>* out);
// Null when the owner has no flags, otherwise four bytes.
const uint8_t* DirectScanGetDataMatrixOrientation(ModuleFunctionTable::Locator owner);

}  // namespace orvane::lvx
