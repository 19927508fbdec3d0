/*
 * Turns the candidate zones of the parent step into a list of localized barcodes. CalcEntityData
 * takes over the parent's geometry, chooses the helper images, has the boundary search judge the
 * zones and wraps its accepted and low-confidence units. AddElement is the other way in: it adds a
 * barcode supplied by the caller and sets up the same geometry if there is no list yet. Both
 * inherit the parent's transform before they call EnsureZoneTransform or tie a location to
 * zoneImage.
 */
#include "localization/steps/typed_zones_processor.h"

#include "localization/reading/immediate_decoding.h"
#include "localization/steps/boundary_search.h"
#include "localization/steps/mode_helpers.h"
#include "pipeline/function_log.h"
#include "platform/base/errorcodes.h"
#include "platform/imaging/ov_transform.h"

namespace orvane::lvx {

DP_TypedBarcodeZones::DP_TypedBarcodeZones(const OVRef<DP_CandidateBarcodeZones>& parent, uint64_t formats,
                                           LVX_BarcodeReaderTaskSetting* taskSetting)
    : DP_ListStep(parent) {
    SetTypeName("DP_TypedBarcodeZones");
    formatIds = formats;
    this->taskSetting = taskSetting;
}

DP_TypedBarcodeZones::DP_TypedBarcodeZones(const DP_TypedBarcodeZones& other)
    : DP_ListStep(other),
      DP_BarcodeLocaterBase(other),
      sourceImage(other.sourceImage),
      colourStep(other.colourStep),
      grayStep(other.grayStep),
      transformedGrayStep(other.transformedGrayStep),
      binaryStep(other.binaryStep),
      textureDetectStep(other.textureDetectStep),
      textRemovedStep(other.textRemovedStep),
      zoneImage(other.zoneImage) {
    // Inherited, so it can't stand in the initializer list. The steps and images are shared with
    // the source; the barcodes are cloned, and empty entries are left out.
    decoderRecord = other.decoderRecord;
    const OVRef<List> source = const_cast<DP_TypedBarcodeZones&>(other).GetEntityData(false);
    if (!source) return;
    const auto barcodes = MakeOVRefOfObject<List>();
    for (const OVRef<LocalizedBarcodeObject>& barcode : *source) {
        if (barcode) barcodes->push_back(MakeOVRefOfObject<LocalizedBarcodeObject>(*barcode));
    }
    SetEntityData(barcodes);
}

DP_TypedBarcodeZones::~DP_TypedBarcodeZones() = default;

void DP_TypedBarcodeZones::ReleaseInputs() {
    const std::lock_guard lock(mParentLock);
    DP_ListStep::ReleaseInputs();
    textRemovedStep.Reset();
}

// Without a decoder record there is nothing to compare with, and the area counts as outside.
bool DP_TypedBarcodeZones::IsOutsideDecodedBarcodes(LVX_CodeArea* area) {
    return !decoderRecord || IsOutsidePublishedBarcodes(*decoderRecord, *area);
}

// Set once: leads from the image of the grey step, or of the texture step when there is no grey
// one, through the section to this step's image. With neither step it stays unset.
void DP_TypedBarcodeZones::EnsureZoneTransform() {
    const DP_CommonBase* zoneStep = transformedGrayStep.get();
    if (!zoneStep) zoneStep = textureDetectStep.get();
    if (zoneTransform || !zoneStep) return;
    zoneTransform = zoneStep->GetTransformMatToSection();
    OVTransform::AddPrespectiveMatToOperateMat(*zoneTransform, *GetTransformMatFromSection());
}

void DP_TypedBarcodeZones::CalcEntityData() {
    const FunctionLog log(1, "DP_TypedBarcodeZones::CalcEntityData()");
    const OVRef<DP_CandidateBarcodeZones> parent = GetParentProcessor();
    if (!parent) return;
    InheritTransformMat(*parent);
    zoneImage = parent->zoneImage;
    const auto barcodes = MakeOVRefOfObject<List>();
    // Set before the zones are looked at, so the early return below leaves an empty list instead
    // of none.
    SetEntityData(barcodes);
    const OVRef<DP_CandidateBarcodeZones::List> zones = parent->GetEntityData(true);
    if (!zones || zones->empty()) return;

    if (textRemovedStep) {
        // A text filter without a result leaves contourImage as it was; the parent's contour step
        // isn't asked then.
        const OVRef<ContourImgAndTextFilter> filtered = textRemovedStep->GetEntityData(true);
        if (filtered) contourImage = filtered->GetContourImgBeforeTextErased();
    } else if (parent->contourStep) {
        contourImage = parent->contourStep->GetEntityData(true);
    }
    EnsureZoneTransform();

    // Held here because the search images take only a raw pointer to it.
    const OVRef<OVMatrix> sectionTransform = parent->GetTransformMatFromSection();
    const BoundarySearchImages images{decoderRecord ? decoderRecord->textureRemovedBinaryImage : nullptr,
                                      transformedGrayStep ? transformedGrayStep->GetEntityData(false) : nullptr,
                                      sectionTransform.get(), GetLocalizationModels(*parent)};
    CodeAreaUnits accepted, lowConfidence;
    FindBoundaryBySuspectedArea(*this, *zones, images, accepted, lowConfidence);
    // The candidates leave the parent once judged, whether they passed or not.
    parent->RemoveAllItems();

    const auto info = MakeOVRefOfObject<OVRegionImageInfo>(zoneImage, GetValueOfTransMatFromOriginalImage());
    const int greyscaleMode = decoderRecord ? decoderRecord->grayscaleTransformationMode : 0;
    for (const CodeAreaUnits* units : {&accepted, &lowConfidence}) {
        for (const OVRef<LVXCodeAreaUnit>& unit : *units) {
            barcodes->push_back(MakeOVRefOfObject<LocalizedBarcodeObject>(*unit->codeArea, GetRemainingFormats(*this),
                                                                          info, greyscaleMode));
        }
    }
}

// Needs a parent that has a zone list. The list made here stays, empty, even if the element is
// then rejected.
int DP_TypedBarcodeZones::AddElement(const intermediate_results::CLocalizedBarcodeElement* element,
                                     const double matrix[9]) {
    if (!GetEntityData(false)) {
        const OVRef<DP_CandidateBarcodeZones> parent = GetParentProcessor();
        if (!parent || !parent->GetEntityData(true)) return EC_NULL_ARGUMENT;
        InheritTransformMat(*parent);
        zoneImage = parent->zoneImage;
        EnsureZoneTransform();
        SetEntityData(MakeOVRefOfObject<List>());
    }
    OVRef<LocalizedBarcodeObject> object;
    const int code = MakeObjectFromElement(object, element, matrix);
    if (code == EC_OK) AppendItem(object);
    return code;
}

int DP_TypedBarcodeZones::MakeObjectFromElement(OVRef<LocalizedBarcodeObject>& result,
                                                const intermediate_results::CLocalizedBarcodeElement* element,
                                                const double matrix[9]) {
    // The cast also yields null for a null element, so both cases end in the same error.
    const auto* source = dynamic_cast<const LocalizedBarcodeObject*>(element);
    if (!source) return EC_NULL_ARGUMENT;
    OV_Quad quad;
    if (!ConvertInputQuadrilateralToOVQuad(source->GetLocation(), matrix, quad)) return EC_QUADRILATERAL_INVALID;
    // The copy gets the converted corners as its location; the given element isn't changed.
    result = MakeOVRefOfObject<LocalizedBarcodeObject>(*source);
    result->InitOVRegionObject(MakeOVRefOfObject<OVRegionImageInfo>(zoneImage, GetValueOfTransMatFromOriginalImage()),
                               quad);
    return EC_OK;
}

}  // namespace orvane::lvx
