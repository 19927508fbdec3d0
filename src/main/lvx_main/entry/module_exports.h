#pragma once

#include <cstdint>
#include <vector>

#include "main/lvx_main/entry/public/export_macro.h"
#include "platform/imaging/graph/reference_filter.h"
#include "platform/imaging/regions/region_object.h"
#include "platform/imaging/results/captured_result.h"
#include "platform/imaging/steps/result_receiver.h"
#include "platform/imaging/tasks/task_unit.h"

// What the framework asks the module for. A parameter is an OV_LMRParameter.

LVX_EXPORT const char* LVX_GetVersion();  // four numbers
LVX_EXPORT const char* OV_GetLibVersion();
LVX_EXPORT const char* LVX_GetErrorString(int code);  // null: the framework has the texts

// Reads the barcode settings that the target's tasks name. When it fails, the message tells why.
LVX_EXPORT int LVX_CreateParameters(void* parameter, const char* targetName, char* message, int messageLength);
// The target's task setting, which the parameter keeps. The code is written on failure only, and returned.
LVX_EXPORT int LVX_ReadTaskSetting(void* parameter, orvane::OVTargetTaskSetting* target, int* code,
                                   orvane::OV_TaskSettingBase** setting);
LVX_EXPORT orvane::OV_TaskObjectBase* LVX_CreateTaskAlgEntity();  // retained once for the caller
LVX_EXPORT void LVX_CreateTargetRoiDefConditionFilter(orvane::OVReferenceFilter* filter);

// The application's results, of the barcodes that a task found. Each is retained once for the caller.
LVX_EXPORT orvane::basic_structures::LMRItemBase* LVX_CreateBarcodeResultItem(orvane::OVRegionObject* region);
LVX_EXPORT orvane::basic_structures::ResultImpBase* LVX_CreateDecodedBarcodesResult(
    const std::vector<orvane::OVRef<orvane::basic_structures::LMRItemBase>>* items,
    const orvane::basic_structures::ResultImpBase* base);

// The region behind a public element; null for elements of other makers.
LVX_EXPORT orvane::OVRegionObject* LVX_ConvertElement(orvane::CRegionObjectElement* element);
// Adds the regions that one section found, a unit for each region image.
LVX_EXPORT void LVX_CreateIntermediateResultUnits(orvane::OVIntermediateResult* result,
                                                  const std::vector<orvane::OVRef<orvane::OVRegionObject>>* elements,
                                                  orvane::OVRegionObject* region, const char* taskUnitHashId);

// Of all tasks of the named template or target region definition.
LVX_EXPORT std::uint64_t LVX_GetContainBarcodeFormats(void* parameter, const char* name);
LVX_EXPORT int LVX_ContainDPM(void* parameter, const char* name);  // 1 when a task reads codes marked on parts

LVX_EXPORT void LVX_SetLog(int mode, int level);

// Widths of the bars and spaces along an image's middle row, as "3, 1, ". At most 1024 of them: the text takes up to
// 13313 bytes.
LVX_EXPORT void ScanStdOnedBarcodeModuleSizeVals(const char* path, char* text, int* count);
