/*
 * Ties the search for barcode zones into the parameter tree, in two steps: candidate zones, then
 * typed zones that take the candidates as their parent. The nodes create units with their settings
 * and fill them with the wrappers of earlier steps, setting a flag once the needed inputs are
 * there. A unit's CreateData passes the processors behind those wrappers to a new processor of its
 * own and then lets the wrappers go. Counting, reading and editing of zones all work on that
 * processor and have an answer ready when there is none yet.
 */
#include "main/lvx_main/entry/zone_steps.h"

#include <json/json.h>

#include "localization/modes/localization_modes.h"
#include "pipeline/node_lookup.h"
#include "platform/base/errorcodes.h"
#include "platform/base/hash.h"

namespace orvane::lvx {
namespace {

// The wrapper as it is, without computing anything.
template <class PN>
auto GetExistingData(PN* node, OVRegionObject* region, void* extra) {
    using Data = decltype(node->GetData(region, extra, false));
    // A step that is not in the tree gives an empty wrapper, so callers test the result alone and
    // not the node as well.
    return node ? node->GetData(region, extra, false) : Data();
}

template <class DW>
auto ProcessorOf(const OVRef<DW>& wrapper) {
    using Processor = decltype(wrapper->GetData(false));
    // False takes the processor as it stands; an empty wrapper gives an empty processor reference.
    return wrapper ? wrapper->GetData(false) : Processor();
}

// One line of text for each zone.
template <class Processor>
Json::Value DescribeZones(Processor& processor) {
    // Starts as an array, so that no zones are written as an empty list and not as null.
    Json::Value areas(Json::arrayValue);
    for (int i = 0; i < processor.CountItems(); ++i) {
        if (const auto zone = processor.GetItem(i)) areas.append(zone->ToText());
    }
    return areas;
}

}  // namespace

int DW_CandidateBarcodeZones::GetCount() const { return mProcessor ? mProcessor->CountItems() : 0; }

// The zone is filled only after both checks, so a failing call leaves the caller's object
// unchanged. The area's format groups are translated to the public format bits on the way out.
int DW_CandidateBarcodeZones::GetCandidateBarcodeZone(int index, CCandidateBarcodeZone* zone) const {
    if (!zone) return EC_NULL_ARGUMENT;
    const OVRef<LVX_CodeArea> area = mProcessor ? mProcessor->GetItem(index) : nullptr;
    if (!area) return EC_INDEX_INVALID;
    uint64_t possibleFormats = 0;
    GroupMaskToPublicFormats(area->formats, &possibleFormats);
    zone->SetLocation(area->ConvertToQuadrilateral());
    zone->SetPossibleFormats(possibleFormats);
    return EC_OK;
}

void DW_CandidateBarcodeZones::RemoveAllCandidateBarcodeZones() {
    if (mProcessor) mProcessor->RemoveAllItems();
}

int DW_CandidateBarcodeZones::RemoveCandidateBarcodeZone(int index) {
    return mProcessor ? mProcessor->RemoveItem(index) : EC_INDEX_INVALID;
}

// Without a processor the zone is dropped and the code is still EC_OK, so that code alone doesn't
// show that a zone was stored.
int DW_CandidateBarcodeZones::AddCandidateBarcodeZone(const CCandidateBarcodeZone& zone, const double matrix[9]) {
    return mProcessor ? mProcessor->AddZone(zone, matrix) : EC_OK;
}

int DW_CandidateBarcodeZones::SetCandidateBarcodeZone(int index, const CCandidateBarcodeZone& zone,
                                                      const double matrix[9]) {
    const OVRef<LVX_CodeArea> area = mProcessor ? mProcessor->GetItem(index) : nullptr;
    if (!area) return EC_INDEX_INVALID;
    OV_Quad quad;
    // Converted before the area is touched, so an invalid location leaves the stored zone whole.
    if (!mProcessor->ConvertInputQuadrilateralToOVQuad(zone.GetLocation(), matrix, quad)) {
        return EC_QUADRILATERAL_INVALID;
    }
    area->SetVertices(quad.GetVertices());
    // The area object is changed in place, so the marks made for its old location have to go, or
    // they would count for the new one.
    area->processedBy.clear();
    PublicFormatsToGroupMask(zone.GetPossibleFormats(), area->formats);
    return EC_OK;
}

void DW_CandidateBarcodeZones::CopySettings(const DW_CandidateBarcodeZones& other) {
    // Copies a pointer only. The setting lies in the node that made the unit, so that node must
    // outlive both units.
    modeSetting = other.modeSetting;
    formatIds = other.formatIds;
}

// Computes the one input that the mode reads directly: a mode on contours asks for the contours
// here and not for the grey or binary images. A missing wrapper is passed over. It must run before
// CreateData, which drops these references.
void DW_CandidateBarcodeZones::PrepareInputData() {
    const auto compute = [](auto* wrapper) {
        if (wrapper) wrapper->GetData(true);
    };
    switch (FindLocalizationMode(modeSetting->GetMode()).input) {
        case ZoneInput::kNone:
            break;
        case ZoneInput::kEnhancedGrey:
            return compute(enhancedGrey.get());
        case ZoneInput::kBinaryImage:
            return compute(textureRemovedBinary.get());
        case ZoneInput::kContours:
            return compute(contours.get());
        case ZoneInput::kTextRemoved:
            return compute(textRemoved.get());
        case ZoneInput::kLineSegments:
            return compute(GetParentWrapper());
    }
}

void DW_CandidateBarcodeZones::CreateData() {
    DW_LineSegments* lineSegments = GetParentWrapper();
    // The parent may be missing, as only modes that read line segments are given one; the
    // processor then gets an empty reference.
    const OVRef<DP_ProcessLineSet> lineStep = lineSegments ? lineSegments->GetData(false) : nullptr;
    const auto processor = MakeOVRefOfObject<DP_CandidateBarcodeZones>(lineStep, modeSetting, formatIds, taskSetting);
    processor->contourStep = ProcessorOf(contours);
    processor->textFilterStep = ProcessorOf(textRemoved);
    processor->textureEnhanceStep = ProcessorOf(textureRemovedGrey);
    processor->grayEnhanceStep = ProcessorOf(enhancedGrey);
    processor->textureBinarizeStep = ProcessorOf(textureRemovedBinary);
    processor->binarizationSetting = binarizationSetting;
    // The exchange goes both ways: the record receives the size settings that the new processor
    // holds, and the processor takes its source image from the record.
    if (decoderRecord) {
        processor->decoderRecord = decoderRecord;
        decoderRecord->sizeSettings = processor->sizeSettings;
        processor->SetSourceImageObject(decoderRecord->sourceImageObject);
    }
    SetProcessor(processor);

    // The processor now holds what it needs. Dropping the wrappers ends this unit's hold on the
    // earlier results, so they can be freed once nobody else uses them.
    contours.Reset();
    textRemoved.Reset();
    textureRemovedGrey.Reset();
    enhancedGrey.Reset();
    textureRemovedBinary.Reset();
    binarizationSetting = nullptr;
}

void DW_CandidateBarcodeZones::UpdateLogJson() {
    // A unit without zones writes no log entry at all, not even its mode.
    if (GetCount() == 0) return;
    DW_Base::UpdateLogJson();
    DW_Base::UpdateLogJson("Mode", LocalizationModeSetting(*modeSetting).GetHashText());
    DW_Base::UpdateLogJson("BarcodeAreas", DescribeZones(*mProcessor));
    DW_Base::UpdateLogJson("path", "ToDo");  // log readers expect it
}

int DW_TypedBarcodeZones::GetCount() const { return mProcessor ? mProcessor->CountItems() : 0; }

// The pointer carries no reference of its own, so it shouldn't be kept across a removal or
// replacement of the item.
const intermediate_results::CLocalizedBarcodeElement* DW_TypedBarcodeZones::GetLocalizedBarcode(int index) const {
    return mProcessor ? mProcessor->GetItem(index).get() : nullptr;
}

const intermediate_results::CLocalizedBarcodeElement* DW_TypedBarcodeZones::operator[](int index) const {
    return GetLocalizedBarcode(index);
}

void DW_TypedBarcodeZones::RemoveAllLocalizedBarcodes() {
    if (mProcessor) mProcessor->RemoveAllItems();
}

int DW_TypedBarcodeZones::RemoveLocalizedBarcode(int index) {
    return mProcessor ? mProcessor->RemoveItem(index) : EC_INDEX_INVALID;
}

int DW_TypedBarcodeZones::AddLocalizedBarcode(const intermediate_results::CLocalizedBarcodeElement* element,
                                              const double matrix[9]) {
    return mProcessor ? mProcessor->AddElement(element, matrix) : EC_OK;
}

int DW_TypedBarcodeZones::SetLocalizedBarcode(int index, const intermediate_results::CLocalizedBarcodeElement* element,
                                              const double matrix[9]) {
    if (!mProcessor) return EC_OK;
    // The index is tested before the object is made, so a wrong index is reported even if the
    // element is invalid too.
    if (index < 0 || index >= GetCount()) return EC_INDEX_INVALID;
    OVRef<LocalizedBarcodeObject> object;
    // The old item is replaced only when the new object could be made; otherwise it stays and the
    // caller gets the reason.
    const int code = mProcessor->MakeObjectFromElement(object, element, matrix);
    return code == EC_OK ? mProcessor->ReplaceItem(index, object) : code;
}

void DW_TypedBarcodeZones::CopySettings(const DW_TypedBarcodeZones& other) {
    formatIds = other.formatIds;
    taskSetting = other.taskSetting;
}

void DW_TypedBarcodeZones::CreateData() {
    DW_CandidateBarcodeZones* candidates = GetParentWrapper();
    // Without candidates no processor is set, and the unit goes on reporting a count of 0.
    if (!candidates) return;
    const auto processor = MakeOVRefOfObject<DP_TypedBarcodeZones>(candidates->GetData(false), formatIds, taskSetting);
    processor->sourceImage = sourceImage;
    processor->colourStep = ProcessorOf(colour);
    processor->grayStep = ProcessorOf(grey);
    processor->transformedGrayStep = ProcessorOf(transformedGrey);
    processor->binaryStep = ProcessorOf(binary);
    processor->textureDetectStep = ProcessorOf(textureDetection);
    processor->textRemovedStep = ProcessorOf(textRemoved);
    processor->decoderRecord = decoderRecord;
    SetProcessor(processor);

    // As with the candidates, the inputs are held only until the processor has been made.
    colour.Reset();
    grey.Reset();
    transformedGrey.Reset();
    binary.Reset();
    textureDetection.Reset();
    textRemoved.Reset();
}

void DW_TypedBarcodeZones::UpdateLogJson() {
    if (GetCount() == 0) return;
    DW_Base::UpdateLogJson();
    DW_Base::UpdateLogJson("BarcodeAreas", DescribeZones(*mProcessor));
    DW_Base::UpdateLogJson("path", "ToDo");  // log readers expect it
}

PN_CandidateBarcodeZones::PN_CandidateBarcodeZones(OVParameterTree* tree, PN_LineSegments* parent,
                                                   const LocalizationModeSetting& modeSetting, uint64_t formatIds,
                                                   LVX_BarcodeReaderTaskSetting* taskSetting)
    : OVDelayObj(IRUT_CANDIDATE_BARCODE_ZONES, tree, parent),
      modeSetting(modeSetting),
      formatIds(formatIds),
      taskSetting(taskSetting) {
    // Mode and formats both enter the hash, so two nodes that look for different formats in the
    // same mode are told apart. The task setting does not enter it.
    SetSingleModeHash(CalcModeHash(this->modeSetting) + OVHashAlgorithm::GenerateHash(std::to_string(formatIds)));
    CommonFillAllHashId();
}

OVRef<DW_Base> PN_CandidateBarcodeZones::CalcData(const std::string& hashId, OVRegionObject* region, void* extra) {
    const auto unit = MakeStepUnit<DW_CandidateBarcodeZones>(hashId, region);
    unit->modeSetting = &modeSetting;
    unit->formatIds = formatIds;
    unit->taskSetting = taskSetting;
    // The cast can't check anything: extra must be null or point to an LVX_CodeAreaDecoder.
    unit->decoderRecord = static_cast<LVX_CodeAreaDecoder*>(extra);
    return unit;
}

// Without one of the inputs that the mode reads the step has no data.
void PN_CandidateBarcodeZones::SetRequiredData(OVRegionObject* region, void* extra, DW_Base* wrapper) {
    // The comparisons below rely on the order of the ZoneInput values: each value also needs the
    // inputs of the ones before it. A new value has to be placed with that in mind.
    const ZoneInput input = FindLocalizationMode(modeSetting.GetMode()).input;
    if (input == ZoneInput::kNone || wrapper->IsRequiredDataSet()) return;
    auto& unit = static_cast<DW_CandidateBarcodeZones&>(*wrapper);

    const auto* binaryNode = GetNode<PN_TextureRemovedBinaryImage>(this);
    unit.enhancedGrey = GetExistingData(GetNode<PN_EnhancedGrayscaleImage>(this), region, extra);
    // The binary node must be in the tree even for modes that read just the enhanced grey image,
    // since the binarization setting comes from it.
    if (!binaryNode || !unit.enhancedGrey) return;
    unit.binarizationSetting = binaryNode->GetBinarizationMode();

    // For kContours, both texture-removed images and the contours must be there. The text-removed
    // image is taken along if it exists, but its absence doesn't matter, and the line segments are
    // not looked at.
    if (input >= ZoneInput::kBinaryImage) {
        unit.textureRemovedGrey = GetExistingData(GetNode<PN_TextureRemovedGrayscaleImage>(this), region, extra);
        unit.textureRemovedBinary = GetExistingData(GetNode<PN_TextureRemovedBinaryImage>(this), region, extra);
        if (!unit.textureRemovedGrey || !unit.textureRemovedBinary) return;
        unit.contours = GetExistingData(GetNode<PN_Contours>(this), region, extra);
        // A mode on the binary image goes on without contours; only modes from kContours upwards
        // give up here.
        if (!unit.contours && input >= ZoneInput::kContours) return;
        unit.textRemoved = GetExistingData(GetNode<PN_TextRemovedBinaryImage>(this), region, extra);
        if (!unit.textRemoved && input >= ZoneInput::kTextRemoved) return;
    }
    if (input >= ZoneInput::kLineSegments) {
        const auto lineSegments = GetExistingData(static_cast<PN_LineSegments*>(GetParentNode()), region, extra);
        if (!lineSegments) return;
        unit.SetParentWrapper(lineSegments);
    }
    // Set at the very end, so each early return above leaves the unit marked as incomplete.
    unit.SetRequiredDataFlag();
}

// Has the earlier steps compute, in the order in which they build on each other, and stops as soon
// as the mode needs no more or the source image asks to end.
void PN_CandidateBarcodeZones::PrepareParentData(OVRegionObject* region, void* extra) {
    const ZoneInput input = FindLocalizationMode(modeSetting.GetMode()).input;
    const OVRef<OVSourceImageObject> source = region ? region->GetSourceImageObject() : nullptr;
    const auto mayGoOn = [&](ZoneInput needed, auto* node) {
        if (input < needed) return false;
        // A step missing from the tree doesn't end the chain; SetRequiredData decides later
        // whether the mode can do without it.
        if (!node) return true;
        node->GetData(region, extra, true);
        // Asked after each computed step, so an exit request skips the steps still to come. A
        // region without a source image can't ask for one.
        return !source || !source->IsCheckPointNeedExit(nullptr, 0);
    };
    // The && operators do the stopping. With kBinaryImage the first three calls compute and the
    // fourth returns false, so contours, text removal and line segments are left out.
    mayGoOn(ZoneInput::kEnhancedGrey, GetNode<PN_EnhancedGrayscaleImage>(this)) &&
        mayGoOn(ZoneInput::kBinaryImage, GetNode<PN_TextureRemovedGrayscaleImage>(this)) &&
        mayGoOn(ZoneInput::kBinaryImage, GetNode<PN_TextureRemovedBinaryImage>(this)) &&
        mayGoOn(ZoneInput::kContours, GetNode<PN_Contours>(this)) &&
        mayGoOn(ZoneInput::kTextRemoved, GetNode<PN_TextRemovedBinaryImage>(this)) &&
        mayGoOn(ZoneInput::kLineSegments, static_cast<PN_LineSegments*>(GetParentNode()));
}

PN_TypedBarcodeZones::PN_TypedBarcodeZones(OVParameterTree* tree, PN_CandidateBarcodeZones* parent, uint64_t formatIds,
                                           LVX_BarcodeReaderTaskSetting* taskSetting)
    : OVDelayObj(IRUT_LOCALIZED_BARCODES, tree, parent), formatIds(formatIds), taskSetting(taskSetting) {
    // Made from a fixed text, so neither the formats nor the task setting changes this node's own
    // part of the hash.
    SetSingleModeHash(OVHashAlgorithm::GenerateHash("TypedBarcodeZones"));
    CommonFillAllHashId();
}

OVRef<DW_Base> PN_TypedBarcodeZones::CalcData(const std::string& hashId, OVRegionObject* region, void* extra) {
    const auto unit = MakeStepUnit<DW_TypedBarcodeZones>(hashId, region);
    unit->formatIds = formatIds;
    unit->taskSetting = taskSetting;
    unit->decoderRecord = static_cast<LVX_CodeAreaDecoder*>(extra);
    return unit;
}

void PN_TypedBarcodeZones::SetRequiredData(OVRegionObject* region, void* extra, DW_Base* wrapper) {
    if (wrapper->IsRequiredDataSet()) return;
    auto* colourNode = GetNode<PN_ColourImage>(this);
    auto* greyNode = GetNode<PN_GrayscaleImage>(this);
    auto* transformedGreyNode = GetNode<PN_TransformedGrayscaleImage>(this);
    auto* textureNode = GetNode<PN_TextureDetectionResult>(this);
    auto* textRemovedNode = GetNode<PN_TextRemovedBinaryImage>(this);
    auto* binaryNode = GetNode<PN_BinaryImage>(this);
    // All six steps must be in the tree, though the data of each may still be empty; the
    // candidates are the only data that must exist.
    if (!colourNode || !greyNode || !transformedGreyNode || !textureNode || !textRemovedNode || !binaryNode) return;
    const auto candidates = GetExistingData(static_cast<PN_CandidateBarcodeZones*>(GetParentNode()), region, extra);
    if (!candidates) return;

    auto& unit = static_cast<DW_TypedBarcodeZones&>(*wrapper);
    // The region must not be null here. Without a source image the unit keeps its own sourceImage
    // as it was.
    if (const auto source = region->GetSourceImageObject()) unit.sourceImage = source->GetImageData();
    unit.colour = GetExistingData(colourNode, region, extra);
    unit.grey = GetExistingData(greyNode, region, extra);
    unit.transformedGrey = GetExistingData(transformedGreyNode, region, extra);
    unit.binary = GetExistingData(binaryNode, region, extra);
    unit.textureDetection = GetExistingData(textureNode, region, extra);
    unit.textRemoved = GetExistingData(textRemovedNode, region, extra);
    unit.SetParentWrapper(candidates);
    unit.SetRequiredDataFlag();
}

// True for a step behind an inverted picture that is not its parent's first child. With the
// children plain and inverted, steps behind the second are for light codes; an inverted picture
// that stands first or alone gives false, as does a node without such a picture.
bool IsForLightCodes(const ParameterNodeBase& node) {
    const auto* picture = GetNode<PN_TransformedGrayscaleImage>(&node);
    return picture && picture->GetGrayTransformationMode()->GetMode() == GTM_INVERTED &&
           picture->GetParentNode()->GetChildNodes().front() != picture;
}

}  // namespace orvane::lvx
