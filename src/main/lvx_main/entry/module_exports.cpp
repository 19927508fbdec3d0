/*
 * Carries out the framework's calls by checking the caller's pointers, casting them to their real
 * types and passing the work on to settings, task and image code. Most of that work runs inside
 * Guard, which is given the value to return on failure. LVX_CreateParameters puts the settings
 * into the parameter object, where LVX_ReadTaskSetting and the queries by name find them later.
 * The queries share ForEachTask, and the width scan gets its runs from ReadMiddleRow.
 */
#include "main/lvx_main/entry/module_exports.h"

#include <algorithm>
#include <string>

#include "main/lvx_main/entry/export_guard.h"
#include "main/lvx_main/entry/lvx_image.h"
#include "main/lvx_main/entry/public/barcode_elements.h"
#include "main/lvx_main/entry/result_validation.h"
#include "platform/base/errorcodes.h"
#include "platform/base/ovlog.h"
#include "platform/base/pathhelper.h"
#include "platform/imaging/img_io_module_loader.h"
#include "platform/imaging/ov_color.h"
#include "platform/imaging/ov_image_process.h"
#include "platform/imaging/parameters/lmr_parameter.h"
#include "platform/imaging/probe_line.h"
#include "settings/parameter_creation.h"
#include "settings/task_setting.h"

using namespace orvane;
using lvx::Guard;

namespace {

// Handed to the filter as a callback. A barcode condition that is already there is kept, and
// without a condition setting none is added, so barcodes of any format pass.
void CreateBarcodeCondition(const OV_ReferenceObjectFilter* filter, OVReferenceFilter::Conditions& conditions) {
    constexpr RegionObjectElementType kDecodedBarcode = ORT_DECODED_BARCODE;
    if (!filter || conditions.count(kDecodedBarcode)) return;
    if (const auto setting = filter->GetBarcodeFilteringCondition()) {
        conditions[kDecodedBarcode] = MakeOVRefOfObject<lvx::LVXBarcodeFilterCondition>(setting);
    }
}

// Visits the barcode tasks under a template or target name. A null argument or a name without
// tasks leads to no visit, so callers get back the value they started with.
template <class Visitor>
void ForEachTask(void* parameter, const char* name, const Visitor& visit) {
    if (!parameter || !name) return;
    const auto tasks = static_cast<OV_LMRParameter*>(parameter)->GetTaskSettings(name, OTT_BARCODE_READING);
    if (!tasks) return;
    for (const OVRef<OV_TaskSettingBase>& task : *tasks) {
        // The cast gives null for a task of another class, which is then passed over.
        if (const auto* barcodeTask = dynamic_cast<const LVX_BarcodeReaderTaskSetting*>(task.get())) {
            visit(*barcodeTask);
        }
    }
}

// Gives an empty vector when the file can't be read or the image can't be made binary.
OV_BinaryImageProbeLine::SegmentVec ReadMiddleRow(const char* path) {
    int code = EC_OK;
    LVXImgIOModuleLoader::m_Instance.Init();
    const OVRef<OVMatrix> image = OVMatrix::ReadOVMatrixFromFile(path, code, 2);
    OVMatrix binary;
    if (!image || !OV_ImageProcess::BinarizeImage(*OVColor::Gray(image), binary, 0, 0, 10)) return {};
    const int middle = binary.GetHeight() / 2;
    // Both ends belong to the line, hence the width less one: a picture of 69 columns and 30 rows
    // is probed from column 0 to 68 in row 15.
    const OV_BinaryImageProbeLine::ParameterObject row(&binary, {0, middle}, {binary.GetWidth() - 1, middle});
    return OV_BinaryImageProbeLine(row, 0).GetSegmentInfoVector();
}

}  // namespace

const char* LVX_GetVersion() { return ORVANE_VERSION; }
const char* OV_GetLibVersion() { return LVX_GetVersion(); }
const char* lvx::CBarcodeReaderModule::GetVersion() { return LVX_GetVersion(); }
const char* LVX_GetErrorString(int) { return nullptr; }

int LVX_CreateParameters(void* parameter, const char* targetName, char* message, int messageLength) {
    // Null arguments are answered before Guard, with a code different from the one for a failure
    // inside it.
    if (!parameter || !targetName) return EC_NULL_ARGUMENT;
    return Guard<int>(EC_VALUE_INVALID, [&] {
        auto& settings = *static_cast<OV_LMRParameter*>(parameter);
        const int code = CreateLVXParameters(&settings, targetName);
        // The message is written only here; on success the caller's buffer stays as it was.
        if (code != EC_OK) CopyStringToBuffer(settings.GetErrorString(), message, messageLength);
        return code;
    });
}

