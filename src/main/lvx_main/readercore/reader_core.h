#pragma once

#include <mutex>
#include <string>
#include <vector>

#include "main/lvx_main/entry/text_result.h"
#include "platform/base/ovref.h"
#include "platform/imaging/graph/dependency_graph.h"
#include "platform/imaging/image_data.h"
#include "platform/imaging/parameters/lmr_parameter.h"
#include "platform/imaging/regions/data_cache.h"

namespace orvane::lvx {

// Takes pictures through the graph of a template and appends what it reads.
class BarcodeReaderCore {
public:
    void SetGraph(const OVRef<OVDependencyGraph>& graph) { mGraph = graph; }
    bool HasGraph() const { return bool(mGraph); }
    int DecodeFile(const std::string& path, int decodeNumber, std::vector<OwnedTextResult>& results);
    void DecodeBuffer(const OVRef<OVMatrix>& image, std::vector<OwnedTextResult>& results);

private:
    OVRef<OVDependencyGraph> mGraph;
};

// What the reader class of the applications does: one settings file, its templates, and the last results. Calls from
// several threads wait for one another.
class BarcodeReaderInner {
public:
    BarcodeReaderInner();
    ~BarcodeReaderInner();
    BarcodeReaderInner(const BarcodeReaderInner&) = delete;
    BarcodeReaderInner& operator=(const BarcodeReaderInner&) = delete;

    // The message tells what is wrong with the file or has no effect; it is left alone when there is nothing.
    int InitRuntimeSettingsWithFile(const char* path, char* message, int messageLength);
    // An empty template name stands for the first one.
    int DecodeFile(const char* path, const std::string& templateName);
    int DecodeBuffer(const basic_structures::CImageData& image, const std::string& templateName);
    std::vector<OwnedTextResult> CopyResults() const;
    // For calls that this reader doesn't know: an error code, and no results of an earlier picture.
    int RefuseCall();

private:
    int ReadLMRBarcodeSetting(const std::string& templateName);
    int AttachTask(const std::string& targetDefName, OVTargetTaskSetting& task);

    mutable std::mutex mMutex;  // of what follows
    std::vector<OwnedTextResult> mResults;
    OVDataManagerPool mPool;  // outlives graph and task objects, as the parameter does
    OVRef<OV_LMRParameter> mParameter;
    std::string mTemplateName;  // the graph's
    BarcodeReaderCore mCore;
    int mDecodeCount = 0;
};

}  // namespace orvane::lvx
