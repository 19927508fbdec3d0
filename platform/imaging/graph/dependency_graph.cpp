#include "platform/imaging/graph/dependency_graph.h"

#include <algorithm>
#include <climits>

#include "platform/base/errorcodes.h"
#include "platform/imaging/ov_transform.h"
#include "platform/imaging/regions/image_region.h"
#include "platform/imaging/regions/phase_cache.h"
#include "platform/imaging/regions/source_image_object.h"

namespace orvane {
namespace {

constexpr double kIdentity[9] = {1, 0, 0, 0, 1, 0, 0, 0, 1};

void Publish(OVTaskOutput& output, const OVRef<OVRegionObject>& region, OVSemaphore* semaphore) {
    output.AppendResultsAsItem(region);
    output.AddTaskResult(MakeOVRefOfObject<OVTaskOutputAtomResult>(region));
    if (semaphore) semaphore->Produce();
}

// Passes what happens on to every definition.
class RootNode : public OVTargetROIDef {
public:
    explicit RootNode(OVDependencyGraph* graph)
        : OVTargetROIDef(graph, {}, MakeOVRefOfObject<TargetROIDefSetting>("", std::vector<std::string>())),
          mGraph(graph) {}
    void HandleEvent(const TargetROIDefEvent& event) override {
        for (const auto& [name, node] : mGraph->GetTargetDefNodesMap()) node->HandleEvent(event);
    }

private:
    OVDependencyGraph* mGraph;
};

}  // namespace

OVTargetROIDef::OVTargetROIDef(OVDependencyGraph* graph, const OVRef<OV_TargetROIDef>& definition,
                               const OVRef<TargetROIDefSetting>& setting)
    : mGraph(graph), mDefinition(definition), mSetting(setting) {
    const OVRef<OV_ReferenceObjectFilter> filter =
        definition ? definition->GetReferenceObjectFilter() : OVRef<OV_ReferenceObjectFilter>();
    if (filter) mFilter = std::make_unique<OVReferenceFilter>(filter);
}

OVTargetROIDef::~OVTargetROIDef() = default;

// A definition that covers a part of the page works in a cut of its own.
OVRef<OVRegionObject> OVTargetROIDef::MakeTargetRegion(const OVRegionObject& page) const {
    const OVRef<OVMatrix> image = page.GetRegionImageInfo()->GetImage();
    const OV_Quad quad = mDefinition->CalcTargetQuad(image->GetCols(), image->GetRows());
    const OVPoint_<int> topLeft = quad.GetVertices()[0], bottomRight = quad.GetVertices()[2];
    const OVRect_<int> area(topLeft.x, topLeft.y, bottomRight.x - topLeft.x + 1, bottomRight.y - topLeft.y + 1);

    OVRef<OVRegionImageInfo> info = page.GetRegionImageInfo();
    if (area.width < image->GetCols() || area.height < image->GetRows()) {
        const auto cut = MakeOVRefOfObject<OVMatrix>(*image, area, false);
        if (cut->empty()) return {};
        OVRef<OVMatrix> pageToCut = OVTransform::GetIdentityMatrix();
        OVTransform::AddShiftToOperateMat(*pageToCut, area.x, area.y);
        double values[9];
        OVTransform::ConvertOperateMatToValue(*pageToCut, values);
        info = MakeOVRefOfObject<OVRegionImageInfo>(cut, values);
    }
    auto region = MakeOVRefOfObject<OVImageRegion>(page, info);
    region->SetTargetROIDefName(mSetting->GetTargetDefName());
    return region;
}

void OVTargetROIDef::HandleEvent(const TargetROIDefEvent& event) {
    if (event.type != 0 || !event.output.region) return;
    const OVRef<OVRegionObject> target = MakeTargetRegion(*event.output.region);
    if (!target) return;
    auto output = MakeOVRefOfObject<OVROIDefOutput>(target, event.output.region, event.context->semaphore);
    event.context->outputs->push_back(output);
    for (const auto& [name, task] : mSetting->GetTaskMap()) {
        if (!task->GetTaskObject()) continue;
        auto taskOutput = MakeOVRefOfObject<OVTaskOutput>(target, event.output.region, name, mFilter != nullptr,
                                                          mGraph->GetResultItemCreator());
        output->AddTaskOutput(taskOutput);
        event.context->taskUnits->push(MakeOVRefOfObject<OVTargetTaskUnit>(task, taskOutput, event.context->semaphore));
    }
}

void OVTargetROIDef::FinishOutput(OVROIDefOutput* output) {
    if (!mFilter) return;
    for (int i = 0; i < output->GetOutputCount(); ++i) {
        OVTaskOutput& taskOutput = *output->GetTaskOutput(i);
        for (const OVRef<OVRegionObject>& region : taskOutput.TakeResultsToFilter()) {
            if (region && mFilter->Check(region.get())) Publish(taskOutput, region, output->GetSemaphore());
        }
    }
}

OVDependencyGraph::~OVDependencyGraph() = default;

OVDependencyGraphImp::OVDependencyGraphImp() : mRoot(MakeOVRefOfObject<RootNode>(this)) {}
OVDependencyGraphImp::~OVDependencyGraphImp() = default;

int OVDependencyGraphImp::CreateRootTaskOutput(const OVRef<OVMatrix>& image, OVRef<OVTaskOutput>& root,
                                               int timeLimitMs) {
    if (!image || image->empty() || !GetDataManagerPool()) return EC_NO_SOURCE_IMAGE;
    const int ownLimit = mTimeoutMs > 0 ? mTimeoutMs : INT_MAX;
    auto source =
        MakeOVRefOfObject<OVSourceImageObject>(image, std::min(timeLimitMs > 0 ? timeLimitMs : INT_MAX, ownLimit));
    SourceImagePhaseCache::CreateInPool(source->GetHashID(), *GetDataManagerPool());

    auto page = MakeOVRefOfObject<OVImageRegion>(MakeOVRefOfObject<OVRegionImageInfo>(image, kIdentity));
    page->SetSourceImageObject(source);
    root = MakeOVRefOfObject<OVTaskOutput>(page, page, "", false, nullptr);
    root->AddTaskResult(MakeOVRefOfObject<OVTaskOutputAtomResult>(page));
    return EC_OK;
}

OVTargetROIDef* OVDependencyGraphImp::FindNode(const std::string& targetDefName) {
    if (targetDefName.empty()) return mRoot.get();
    const auto node = mNodes.find(targetDefName);
    return node == mNodes.end() ? nullptr : node->second.get();
}

int OVDependencyGraphImp::PrepareTasks(int) {
    for (const auto& [name, node] : mNodes) {
        for (const auto& [taskName, task] : node->GetTargetDefSetting()->GetTaskMap()) {
            if (!task->GetTaskObject()) return EC_VALUE_INVALID;
        }
    }
    return EC_OK;
}

int OVDependencyGraphImp::CreateRegionDependencyGraph(OV_LMRParameter* parameter, const std::string& templateName,
                                                      OVRef<OVDependencyGraph>& graph) {
    if (!parameter) return EC_NULL_ARGUMENT;
    const auto chosen =
        OVRefCast<OV_LumoraSetting>(parameter->GetParameter(OV_LMRParameter::LumoraTemplatesKey, templateName));
    if (!chosen) return EC_TEMPLATE_NOT_FOUND;
    auto made = MakeOVRefOfObject<OVDependencyGraphImp>();
    made->mTimeoutMs = chosen->GetTimeout();
    for (const OVRef<OV_TargetROIDef>& definition : parameter->GetRelatedTargetROIDefs(templateName)) {
        const std::string& name = definition->GetName();
        made->mNodes[name] = MakeOVRefOfObject<OVTargetROIDef>(
            made.get(), definition, MakeOVRefOfObject<TargetROIDefSetting>(name, definition->GetTaskNames()));
    }
    graph = made;
    return EC_OK;
}

int RunRegionDependencyGraph(OVDependencyGraph& graph, const OVRef<OVMatrix>& image, OVSemaphore& semaphore,
                             std::vector<OVRef<OVROIDefOutput>>& outputs) {
    OVRef<OVTaskOutput> root;
    if (const int code = graph.CreateRootTaskOutput(image, root, INT_MAX)) return code;

    TaskUnitQueue taskUnits;
    TargetROIDefEventContext context{&outputs, &taskUnits, &semaphore};
    OVTaskOutputAtomResult* page = root->GetTaskResult(0);
    graph.FindNode("")->HandleEvent({0, {root, page->GetRegionObject()}, &context});
    page->SetHandled();

    int firstError = 0;
    for (; !taskUnits.empty(); taskUnits.pop()) {
        const int code = taskUnits.front()->Process();
        taskUnits.front()->FinishTask();
        if (firstError == 0 && code != EC_TIMEOUT) firstError = code;
    }
    for (const OVRef<OVROIDefOutput>& output : outputs) {
        graph.FindNode(output->GetRegionObject()->GetTargetROIDefName())->FinishOutput(output.get());
    }
    return firstError;
}

}  // namespace orvane
