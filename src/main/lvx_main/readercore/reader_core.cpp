/*
 * Reads barcodes from image files and pixel buffers with the settings of a template.
 * BarcodeReaderInner loads the settings text, turns the wanted template into a dependency graph
 * with one LVXImage per task, and keeps that graph for further calls that name the same template.
 * BarcodeReaderCore then sends each picture through the graph, and the results stay in the reader
 * until the next decoding call; applications get copies. The public calls lock mMutex, while
 * ReadLMRBarcodeSetting and AttachTask rely on their caller holding it, since the mutex can't be
 * locked twice by one thread.
 */
#include "main/lvx_main/readercore/reader_core.h"

#include <algorithm>
#include <cstring>
#include <fstream>
#include <iterator>

#include "main/lvx_main/entry/lvx_image.h"
#include "main/lvx_main/entry/module_exports.h"
#include "main/lvx_main/readercore/reader_run.h"
#include "pipeline/function_log.h"
#include "platform/base/errorcodes.h"
#include "platform/base/ovlog.h"
#include "platform/base/pathhelper.h"
#include "platform/imaging/img_io_module_loader.h"
#include "platform/imaging/ov_transform.h"
#include "platform/imaging/parameters/mode_list.h"
#include "settings/parameter_creation.h"

namespace orvane::lvx {
namespace {

// While it lives, the log keeps its images in a folder of that name.
class ImageLogFolder {
public:
    // Asked once and remembered, so the destructor removes a folder layer exactly when one was
    // added, even if the log settings change in between.
    explicit ImageLogFolder(const std::string& name) : mIsOpen(AllowLogging(1, LOG_MODE_IMAGE)) {
        if (mIsOpen) OVLog::m_instance.AddDirLayer(name);
    }
    ~ImageLogFolder() {
        if (mIsOpen) OVLog::m_instance.PopDirLayer();
    }
    // A copy would remove the same layer a second time.
    ImageLogFolder(const ImageLogFolder&) = delete;
    ImageLogFolder& operator=(const ImageLogFolder&) = delete;

private:
    const bool mIsOpen;
};

// From the page as it is looked at to the page as it is stored, for an EXIF orientation.
OVRef<OVMatrix> GetOrientationTransform(int orientation, int storedWidth, int storedHeight) {
    // Where the upright page's corners lie in the stored one; both count clockwise from the top left.
    constexpr int kStoredCorners[][4] = {{1, 0, 3, 2}, {2, 3, 0, 1}, {3, 2, 1, 0}, {0, 3, 2, 1},
                                         {3, 0, 1, 2}, {2, 1, 0, 3}, {1, 2, 3, 0}};
    // The first row of the table belongs to orientation 2. From 5 on the page lies on its side, so
    // width and height change places.
    constexpr int kFirst = 2, kFirstOnItsSide = 5, kLast = 8;
    // Orientation 1 needs no change, and unknown values are treated like it. The check also keeps
    // the table index below within its seven rows.
    if (orientation < kFirst || orientation > kLast) return OVTransform::GetIdentityMatrix();

    const auto cornersOf = [](int width, int height) {
        return OVQuadPoints{{{0, 0}, {width, 0}, {width, height}, {0, height}}};
    };
    const OVQuadPoints stored = cornersOf(storedWidth, storedHeight);
    const OVQuadPoints upright = orientation < kFirstOnItsSide ? stored : cornersOf(storedHeight, storedWidth);
    OVQuadPoints destination;
    // For orientation 6 and a stored page of 100 by 50, the upright page is 50 by 100. Row 4 is
    // {3, 0, 1, 2}, so its top left goes to stored corner 3, (0, 50), and its top right to corner
    // 0, (0, 0).
    for (int i = 0; i < 4; ++i) destination[i] = stored[kStoredCorners[orientation - kFirst][i]];
    return OVTransform::GetPerspectiveTransform(upright, destination);
}

void HandOut(const std::string& text, char* message, int messageLength) {
    // Clears the whole buffer first, so nothing of an earlier, longer message remains behind the
    // new text.
    if (message && messageLength > 0) std::fill_n(message, messageLength, '\0');
    CopyStringToBuffer(text, message, messageLength);
}

// Reads all templates, in an object that is thrown away: what is wrong with one of them doesn't keep an application
// from the others.
int CheckSettings(const std::string& text, char* message, int messageLength) {
    const auto settings = MakeOVRefOfObject<OV_LMRParameter>();
    int code = settings->InitParameterFromString(text);
    // The template objects are made only from text that was read without a failure. When this
    // runs, its code replaces the one from reading the text.
    if (!IsSettingFailure(code)) code = CreateLVXParameters(settings.get(), "*");
    const std::string trouble = settings->GetErrorString();
    // Depends on the text and not on the code, so a remark is handed out even when the settings
    // can be used.
    if (!trouble.empty()) HandOut(trouble, message, messageLength);
    return code;
}

// What ReadPage needs, passed through the loader as a void pointer. It only refers to the graph
// and the results, which have to outlive the call of the loader.
struct FileReading {
    OVDependencyGraph& graph;
    std::vector<OwnedTextResult>& results;
};

int ReadPage(void* context, const unsigned char* dib, int length, int pageIndex, int* pageResult, int isCutOff,
             int orientation) {
    constexpr int kAsStored = 2;
    const auto image = MakeOVRefOfObject<OVMatrix>();
    int code = EC_OK;
    // A page without a picture, or with one that can't be converted, ends here with its own error
    // code; results of earlier pages stay in the list.
    if (!dib || OVMatrix::GetMatrixByDIB(dib, length, code, kAsStored, *image) != EC_OK) {
        return *pageResult = EC_NO_SOURCE_IMAGE;
    }
    // Worked out once from the stored size of the page and then copied into each of its results.
    // The corners themselves aren't changed here.
    double transform[9];
    OVTransform::ConvertOperateMatToValue(*GetOrientationTransform(orientation, image->GetWidth(), image->GetHeight()),
                                          transform);

    // Must name the type that DecodeFile passes as context, as the cast checks nothing.
    auto& reading = *static_cast<FileReading*>(context);
    std::vector<OwnedTextResult> found = DecodeLMRImg(reading.graph, image);
    // What is missing of the page may have held a barcode.
    *pageResult = isCutOff && found.empty() ? EC_NO_SOURCE_IMAGE : EC_OK;
    for (OwnedTextResult& result : found) {
        tagLocalizationRecord& localization = *result->localization;
        localization.pageNumber = pageIndex;
        for (int i = 0; i < 9; ++i) localization.transform[i] = transform[i];
        // Gives up ownership, so the page number and transform have to be written before it.
        reading.results.push_back(std::move(result));
    }
    return *pageResult;
}

}  // namespace

int BarcodeReaderCore::DecodeFile(const std::string& path, int decodeNumber, std::vector<OwnedTextResult>& results) {
    std::ifstream file(path, std::ios::binary);
    if (!file) return EC_FILE_NOT_OPENED;
    // One byte more than is read, and all zero at first: the text ends properly for strcmp even if
    // the file has fewer than four bytes.
    char start[5] = "";
    file.read(start, sizeof start - 1);
    // The loader opens the file again by its path.
    file.close();

    OVLog::m_instance.WriteTextLog(1, "File: %s", path.c_str());
    // Lives until the function returns, so the log images of all pages go into this one folder.
    const ImageLogFolder folder(PathHelper::GetFileNameFromFilePath(path));
    if (std::strcmp(start, "%PDF") == 0) return EC_OK;  // holds no picture for this reader
    // Needs a graph from SetGraph; there is no check for a missing one here.
    FileReading reading{*mGraph, results};
    return LVXImgIOModuleLoader::m_Instance.LVX_DecodeFile(path.c_str(), &reading, nullptr, ReadPage, nullptr, nullptr,
                                                           nullptr, decodeNumber);
}

void BarcodeReaderCore::DecodeBuffer(const OVRef<OVMatrix>& image, std::vector<OwnedTextResult>& results) {
    const FunctionLog log(1, "BarcodeReaderCore::DecodeBuffer");
    // Replaces what the list held, whereas DecodeFile adds to it page by page.
    results = DecodeLMRImg(*mGraph, image);
}

BarcodeReaderInner::BarcodeReaderInner() {
    std::string logSettings;
    // The log settings are optional: without the INI file only InitLog is left out, and the image
    // loader is still set up.
    if (PathHelper::GetINIPath("OrvaneBarcodeReaderConfig.ini", "OrvaneBarcodeReaderx64", logSettings)) {
        InitLog(logSettings);
    }
    LVXImgIOModuleLoader::m_Instance.Init();
}

BarcodeReaderInner::~BarcodeReaderInner() { OVLog::m_instance.OutputCacheLog(); }

int BarcodeReaderInner::InitRuntimeSettingsWithFile(const char* path, char* message, int messageLength) {
    if (!path) return EC_NULL_ARGUMENT;
    std::ifstream file(path, std::ios::binary);
    file.peek();  // a folder can be opened, but not read
    // An empty file passes, since reaching its end doesn't count as bad; the parser then gets an
    // empty text.
    if (!file.is_open() || file.bad()) {
        HandOut(OB_GetErrorString(EC_FILE_NOT_OPENED), message, messageLength);
        return EC_FILE_NOT_OPENED;
    }
    const std::string text(std::istreambuf_iterator<char>(file), {});
    // Taken only after the file was read. Until then other calls can go on, and a file that can't
    // be read leaves the present settings and graph as they were.
    std::lock_guard lock(mMutex);
    // The graph was made from the old parameter object, so it goes first. Without a graph the next
    // decoding call has to build one from the new settings.
    mCore.SetGraph({});
    mParameter = MakeOVRefOfObject<OV_LMRParameter>();
    // The result is left to CheckSettings, which reads the same text again into an object of its
    // own. The new settings stay in place even if it reports trouble.
    mParameter->InitParameterFromString(text);
    return CheckSettings(text, message, messageLength);
}

int BarcodeReaderInner::AttachTask(const std::string& targetDefName, OVTargetTaskSetting& task) {
    const OVRef<LVX_BarcodeReaderTaskSetting> setting = GetLVXTaskSetting(*mParameter, task.GetTaskName());
    if (!setting) return EC_VALUE_INVALID;
    const auto object = MakeOVRefOfObject<LVXImage>();
    object->SetDataManagerPool(&mPool);
    // The task keeps this object even if the initialisation below fails; the caller then returns
    // without storing the graph that holds it.
    task.SetTaskObject(object);
    return object->InitTaskSetting(static_cast<OV_TaskSettingBase*>(setting.get()), targetDefName, task.GetTaskName());
}

// Makes the graph of the template and its task objects, unless they are there from the last time.
int BarcodeReaderInner::ReadLMRBarcodeSetting(const std::string& templateName) {
    const FunctionLog log(1, "ReadLMRBarcodeSetting");
    // Null until a settings file has been read.
    if (!mParameter) return EC_VALUE_INVALID;
    if (mCore.HasGraph() && templateName == mTemplateName) return EC_OK;

    const std::string name = templateName.empty() ? mParameter->GetFirstLMRName() : templateName;
    OVRef<OVDependencyGraph> graph;
    int code = OVDependencyGraphImp::CreateRegionDependencyGraph(mParameter.get(), name, graph);
    if (code != EC_OK) return code;
    // A failure before this point keeps the old graph. One after it leaves none, so HasGraph is
    // false and the next call starts from the beginning.
    mCore.SetGraph({});
    graph->SetDataManagerPool(&mPool);
    code = CreateLVXParameters(mParameter.get(), name);
    if (code != EC_OK) return code;
    for (const auto& [targetDefName, node] : graph->GetTargetDefNodesMap()) {
        for (const auto& [taskName, task] : node->GetTargetDefSetting()->GetTaskMap()) {
            code = AttachTask(targetDefName, *task);
            if (code != EC_OK) return code;
        }
        LVX_CreateTargetRoiDefConditionFilter(node->GetReferenceFilter());
    }
    // Comes after the loop, when each task has its object.
    code = graph->PrepareTasks(-1);
    if (code != EC_OK) return code;
    // Graph and name are stored together and only after every step succeeded, so the name always
    // belongs to a graph that is ready.
    mCore.SetGraph(graph);
    mTemplateName = name;
    return EC_OK;
}

int BarcodeReaderInner::DecodeFile(const char* path, const std::string& templateName) {
    const FunctionLog log(5, "BarcodeReaderInner::DecodeFile");
    std::lock_guard lock(mMutex);
    // Done before any check, so a call that fails doesn't leave the results of an earlier picture.
    mResults.clear();
    if (!path) return EC_NULL_ARGUMENT;
    const int code = ReadLMRBarcodeSetting(templateName);
    // The count goes up only when the template is ready, and the new value is the number passed on
    // to the loader.
    return code == EC_OK ? mCore.DecodeFile(path, ++mDecodeCount, mResults) : code;
}

int BarcodeReaderInner::DecodeBuffer(const basic_structures::CImageData& image, const std::string& templateName) {
    std::lock_guard lock(mMutex);
    mResults.clear();
    const auto pixels = MakeOVRefOfObject<OVMatrix>();
    // Whatever keeps the pixels from being converted is reported as this one code, before the
    // template is looked at.
    if (pixels->GetMatrixByCImageData(image) != EC_OK) return EC_NULL_ARGUMENT;
    const int code = ReadLMRBarcodeSetting(templateName);
    if (code != EC_OK) return code;
    // Not passed on, but it keeps the numbers of files in step with all decodings: a buffer
    // between two files makes them 1 and 3.
    ++mDecodeCount;
    mCore.DecodeBuffer(pixels, mResults);
    return EC_OK;
}

int BarcodeReaderInner::RefuseCall() {
    std::lock_guard lock(mMutex);
    mResults.clear();
    return EC_REPLACE_NOT_SUPPORTED;
}

// The copies are made under the lock and belong to the caller, so they stay valid when a later
// call clears mResults.
std::vector<OwnedTextResult> BarcodeReaderInner::CopyResults() const {
    std::lock_guard lock(mMutex);
    std::vector<OwnedTextResult> copies;
    for (const OwnedTextResult& result : mResults) copies.push_back(CopyTextResult(*result));
    return copies;
}

}  // namespace orvane::lvx
