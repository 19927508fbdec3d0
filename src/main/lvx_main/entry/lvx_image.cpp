/*
 * Runs a barcode task on one region and hands out what it finds. RunTask turns the task's section
 * trees into a chain of processors, starts the first one, and gathers the results in one
 * SectionOutputStruct. Those results are cleaned, then published to the task output, and on
 * success intermediate results are built from the same struct for the receivers that want them.
 * StopWhenEnoughResults is handed to each processor and works on that struct while sections run,
 * so refused barcodes can be gone before the final cleaning.
 */
#include "main/lvx_main/entry/lvx_image.h"

#include <algorithm>
#include <map>
#include <shared_mutex>

#include "main/lvx_main/entry/decode_section.h"
#include "main/lvx_main/entry/decoded_barcodes_unit.h"
#include "main/lvx_main/entry/load_time.h"
#include "main/lvx_main/entry/localization_section.h"
#include "main/lvx_main/entry/localized_barcodes_unit.h"
#include "main/lvx_main/entry/module_table_fill.h"
#include "main/lvx_main/entry/result_dedup.h"
#include "main/lvx_main/entry/result_validation.h"
#include "pipeline/decoded_barcode.h"
#include "pipeline/function_log.h"
#include "platform/base/errorcodes.h"
#include "platform/base/ovlog.h"
#include "platform/imaging/ov_draw.h"
#include "platform/imaging/regions/phase_cache.h"
#include "platform/imaging/sections/section_processor.h"
#include "platform/imaging/tasks/task_output.h"
#include "settings/format_families.h"
#include "settings/task_setting.h"

