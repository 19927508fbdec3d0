/*
 * Ties the deblur loop into the parameter tree and gives access to the one barcode it may yield.
 * The node turns its modes, tag and specification names into a hash when it is built, and CalcData
 * later fills a unit with the request, the modes and the localized barcode. The processor holds at
 * most one barcode, and the wrapper's indexed methods show it as a list of zero or one elements.
 */
#include "main/lvx_main/entry/deblur_modes_node.h"

#include "pipeline/decoded_barcode.h"
#include "pipeline/step_unit.h"
#include "platform/base/errorcodes.h"
#include "platform/base/hash.h"
#include "settings/format_specification.h"

namespace orvane::lvx {
namespace {

// Goes into the hash of a node without modes as well as into each unit, so another level also
// gives such a node another hash.
constexpr int kDeblurLevel = 9;

// Joins the hashes in list order before hashing again, so the same modes in another order count as
// another setting.
std::string HashOfModes(std::vector<DeblurModeSetting>& modes) {
    std::string hashes;
    for (DeblurModeSetting& mode : modes) hashes += CalcModeHash(mode);
    return OVHashAlgorithm::GenerateHash(hashes);
}

}  // namespace

// The modes and the request are copied, but the pointers within the request are only borrowed: the
// specifications and the task setting have to outlive the node.
PN_DeblurModes::PN_DeblurModes(OVParameterTree* tree, PN_ScaleBarcodeImage* parent,
                               const std::vector<DeblurModeSetting>& modes, const ZoneDecodingRequest& request,
                               const std::string& tag)
    : OVDelayObj(IRUT_DECODED_BARCODES, tree, parent), deblurModes(modes), request(request) {
    std::string names;
    // The names become part of the hash, which keeps apart nodes that differ only in their
    // specifications. A null list adds nothing.
    if (request.formatSpecifications) {
        for (const LVX_BarcodeFormatSpecification* specification : *request.formatSpecifications) {
            names += specification->GetName();
        }
    }
    SetTag(tag);
    // Without modes and with the tag "T", the hash of "DeblurLevel_9T" is taken and the names
    // follow it unhashed.
    SetSingleModeHash(deblurModes.empty()
                          ? OVHashAlgorithm::GenerateHash("DeblurLevel_" + std::to_string(kDeblurLevel) + tag) + names
                          : "DeblurModes_" + HashOfModes(deblurModes) + tag + names);
    CommonFillAllHashId();
}

OVRef<DW_Base> PN_DeblurModes::CalcData(const std::string& hashId, OVRegionObject* region, void*) {
    auto* localizedBarcode = dynamic_cast<LocalizedBarcodeObject*>(region);
    if (!GetParentNode() || !localizedBarcode) return nullptr;
    const auto unit = MakeStepUnit<DW_DeblurModes>(hashId, region);
    // Only formats that are both requested and still open for this zone remain: 0b0110 and 0b0011
    // leave 0b0010.
    unit->formats = request.formatIds & localizedBarcode->remainingFormats;
    unit->returnZoneClarity = request.returnZoneClarity;
    unit->deblurLevel = kDeblurLevel;
    unit->maxThreads = request.maxThreads;
    unit->formatSpecifications = request.formatSpecifications;
    // Points to the node's own list, so the unit may use it only while the node exists.
    unit->deblurModes = &deblurModes;
    unit->taskSetting = request.taskSetting;
    // The cast is unchecked and rests on the constructor, which accepts no other kind of parent.
    unit->parentNode = static_cast<PN_ScaleBarcodeImage*>(GetParentNode());
    unit->localizedBarcode = localizedBarcode;
    unit->codeAreaInfo = MakeOVRefOfObject<LVXCodeAreaInfo>(
        localizedBarcode->GetLocatedImage(), localizedBarcode->CopyCodeArea(), nullptr, nullptr, nullptr);
    unit->locatedTransform = localizedBarcode->GetLocatedTransform();
    // Shares the zone's own record, so a change made through the unit is seen by later units of
    // the same zone.
    unit->locBinTried = &localizedBarcode->locBinTried;
    return unit;
}

void PN_DeblurModes::SetRequiredData(OVRegionObject* region, void* extra, DW_Base* wrapper) {
    ParameterNodeBase::SetRequiredData(region, extra, wrapper);
}

// The copy gets its own barcode object, so replacing or changing the barcode of one processor
// doesn't touch the other.
DP_DeblurModes::DP_DeblurModes(const DP_DeblurModes& other)
    : DP_Template(other), image(other.image), stopCount(other.stopCount) {
    const auto source = const_cast<DP_DeblurModes&>(other).GetEntityData(false);
    if (source) SetEntityData(MakeOVRefOfObject<DecodeBarcodeObject>(*source));
}

DP_DeblurModes::~DP_DeblurModes() = default;

// Stores a copy of the element, placed at its location as mapped by the matrix. Both checks come
// before anything is stored, so a failed call leaves the present barcode as it was. The cast also
// turns a null element, or one of another class, into EC_NULL_ARGUMENT.
int DP_DeblurModes::SetDecodedBarcode(const intermediate_results::CDecodedBarcodeElement* element,
                                      const double matrix[9]) {
    const auto* source = dynamic_cast<const DecodeBarcodeObject*>(element);
    if (!source) return EC_NULL_ARGUMENT;
    OV_Quad quad;
    if (!ConvertInputQuadrilateralToOVQuad(source->GetLocation(), matrix, quad)) return EC_QUADRILATERAL_INVALID;

    // The processor's own image goes first; the whole source image stands in when there is none.
    OVRef<OVMatrix> regionImage = image;
    if (!regionImage && GetSourceImageObject()) regionImage = GetSourceImageObject()->GetImageData();
    const auto barcode = MakeOVRefOfObject<DecodeBarcodeObject>(*source);
    barcode->InitOVRegionObject(
        MakeOVRefOfObject<OVRegionImageInfo>(regionImage, GetValueOfTransMatFromOriginalImage()), quad);
    SetEntityData(barcode);
    return EC_OK;
}

// The copy is retained before it is handed out, so the caller holds a reference and has to give it
// back with Release.
CIntermediateResultUnit* DW_DeblurModes::Clone() const { return (new DW_DeblurModes(*this))->Retain(); }
CIntermediateResultUnit* DW_DeblurModes::Retain() { return RetainCache(); }
void DW_DeblurModes::Release() { ReleaseCache(); }
int DW_DeblurModes::Replace(CIntermediateResultUnit* unit) { return ReplaceDataInjectToNode(unit); }

int DW_DeblurModes::GetCount() const { return mProcessor && mProcessor->GetEntityData(false) ? 1 : 0; }

// The pointer carries no reference of its own, so it's good only as long as the barcode is held
// elsewhere, normally by the processor.
const intermediate_results::CDecodedBarcodeElement* DW_DeblurModes::GetDecodedBarcode(int index) const {
    return index == 0 && mProcessor ? mProcessor->GetEntityData(false).get() : nullptr;
}

const intermediate_results::CDecodedBarcodeElement* DW_DeblurModes::operator[](int index) const {
    return GetDecodedBarcode(index);
}

void DW_DeblurModes::RemoveAllDecodedBarcodes() {
    if (mProcessor) mProcessor->SetEntityData(nullptr);
}

int DW_DeblurModes::SetDecodedBarcode(const intermediate_results::CDecodedBarcodeElement* element,
                                      const double matrix[9]) {
    return mProcessor ? mProcessor->SetDecodedBarcode(element, matrix) : EC_OK;
}

// Index 0 succeeds even when no barcode is held; other indices are refused.
int DW_DeblurModes::RemoveDecodedBarcode(int index) {
    if (index != 0) return EC_INDEX_INVALID;
    RemoveAllDecodedBarcodes();
    return EC_OK;
}

}  // namespace orvane::lvx
