/*
 * Turns one localized zone into at most one published barcode. ExecuteSection checks its input,
 * creates the result unit and calls DecodeZone, which walks the decoding tree, builds a barcode
 * from the record and validates it, or tries a two-track pharmacode when there is none. Publish
 * then enters the barcode in the output, the unit, the region manager of the source image and the
 * zone. NeedDecodeZone looks through the barcodes in such a region manager, so a zone that an
 * earlier barcode covers can be skipped, with the barcode copied to another target region where
 * needed.
 */
#include "main/lvx_main/entry/decode_section.h"

#include <algorithm>
#include <climits>

#include "main/lvx_main/entry/decode_tree_walk.h"
#include "main/lvx_main/entry/decoded_barcodes_unit.h"
#include "main/lvx_main/entry/gs1_composite.h"
#include "main/lvx_main/entry/pharmacode_attempt.h"
#include "main/lvx_main/entry/quad_overlap.h"
#include "main/lvx_main/entry/result_validation.h"
#include "pipeline/decoded_barcode.h"
#include "pipeline/function_log.h"
#include "pipeline/localization_section_records.h"
#include "pipeline/region_comparison.h"
#include "platform/base/errorcodes.h"
#include "settings/format_families.h"

namespace orvane::lvx {
namespace {

// Formats that a zone of another code may hold as well.
constexpr uint64_t kFormatsBesideOthers = BF_PHARMACODE | BF_TWO_DIGIT_ADD_ON;

// A linear code without text is only a trace of one.
bool IsDecoded(const OVRef<LVXDecodeResultAndTransformMat>& record) {
    constexpr int kLinearWithoutText = 2;
    if (!record || !record->result) return false;
    // The first extended result speaks for the whole barcode; a result that has none counts as not
    // decoded too.
    const intermediate_results::CExtendedBarcodeResult* own = record->result->GetExtendedBarcodeResult(0);
    return own && own->GetExtendedResultType() != kLinearWithoutText;
}

// The limit is exclusive: a zone of 29 runs may qualify, one of 30 may not. The task must also
// have asked for the format, whatever the zone looks like.
bool MayBeTwoTrackPharmacode(const LVX_CodeArea& zone, uint64_t requested) {
    constexpr int kMostElements = 30;
    return zone.formats.HasAnyFormat(BFG_LINEAR | BFG_POSTAL) && zone.linearRunCount < kMostElements &&
           (requested & BF_PHARMACODE_TWO_TRACK);
}

// Position counts as well as content, so two labels with the same text at different places stay
// two barcodes. A null region or one of another class is never the same.
bool IsSameBarcode(const OVRef<OVRegionObject>& region, const DecodeBarcodeObject& barcode) {
    const auto* other = dynamic_cast<const DecodeBarcodeObject*>(region.get());
    return other && other->payload.format == barcode.payload.format && other->payload.text == barcode.payload.text &&
           other->GetVertices() == barcode.GetVertices();
}

}  // namespace

// What the stages of one ExecuteSection share. The zone is the very object that region holds, so
// region keeps that reference valid; output is only borrowed.
struct BarcodeDecodeSectionProcesser::Call {
    OVRef<OVRegionObject> region;
    LocalizedBarcodeObject& zone;
    SectionOutputStruct* output;
    OVRef<BarcodeDecodeResultUnit> unit;
    OVRef<SourceImagePhaseCache> phaseCache;
};

// A stop isn't an error: nothing is decoded, but the caller still gets an empty unit, the
// receivers are served and the code is EC_OK. A null region, one that isn't a localized barcode or
// one without a source image fails before unit is set; the later failures leave the empty unit
// with the caller.
int BarcodeDecodeSectionProcesser::ExecuteSection(OVRef<OVRegionObject> region, OVRef<SectionResultUnitBase>& unit,
                                                  SectionOutputStruct* output, bool clearCache) {
    const FunctionLog log(5, "BarcodeDecodeSectionProcesser::ExecuteSection");
    const bool isStopped = GetStopTest() && GetStopTest()(output, GetTaskSetting(), INT_MAX);
    auto* zone = dynamic_cast<LocalizedBarcodeObject*>(region.get());
    const OVRef<OVSourceImageObject> source = region ? region->GetSourceImageObject() : nullptr;
    if (!zone || !source) return EC_NULL_ARGUMENT;
    const OVRef<OVMatrix> image = source->GetImageData();  // kept until the call ends
    const auto ownUnit = MakeOVRefOfObject<BarcodeDecodeResultUnit>(CalcSectionUnitHashId(region.get()), source.get(),
                                                                    region->GetRegionImageInfo().get());
    unit = ownUnit;
    if (!GetTree()) return EC_VALUE_INVALID;
    const OVRef<SourceImagePhaseCache> phaseCache =
        SourceImagePhaseCache::GetFromCachePool(source->GetHashID(), *GetTree()->GetDataManagerPool());
    if (!phaseCache) return EC_NO_SOURCE_IMAGE;
    phaseCache->GetSectionDependencyGraph().ClearSection(GetTree()->GetSectionKey());

    if (!isStopped) {
        const Call call{region, *zone, output, ownUnit, phaseCache};
        if (const OVRef<DecodeBarcodeObject> barcode = DecodeZone(call, clearCache)) Publish(call, barcode);
    }
    ServeReceivers(*ownUnit);
    // Comes last because it removes the tree's data for this region, and it also needs the
    // elements that Publish put into the unit.
    if (clearCache) ClearDecodeSectionCache(region, ownUnit->GetElementsVec());
    return EC_OK;
}

// In the coordinates of the region; empty when nothing was read, or nothing that the task wants.
OVRef<DecodeBarcodeObject> BarcodeDecodeSectionProcesser::DecodeZone(const Call& call, bool clearCache) {
    // Stays null when the walk chose nothing, which IsDecoded treats like a record without a
    // result.
    OVRef<LVXDecodeResultAndTransformMat> record;
    DecodeLocalizedZone(*this, call.region, record, clearCache);
    OVRef<DecodeBarcodeObject> barcode;
    if (IsDecoded(record)) barcode = MakeBarcode(call, record);
    if (!barcode) {
        // Reached only when the tree gave no usable barcode. What the attempt finds is returned as
        // it is, without the validation below.
        if (MayBeTwoTrackPharmacode(call.zone, GetBarcodeTask().GetBarcodeFormatIds())) {
            TryTwoTrackPharmacode(*this, barcode, call.zone);
        }
        return barcode;
    }
    // A refused barcode becomes null, so ExecuteSection publishes nothing; the refusal doesn't
    // lead to the pharmacode attempt.
    return ValidateDecodedBarcode(*barcode, GetBarcodeTask()) == VA_REFUSED ? nullptr : barcode;
}

// The composite comes first, since a barcode built from the record alone would lack the other
// component. If none results, the record's transform carries its result over to the coordinates of
// the region.
OVRef<DecodeBarcodeObject> BarcodeDecodeSectionProcesser::MakeBarcode(
    const Call& call, const OVRef<LVXDecodeResultAndTransformMat>& record) {
    OVRef<DecodeBarcodeObject> barcode;
    CompleteGS1Composite(*this, barcode, record, call.zone);
    if (barcode) return barcode;
    OVRef<OVSourceImageObject> source = call.region->GetSourceImageObject();
    OVRef<OVRegionImageInfo> info = call.region->GetRegionImageInfo();
    return MakeOVRefOfObject<DecodeBarcodeObject>(source, record->result.get(), record->transform.get(), info);
}

// The target name is set first, so the barcode already carries it wherever it is entered below;
// NeedDecodeZone compares that name later.
void BarcodeDecodeSectionProcesser::Publish(const Call& call, const OVRef<DecodeBarcodeObject>& barcode) {
    const IntermediateResultExtraInfo& info = GetExtraInfo();
    barcode->SetTargetROIDefName(call.output->GetTargetROIDefName());
    call.output->PushBackSectionResult(info.sectionType, barcode);
    call.unit->AddElement(barcode);
    call.phaseCache->GetRegionObjectManager().AddRegionObject(barcode, info.targetDefName, info.taskName,
                                                              call.unit->GetHashId(), -1);
    call.zone.SetLinkedObject(barcode);
}

// Returns false at the first published barcode that is trusted and has the zone's centre inside
// it. With nothing published, the zone is decoded.
bool BarcodeDecodeSectionProcesser::NeedDecodeZone(OVRef<SourceImagePhaseCache> phaseCache, const LVX_CodeArea& zone,
                                                   const OVRef<OVRegionImageInfo>& regionImage,
                                                   SectionOutputStruct* output) {
    std::vector<OVRef<OVRegionObject>> published;
    GetRegionObjects(phaseCache->GetRegionObjectManager(), ORT_DECODED_BARCODE, published, nullptr, nullptr, nullptr);
    const LVX_BarcodeReaderTaskSetting& task = GetBarcodeTask();
    const bool wantsAddOns = task.FindFormatSpecification(kEanUpcFormats)->enableAddOnCode >= 1;
    const OVPoint_<int> centre = CalcMeanVertex(zone);
    for (const OVRef<OVRegionObject>& region : published) {
        const auto* barcode = dynamic_cast<const DecodeBarcodeObject*>(region.get());
        if (!barcode) continue;
        const uint64_t format = barcode->payload.format;
        // A barcode doesn't stand in the way of the zone when its confidence is no higher than the
        // trusted level (equal isn't enough), when its format may share a place with others, or
        // when it is EAN/UPC and add-ons are wanted, as the zone could be the add-on. Its quad is
        // brought into this region's coordinates before the centre is tested, and a centre on the
        // border doesn't count as inside.
        if (barcode->GetConfidence() <= GetTrustedConfidence(task, format) || (format & kFormatsBesideOthers) ||
            (wantsAddOns && (format & kEanUpcFormats)) ||
            GetQuadIn(regionImage.get(), *barcode).CalcPointPositionRelation(centre, 1) != QPR_INSIDE) {
            continue;
        }
        // Skipping the zone would leave this target region without the barcode, so it is taken
        // over first. The zone is skipped even if the copy is then refused.
        if (output && barcode->GetTargetROIDefName() != output->GetTargetROIDefName()) {
            TakeOver(*barcode, regionImage, *output);
        }
        return false;
    }
    return true;
}

// A barcode of another target region lies in this one too, when its task wants it.
void BarcodeDecodeSectionProcesser::TakeOver(const DecodeBarcodeObject& barcode, OVRef<OVRegionImageInfo> regionImage,
                                             SectionOutputStruct& output) {
    // Without a transform the barcode is copied with the coordinates it has.
    const OVRef<OVMatrix> transform = CalcTransformTo(regionImage.get(), barcode);
    OVRef<OVSourceImageObject> source = barcode.GetSourceImageObject();
    const auto copy = transform ? MakeOVRefOfObject<DecodeBarcodeObject>(source, &barcode, transform.get(), regionImage)
                                : MakeOVRefOfObject<DecodeBarcodeObject>(barcode);
    // Several zones can lie in one barcode, and each would add another copy without this test. It
    // has to follow the transform, because IsSameBarcode compares vertices in the coordinates of
    // this region.
    const std::vector<OVRef<OVRegionObject>> results = output.GetSectionResults(OST_DECODING);
    const bool isKnown = std::any_of(results.begin(), results.end(), [&copy](const OVRef<OVRegionObject>& result) {
        return IsSameBarcode(result, *copy);
    });
    if (isKnown) return;
    // The verdict of another task says nothing about this one, so the flag is reset before the
    // copy is measured by this task's settings.
    copy->isValidated = false;
    copy->SetTargetROIDefName(output.GetTargetROIDefName());
    if (ValidateDecodedBarcode(*copy, GetBarcodeTask()) != VA_REFUSED) output.PushBackSectionResult(OST_DECODING, copy);
}

// The tree's data for the region goes even when the source image has no phase cache any more.
// Otherwise the section's cached data is cleared next, and the region leaves the graph's list of
// those in process last.
void BarcodeDecodeSectionProcesser::ClearDecodeSectionCache(const OVRef<OVRegionObject>& region,
                                                            const std::vector<OVRef<OVRegionObject>>& elements) {
    const std::string& sourceId = region->GetSourceImageObject()->GetHashID();
    GetTree()->RemoveData(sourceId, region->GetRegionHashId());
    const OVRef<SourceImagePhaseCache> phaseCache =
        SourceImagePhaseCache::GetFromCachePool(sourceId, *GetTree()->GetDataManagerPool());
    if (!phaseCache) return;
    SectionDependencyGraph& graph = phaseCache->GetSectionDependencyGraph();
    ClearCacheAfterSection(graph, region, elements);
    graph.RemoveProcessingRegion(GetTree()->GetSectionKey(), region);
}

}  // namespace orvane::lvx