namespace orvane::lvx {
namespace {

void FillOnFirstUse(ModuleFunctionTable& table) {
    BuildSharedTables();
    FillModuleFunctionTable(table);
}

OVRef<OVSectionProcessorBase> MakeProcessor(OV_TaskSettingBase* setting, const OVRef<OVParameterTree>& tree) {
    switch (tree->GetSectionType()) {
        case OST_PREDETECTION:
            return MakeOVRefOfObject<RoiPredetectionSectionProcessor>(setting, tree, StopWhenEnoughResults);
        case OST_LOCALIZATION:
            return MakeOVRefOfObject<BarcodeLocalizationSectionProcesser>(setting, tree, StopWhenEnoughResults);
        case OST_DECODING:
            return MakeOVRefOfObject<BarcodeDecodeSectionProcesser>(setting, tree, StopWhenEnoughResults);
        default:
            return {};
    }
}

// The first processor, each holding the next one; empty without any.
OVRef<OVSectionProcessorBase> MakeProcessorChain(OV_TaskSettingBase* setting, const OVParameterTreeGroup& trees) {
    OVRef<OVSectionProcessorBase> first;
    OVSectionProcessorBase* last = nullptr;
    for (const OVRef<OVParameterTree>& tree : trees.GetSectionTrees()) {
        const OVRef<OVSectionProcessorBase> processor = MakeProcessor(setting, tree);
        // A section type without a processor is left out and its neighbours are linked, so trees
        // A, unknown, C give the chain A, C.
        if (!processor) continue;
        if (last) {
            last->SetNextProcessor(processor);
        } else {
            first = processor;
        }
        last = processor.get();
    }
    return first;
}

OVRef<SectionResultUnitBase> MakeUnit(int regionType, const std::string& hashId, OVSourceImageObject* sourceImage,
                                      OVRegionImageInfo* info) {
    switch (regionType) {
        case ORT_REGION:
            return MakeOVRefOfObject<RoiPredetectionResultUnit>(hashId, sourceImage, info);
        case ORT_LOCALIZED:
            return MakeOVRefOfObject<BarcodeLocalizationResultUnit>(hashId, sourceImage, info);
        case ORT_DECODED_BARCODE:
            return MakeOVRefOfObject<BarcodeDecodeResultUnit>(hashId, sourceImage, info);
        default:
            return {};
    }
}

// An add-on is part of another barcode, and goes when it stands alone.
bool CountsAsResult(const OVRef<OVRegionObject>& region) {
    const auto* barcode = dynamic_cast<const DecodeBarcodeObject*>(region.get());
    return barcode && barcode->GetConfidence() >= kLeastTrustedConfidence && !(barcode->payload.format & kAddOnFormats);
}

}  // namespace

LVXImage::LVXImage() { LVXModuleLoader::Instance().FillOnce(FillOnFirstUse); }

int LVXImage::RunTask(OVTaskOutput* output, OVSemaphore* semaphore) {
    const FunctionLog log(5, "LVXImage::ExecuteTask");
    const OVRef<OVRegionObject> region = output ? output->GetInputRegion() : nullptr;
    if (!region) {
        OVLog::m_instance.WriteTextLog(9, "LVXImage::ExecuteTask:null %s", output ? "input" : "taskOutput");
        return EC_NULL_ARGUMENT;
    }
    if (AllowLogging(9, LOG_MODE_TEXT)) PrintOpencvBuildInfo();

    const OVRef<OVSourceImageObject> source = region->GetSourceImageObject();
    if (!source || !GetDataManagerPool()) return EC_NO_SOURCE_IMAGE;
    // The source's phase cache must already lie in the pool under its hash; its absence is
    // reported like a missing image, before any section runs.
    if (!SourceImagePhaseCache::GetFromCachePool(source->GetHashID(), *GetDataManagerPool())) return EC_NO_SOURCE_IMAGE;

    SectionOutputStruct sectionOutput(GetTargetDefName(), output, semaphore);
    int code = EC_OK;
    if (const auto processor = MakeProcessorChain(GetTaskSetting(), GetTreeGroup())) {
        // This return skips cleaning, publishing and receivers, so the task succeeds with no
        // results. An empty chain goes on below with EC_OK.
        if (processor->GetTree()->GetSectionType() == OST_DECODING) return EC_OK;  // nothing is localized to decode
        OVRef<SectionResultUnitBase> unit;
        code = processor->ExecuteSection(region, unit, &sectionOutput, true);
    }
    // What was read before a failure or a time limit counts.
    if (GetTaskSetting()) {
        const auto& task = static_cast<const LVX_BarcodeReaderTaskSetting&>(*GetTaskSetting());
        CleanAndOrderResults(sectionOutput, task);
    }
    Publish(sectionOutput);
    if (code == EC_OK) ServeReceivers(sectionOutput, region);
    return code;
}

void LVXImage::Publish(const SectionOutputStruct& sectionOutput) const {
    const std::vector<OVRef<OVParameterTree>>& trees = GetTreeGroup().GetSectionTrees();
    if (trees.empty()) return;
    // The last tree decides what the task publishes: with predetection followed by localization it
    // is the zones, while results of the earlier section can still reach receivers.
    const std::vector<OVRef<OVRegionObject>> results = sectionOutput.GetSectionResults(trees.back()->GetSectionType());
    if (results.empty()) return;

    OVTaskOutput* output = sectionOutput.GetTaskOutput();
    // The filter takes the results as one list; this path adds no items and signals no semaphore
    // here.
    if (output->IsNeedFilter()) return output->SetResultsToFilter(results);
    for (const OVRef<OVRegionObject>& result : results) {
        output->AppendResultsAsItem(result);
        output->AddTaskResult(MakeOVRefOfObject<OVTaskOutputAtomResult>(result));
        // One signal per result, given after both additions so that a woken consumer finds it
        // there.
        if (OVSemaphore* semaphore = sectionOutput.GetSemaphore()) semaphore->Produce();
    }
}

void LVXImage::ServeReceivers(const SectionOutputStruct& sectionOutput, const OVRef<OVRegionObject>& region) const {
    const OVRef<IntermediateResultReceiverList>& list = GetReceivers();
    if (!list) return;
    // Held through the callbacks, so whoever needs the mutex exclusively waits until the last
    // receiver returns.
    std::shared_lock lock(list->mutex);
    OVRef<OVIntermediateResult> result;
    for (CAbstractIntermediateResultReceiver* receiver : list->receivers) {
        if (!NeedExecuteIntermediateResultCallback(receiver, 0, GetExtraInfo())) continue;
        // Built for the first receiver that wants it and then shared; with no such receiver the
        // units are not collected at all.
        if (!result) result = CollectUnits(sectionOutput, region);
        receiver->ReceiveResult(result.get(), GetExtraInfo());
    }
}

OVRef<OVIntermediateResult> LVXImage::CollectUnits(const SectionOutputStruct& sectionOutput,
                                                   const OVRef<OVRegionObject>& region) const {
    auto result = MakeOVRefOfObject<OVIntermediateResult>();
    for (const OVRef<OVParameterTree>& tree : GetTreeGroup().GetSectionTrees()) {
        const int sectionType = tree->GetSectionType();
        CreateIntermediateResultUnits(*result, sectionOutput.GetSectionResults(sectionType),
                                      CalcTaskUnitHashId(region.get(), sectionType),
                                      region->GetSourceImageObject().get());
    }
    return result;
}

// Makes one unit per region image, keeping the element order inside a unit. Null elements and
// those without image info end up in none. The map is ordered by pointer, so the order of the
// units means nothing.
void CreateIntermediateResultUnits(OVIntermediateResult& result, const std::vector<OVRef<OVRegionObject>>& elements,
                                   const std::string& taskUnitHashId, OVSourceImageObject* sourceImage) {
    std::map<OVRegionImageInfo*, std::vector<OVRef<OVRegionObject>>> elementsByImage;
    const OVRegionObject* first = nullptr;
    for (const OVRef<OVRegionObject>& element : elements) {
        if (!element) continue;
        if (!first) first = element.get();
        if (const auto info = element->GetRegionImageInfo()) elementsByImage[info.get()].push_back(element);
    }
    for (const auto& [info, group] : elementsByImage) {
        const std::string hashId = AddOVRegionImageInfoToHashId(taskUnitHashId, info);
        // A group exists only if first was set. Its region type stands for the whole list, so the
        // elements must be of one kind.
        const OVRef<SectionResultUnitBase> unit = MakeUnit(first->GetRegionType(), hashId, sourceImage, info);
        if (!unit) return;
        unit->SetElements(group);
        result.AddUnit(unit);
    }
}

// Tells a section whether to stop, and on the way prunes the decoding results: a call can change
// them even when it returns false.
bool StopWhenEnoughResults(SectionOutputStruct* output, OV_TaskSettingBase* setting, int requestedCount) {
    if (output->IsStopped()) return true;
    const OVRef<OVSourceImageObject> source = output->GetTaskOutput()->GetInputRegion()->GetSourceImageObject();
    // This stop is not recorded on the output here; the source is asked again next time.
    if (source && source->IsCheckPointNeedExit(nullptr, 0)) return true;

    const auto& task = static_cast<const LVX_BarcodeReaderTaskSetting&>(*setting);
    std::vector<OVRef<OVRegionObject>> results = output->GetSectionResults(OST_DECODING);
    std::erase_if(results, [&task](const OVRef<OVRegionObject>& region) {
        auto* barcode = dynamic_cast<DecodeBarcodeObject*>(region.get());
        // Factory-made barcodes skip validation, and regions that are no barcode stay in the list.
        return barcode && !barcode->isFactoryMade && ValidateDecodedBarcode(*barcode, task) == VA_REFUSED;
    });
    // Written back before the count, so refused barcodes are gone even if the search goes on.
    output->SetSectionResults(OST_DECODING, results);

    // The task's expected count goes before the caller's: 3 expected and 1 requested needs 3,
    // while 0 expected and 1 requested needs 1.
    const int wanted = task.GetExpectedBarcodesCount() ? task.GetExpectedBarcodesCount() : requestedCount;
    // With a limit below 1 the count never stops the work. Add-ons and weak results stay listed
    // but do not count, so 4 trusted results with one add-on among them make 3.
    if (wanted < 1 || std::count_if(results.begin(), results.end(), CountsAsResult) < wanted) return false;
    output->SetStopped();
    return true;
}

}  // namespace orvane::lvx