int LVX_ReadTaskSetting(void* parameter, OVTargetTaskSetting* target, int* code, OV_TaskSettingBase** setting) {
    // The setting is cleared before the lookup starts, so the caller sees null whenever none is
    // found. The code isn't touched on success: a caller that passes 7 gets 7 back, so it should
    // hold EC_OK beforehand.
    if (!parameter || !target || !code || !setting) return EC_NULL_ARGUMENT;
    *setting = nullptr;
    return Guard<int>(EC_VALUE_INVALID, [&] {
        const std::string& name = target->GetTaskName();
        *setting = GetLVXTaskSetting(*static_cast<OV_LMRParameter*>(parameter), name).get();
        if (*setting) {
            OVLog::m_instance.WriteTextLog(9, "taskSettingRef is not null.");
        } else {
            OVLog::m_instance.WriteTextLog(
                9, "GetParameter<LVX_BarcodeReaderTaskSetting> returns empty task,task name:%s", name.c_str());
            *code = EC_VALUE_INVALID;
        }
        return *code;
    });
}

OV_TaskObjectBase* LVX_CreateTaskAlgEntity() {
    return Guard<OV_TaskObjectBase*>(nullptr, [] {
        auto* task = new lvx::LVXImage;
        // A new object starts without references, so this one belongs to the caller, who has to
        // release it.
        task->retain();
        return task;
    });
}

void LVX_CreateTargetRoiDefConditionFilter(OVReferenceFilter* filter) {
    if (!filter) return;
    // The bool only gives Guard something to return; nobody reads it.
    Guard(false, [filter] {
        filter->CreateFilterConditionObject(CreateBarcodeCondition);
        return true;
    });
}

std::uint64_t LVX_GetContainBarcodeFormats(void* parameter, const char* name) {
    return Guard<std::uint64_t>(0, [&] {
        std::uint64_t formats = 0;
        // Formats are bits, so the union over the tasks is a bitwise or: one task with BF_CODE_39
        // and one with BF_QR_CODE give both bits.
        ForEachTask(parameter, name, [&](const auto& task) { formats |= task.GetBarcodeFormatIds(); });
        return formats;
    });
}

int LVX_ContainDPM(void* parameter, const char* name) {
    return Guard<int>(0, [&] {
        bool readsMarkedParts = false;
        ForEachTask(parameter, name, [&](const LVX_BarcodeReaderTaskSetting& task) {
            for (const DPMCodeReadingModeSetting& mode : task.GetDPMCodeReadingModes()) {
                // One mode other than DPMCRM_SKIP in any task is enough. An empty list, or one
                // with nothing but skips, leaves the answer at 0.
                readsMarkedParts |= mode.GetMode() != DPMCRM_SKIP;
            }
        });
        return readsMarkedParts;
    });
}

void LVX_SetLog(int mode, int level) {
    OVLog::m_instance.SetLevel(level);
    OVLog::m_instance.SetMode(mode);
}

void ScanStdOnedBarcodeModuleSizeVals(const char* path, char* text, int* count) {
    // The buffer's size isn't passed in, so this limit is what bounds the text. An int takes at
    // most 11 characters and the separator 2, so 1024 * 13 + 1 for the terminator makes 13313
    // bytes.
    constexpr size_t kMostWidths = 1024;
    if (!path || !text || !count) return;
    *text = '\0';
    *count = Guard<int>(0, [&] {
        const auto runs = ReadMiddleRow(path);
        // Without this check the unsigned subtraction below would wrap around for a picture with
        // fewer than two runs.
        if (runs.size() < 2) return 0;
        // Seven runs give 5 widths, two runs give none, and 3000 runs are cut to 1024.
        const size_t widths = std::min(runs.size() - 2, kMostWidths);  // the outer ones are margin
        std::string list;
        for (size_t i = 1; i <= widths; ++i) list += std::to_string(runs[i].length) + ", ";
        // The list is complete before the caller's buffer is touched again, so a failure on the
        // way leaves the text empty. copy() adds no terminator; the next line does.
        list.copy(text, list.size());
        text[list.size()] = '\0';
        return static_cast<int>(widths);
    });
}
