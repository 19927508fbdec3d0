#include "platform/host/reader_session.h"

#ifdef __GLIBC__
#include <malloc.h>
#endif

#include <chrono>

#include "main/lvx_main/entry/public/barcode_result.h"
#include "platform/base/errorcodes.h"
#include "platform/base/ovlog.h"
#include "platform/base/pathhelper.h"
#include "platform/imaging/files/image_file.h"
#include "platform/imaging/parameters/mode_list.h"
#include "platform/imaging/regions/source_image_object.h"

namespace orvane::host {
namespace {

// A page takes hundreds of images that live for a moment. Memory that went back to the system after each of them would
// come again cleared and in small pieces: nearly half of the time that a large photo takes.
void KeepFreedMemory() {
#ifdef __GLIBC__
    constexpr int kLargestKept = 64 << 20, kMostKept = 256 << 20;  // bytes
    mallopt(M_MMAP_THRESHOLD, kLargestKept);
    mallopt(M_TRIM_THRESHOLD, kMostKept);
#endif
}

// The items of all tasks of a page, and the first code that tells of trouble.
struct PageOutput {
    std::vector<OVRef<LMRItemBase>> items;
    int code = EC_OK;
    std::string imageId, error;
};

PageOutput Collect(const std::vector<OVRef<OVROIDefOutput>>& outputs, int code) {
    PageOutput page;
    page.code = code;
    for (const OVRef<OVROIDefOutput>& output : outputs) {
        for (int i = 0; i < output->GetOutputCount(); ++i) {
            const OVTaskOutput& task = *output->GetTaskOutput(i);
            page.items.insert(page.items.end(), task.GetItems().begin(), task.GetItems().end());
            if (page.code == EC_OK) page.code = task.GetTaskCode();
        }
    }
    const OVRef<OVRegionObject> region = outputs.empty() ? nullptr : outputs.front()->GetRegionObject();
    const OVRef<OVSourceImageObject> source = region ? region->GetSourceImageObject() : nullptr;
    if (!source) return page;
    page.imageId = source->GetHashID();
    for (const ErrorCodeInfo& info : source->GetErrorCodeInfos()) {
        if (page.code == EC_OK) page.code = info.code;
        page.error += (page.error.empty() ? "stopped in " : ", ") + info.taskName + "/" + info.sectionTypeName + "/" +
                      info.nodeName;
    }
    return page;
}

void NoteMissingPart(PageOutput& page) {
    if (page.code == EC_OK) page.code = EC_NO_SOURCE_IMAGE;
    page.error = "The file ends early or is damaged" + (page.error.empty() ? "." : "; " + page.error);
}

// What was found counts, although there may be more.
bool HasFailed(const PageOutput& page) {
    const bool isPartRead = page.code == EC_TIMEOUT || page.code == EC_NO_SOURCE_IMAGE;
    return page.code != EC_OK && !(isPartRead && !page.items.empty());
}

}  // namespace

int ReaderSession::AttachTask(const std::string& targetDefName, OVTargetTaskSetting& task) {
    int code = EC_OK;
    OV_TaskSettingBase* setting = nullptr;
    mExports.LVX_ReadTaskSetting(mParameter.get(), &task, &code, &setting);
    if (code != EC_OK) return code;
    const OVRef<OV_TaskObjectBase> object(mExports.LVX_CreateTaskAlgEntity());
    if (!object) return EC_VALUE_INVALID;
    object->release();  // the reference that came with it
    object->SetDataManagerPool(&mPool);
    task.SetTaskObject(object);
    return object->InitTaskSetting(setting, targetDefName, task.GetTaskName());
}

// What goes wrong is kept by the parameter, beside what it has to tell itself.
int ReaderSession::OpenTemplate(const std::string& name) {
    int code = OVDependencyGraphImp::CreateRegionDependencyGraph(mParameter.get(), name, mGraph);
    if (code != EC_OK) return mParameter->HandleError(name, code, "");
    char text[1] = "";  // the parameter tells it as well
    code = mExports.LVX_CreateParameters(mParameter.get(), name.c_str(), text, sizeof(text));
    if (IsSettingFailure(code)) return code;

    mGraph->SetDataManagerPool(&mPool);
    mGraph->SetResultItemCreator(mExports.LVX_CreateBarcodeResultItem);
    for (const auto& [targetDefName, node] : mGraph->GetTargetDefNodesMap()) {
        for (const auto& [taskName, task] : node->GetTargetDefSetting()->GetTaskMap()) {
            const int attached = AttachTask(targetDefName, *task);
            if (attached != EC_OK) return mParameter->HandleError(taskName, attached, "");
        }
        if (OVReferenceFilter* filter = node->GetReferenceFilter()) {
            mExports.LVX_CreateTargetRoiDefConditionFilter(filter);
        }
    }
    const int prepared = mGraph->PrepareTasks(-1);
    return prepared == EC_OK ? code : prepared;
}

int ReaderSession::Open(const std::string& settings, const std::string& templateName, std::string& message) {
    KeepFreedMemory();
    mExports.LVX_SetLog(0, 0);
    std::string logSettings;
    if (PathHelper::GetINIPath("OrvaneBarcodeReaderConfig.ini", "OrvaneBarcodeReader", logSettings)) {
        InitLog(logSettings);
    }
    mParameter = MakeOVRefOfObject<OV_LMRParameter>();
    int code = mParameter->InitParameterFromString(settings);
    if (!IsSettingFailure(code)) {
        code = OpenTemplate(templateName.empty() ? mParameter->GetFirstLMRName() : templateName);
    }
    message = mParameter->GetErrorString();
    return code;
}

int ReaderSession::ReadPage(const OVRef<OVMatrix>& image, int page, const PageReader& onPage, bool isCutOff) {
    const auto start = std::chrono::steady_clock::now();
    OVSemaphore semaphore;
    std::vector<OVRef<OVROIDefOutput>> outputs;
    const int code = image ? RunRegionDependencyGraph(*mGraph, image, semaphore, outputs) : EC_NO_SOURCE_IMAGE;
    PageOutput output = Collect(outputs, code);
    if (isCutOff) NoteMissingPart(output);
    const auto time = std::chrono::duration_cast<std::chrono::milliseconds>(std::chrono::steady_clock::now() - start);
    const ResultImpBase base(output.imageId, static_cast<uint64_t>(time.count()), output.code, output.error);
    const OVRef<ResultImpBase> result(mExports.LVX_CreateDecodedBarcodesResult(&output.items, &base));
    mPool.GetCacheManager().CleanAllCacheMap();
    if (!result) return EC_VALUE_INVALID;
    result->release();  // the reference that came with it
    onPage(page, static_cast<const lvx::CDecodedBarcodesResult&>(*result->GetCProductResultPtr()));
    return HasFailed(output) ? output.code : EC_OK;
}

int ReaderSession::ReadFile(const std::string& file, const PageReader& onPage) {
    int firstError = EC_OK;
    const std::unique_ptr<ImageFile> pages = ImageFile::Open(file.c_str(), firstError);
    if (!pages) return firstError;
    if (pages->GetPageCount() == 0) return EC_NO_SOURCE_IMAGE;
    for (int index = 0; index < pages->GetPageCount(); ++index) {
        MatrixPage page;  // its pixels become the picture: a second copy of a large one needn't fit
        int orientation = 1;
        OVRef<OVMatrix> image;
        if (pages->DecodePage(index, page, orientation)) image = MakeOVRefOfObject<OVMatrix>(page.Finish());
        const int code = ReadPage(image, index, onPage, image && page.isCutOff);
        if (firstError == EC_OK) firstError = code;  // the other pages are read all the same
    }
    return firstError;
}

}  // namespace orvane::host
