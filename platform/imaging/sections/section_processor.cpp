/*
 * Splits a region into dense blocks and passes each one to the next processor. FindRegions gets
 * the binary image through the parameter tree, asks the predetection for blocks and cuts them out
 * with a margin. ExecuteSection records each cut in the unit and the output, runs the next section
 * on it and merges what that gave; receivers get the unit at the end. The base class supplies ids,
 * bookkeeping in the dependency graph, the clearing of cached data and the calls to receivers.
 */
#include "platform/imaging/sections/section_processor.h"

#include <algorithm>
#include <climits>

#include "platform/base/errorcodes.h"
#include "platform/base/hash.h"
#include "platform/imaging/ov_transform.h"
#include "platform/imaging/parameters/section_setting.h"
#include "platform/imaging/regions/image_region.h"
#include "platform/imaging/sections/region_predetection.h"
#include "platform/imaging/steps/image_steps.h"

namespace orvane {

OVSectionProcessorBase::OVSectionProcessorBase(OV_TaskSettingBase* setting, const OVRef<OVParameterTree>& tree,
                                               StopTest stopTest)
    : mSetting(setting), mTree(tree), mStopTest(stopTest) {
    // Only CalcSectionUnitHashId copes with a missing tree; the other base methods use mTree
    // unchecked, so ExecuteSection turns back before it reaches them.
    if (!tree) return;
    mExtraInfo = {tree->GetTargetDefName(), tree->GetTaskName(), true, tree->GetSectionType()};
}

OVSectionProcessorBase::~OVSectionProcessorBase() = default;

std::string OVSectionProcessorBase::CalcSectionUnitHashId(OVRegionObject* region) const {
    if (!mTree) return "";
    return OVHashAlgorithm::GenerateHash(mTree->GetSectionKey() + region->GetRegionHashId());
}

void OVSectionProcessorBase::AddPendingRegionToSection(SectionDependencyGraph& graph,
                                                       const OVRef<OVRegionObject>& region) {
    graph.AddPendingRegion(mTree->GetSectionKey(), region);
}

void OVSectionProcessorBase::ClearCacheAfterSection(SectionDependencyGraph& graph, const OVRef<OVRegionObject>& region,
                                                    const std::vector<OVRef<OVRegionObject>>& elements) {
    graph.RemoveProcessingRegion(mTree->GetSectionKey(), region);
    mTree->RemoveData("", region->GetRegionHashId());
    for (const OVRef<OVRegionObject>& element : elements) {
        if (element) mTree->RemoveData("", element->GetRegionHashId());
    }
}

void OVSectionProcessorBase::ServeReceivers(SectionResultUnitBase& unit) const {
    IntermediateResultReceiverList* list = mTree->GetIntermediateResultReceivers();
    CIntermediateResultUnit* face = unit.GetUnitFace();
    if (!list || !face) return;
    // The lock stays held while the receivers run, which keeps out writers that take the mutex. A
    // receiver must therefore not change the list from within ReceiveUnit.
    std::shared_lock lock(list->mutex);
    for (CAbstractIntermediateResultReceiver* receiver : list->receivers) {
        if (NeedExecuteIntermediateResultCallback(receiver, face->GetType(), mExtraInfo)) {
            receiver->ReceiveUnit(face, mExtraInfo);
        }
    }
}

namespace {

// Codes near the edge of a dense block keep their quiet zone.
constexpr int kRegionMargin = 16;  // pixels

OVRef<OVRegionObject> CutRegion(const OVRegionObject& region, const OV_RegionOfInterest& block, double scale) {
    const OVRef<OVRegionImageInfo> info = region.GetRegionImageInfo();
    const OVRef<OVMatrix> image = info->GetImage();
    const auto toRegion = [scale](int pixel) { return static_cast<int>(pixel / scale); };
    // Block corners are pixels of the binary image, and dividing by the scale leads back to the
    // region. At 0.5, a block from x 100 to 199 covers 200 to 400, and with the margin 184 to 416,
    // the end not included.
    const int left = std::max(toRegion(block[0].x) - kRegionMargin, 0);
    const int top = std::max(toRegion(block[0].y) - kRegionMargin, 0);
    // The corner is the last pixel of the block, so 1 is added before scaling to reach its far
    // edge.
    const int right = std::min(toRegion(block[2].x + 1) + kRegionMargin, image->GetCols());
    const int bottom = std::min(toRegion(block[2].y + 1) + kRegionMargin, image->GetRows());

    // Continues the region's own matrix with the shift to the corner of the cut, so that the
    // result leads from the source image straight into the cut.
    OVRef<OVMatrix> sourceToCut = OVTransform::CreateOperateMatFromValue(info->GetTransformMatrix());
    OVTransform::AddShiftToOperateMat(*sourceToCut, left, top);
    double values[9];
    OVTransform::ConvertOperateMatToValue(*sourceToCut, values);
    const auto cut = MakeOVRefOfObject<OVMatrix>(*image, OVRect_<int>(left, top, right - left, bottom - top), false);

    return MakeOVRefOfObject<OVImageRegion>(region, MakeOVRefOfObject<OVRegionImageInfo>(cut, values));
}

}  // namespace

std::vector<OVRef<OVRegionObject>> RoiPredetectionSectionProcessor::FindRegions(const OVRef<OVRegionObject>& region) {
    const OV_SectionBase* section = GetTaskSetting() ? GetTaskSetting()->GetSection(OST_PREDETECTION) : nullptr;
    const OV_RegionPredetectionModeSetting* mode = section ? FindRegionPredetectionMode(*section) : nullptr;
    const std::vector<ParameterNodeBase*>& nodes = GetTree()->GetNodesFromMap(IRUT_BINARY_IMAGE);
    // With no mode or no node to binarize with, the region goes on whole. An empty list, as
    // returned below without a wrapper, means instead that nothing goes on.
    if (!mode || nodes.empty()) return {region};

    const OVRef<DW_BinaryImage> wrapper =
        static_cast<PN_BinaryImage*>(nodes.front())->GetData(region.get(), nullptr, true);
    if (!wrapper) return {};
    const OVRef<DP_BinarizeImage> processor = wrapper->GetData(true);
    // CutRegion uses this one entry for both axes, which relies on the steps before it scaling
    // evenly and not turning the image.
    const double scale = processor->GetTransformMatFromSection()->GetMat()[0];

    std::vector<OVRef<OVRegionObject>> regions;
    RegionOutParameterStruct out;
    for (const auto& level :
         PredetectRegionsOfInterest::GetPredetectRegionsOfInterest(processor->GetEntityData(true), out, *mode)) {
        for (const OVRef<OV_RegionOfInterest>& block : level) regions.push_back(CutRegion(*region, *block, scale));
    }
    return regions;
}

int RoiPredetectionSectionProcessor::ExecuteSection(OVRef<OVRegionObject> region, OVRef<SectionResultUnitBase>& unit,
                                                    SectionOutputStruct* output, bool clearCache) {
    if (!region || !output) return EC_NULL_ARGUMENT;
    if (!GetTree()) return EC_VALUE_INVALID;
    // Made before the search, so the caller has a unit even when no block is found.
    unit = MakeOVRefOfObject<RoiPredetectionResultUnit>(
        CalcSectionUnitHashId(region.get()), region->GetSourceImageObject().get(), region->GetRegionImageInfo().get());
    int firstError = 0;
    for (const OVRef<OVRegionObject>& element : FindRegions(region)) {
        unit->AddElement(element);
        output->PushBackSectionResult(OST_PREDETECTION, element);
        // Without a next section the blocks themselves are the result, and the stop test is not
        // asked.
        if (!GetNextProcessor()) continue;
        // A task without a number of its own leaves a region when it has given something. The others count all the
        // same.
        SectionOutputStruct ownOutput(output->GetTargetROIDefName(), output->GetTaskOutput(), output->GetSemaphore());
        OVRef<SectionResultUnitBase> nextUnit;
        const int code = GetNextProcessor()->ExecuteSection(element, nextUnit, &ownOutput, clearCache);
        // Has to come before the stop test, which gets the merged output and not ownOutput.
        output->AppendResultsOf(ownOutput);
        // The first code other than 0 is kept while the loop goes on, so a failure in one block
        // does not cost the others.
        if (firstError == 0) firstError = code;
        if (GetStopTest() && GetStopTest()(output, GetTaskSetting(), INT_MAX)) break;
    }
    // Reached after an early stop too; the unit then holds the regions handled so far, not all
    // that were found.
    ServeReceivers(*unit);
    return firstError;
}

}  // namespace orvane
