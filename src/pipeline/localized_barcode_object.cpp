#include "pipeline/localized_barcode_object.h"

#include "main/lvx_main/entry/barcode_elements.h"
#include "pipeline/code_area_transform.h"
#include "pipeline/region_comparison.h"
#include "platform/base/hash.h"
#include "platform/base/mathutils.h"
#include "settings/barcode_format.h"

namespace orvane::lvx {
namespace {

constexpr int kLocalizedBarcodeRegion = 1;

struct FormatsName {
    uint64_t formats;
    const char* name;
};
// Names for people; those of the settings are in settings/barcode_format.cpp.
constexpr FormatsName kFormatsNames[] = {
    {BF_NONE, "No Barcode Format"},
    {BF_CODE_39, "CODE_39"},
    {BF_CODE_128, "CODE_128"},
    {BF_CODE_93, "CODE_93"},
    {BF_CODABAR, "CODABAR"},
    {BF_ITF, "ITF"},
    {BF_EAN_13, "EAN_13"},
    {BF_EAN_8, "EAN_8"},
    {BF_UPC_A, "UPC_A"},
    {BF_UPC_E, "UPC_E"},
    {BF_INDUSTRIAL_25, "INDUSTRIAL_25"},
    {BF_CODE_39_EXTENDED, "CODE_39_EXTENDED"},
    {BF_GS1_DATABAR_OMNIDIRECTIONAL, "GS1 Databar Omnidirectional"},
    {BF_GS1_DATABAR_TRUNCATED, "GS1 Databar Truncated"},
    {BF_GS1_DATABAR_STACKED, "GS1 Databar Stacked"},
    {BF_GS1_DATABAR_STACKED_OMNIDIRECTIONAL, "GS1 Databar Stacked Omnidirectional"},
    {BF_GS1_DATABAR_EXPANDED, "GS1 Databar Expanded"},
    {BF_GS1_DATABAR_EXPANDED_STACKED, "GS1 Databar ExpandedStacked"},
    {BF_GS1_DATABAR_LIMITED, "GS1 Databar Limited"},
    {BF_GS1_DATABAR, "GS1 Databar"},
    {BF_PATCHCODE, "PatchCode"},
    {BF_MICRO_PDF417, "Micro PDF417"},
    {BF_MSI_CODE, "MSICode"},
    {BF_CODE_11, "CODE_11"},
    {BF_ONED, "OneD"},
    {BF_ONED | BF_GS1_DATABAR, "OneD,GS1 Databar"},
    {BF_TWO_DIGIT_ADD_ON, "TWO_DIGIT_ADD_ON"},
    {BF_FIVE_DIGIT_ADD_ON, "FIVE_DIGIT_ADD_ON"},
    {BF_CODE_32, "CODE_32"},
    {BF_PDF417, "PDF417"},
    {BF_QR_CODE, "QR_CODE"},
    {BF_DATAMATRIX, "DATAMATRIX"},
    {BF_AZTEC, "AZTEC"},
    {BF_MAXICODE, "Maxicode"},
    {BF_MICRO_QR, "Micro QR"},
    {BF_GS1_COMPOSITE, "GS1 Composite Code"},
    {BF_DEFAULT, "Default Barcode Format"},
    {BF_NONSTANDARD_BARCODE, "Nonstandard barcode"},
    {BF_DOTCODE, "DotCode"},
    {BF_PHARMACODE_ONE_TRACK, "PHARMACODE_ONE_TRACK"},
    {BF_PHARMACODE_TWO_TRACK, "PHARMACODE_TWO_TRACK"},
    {BF_PHARMACODE, "PHARMACODE"},
    {BF_MATRIX_25, "MATRIX_25"},
    {BF_USPSINTELLIGENTMAIL, "USPS Intelligent Mail"},
    {BF_POSTNET, "Postnet"},
    {BF_PLANET, "Planet"},
    {BF_AUSTRALIANPOST, "Australian Post"},
    {BF_RM4SCC, "Royal Mail 4-State Customer Barcode"},
    {BF_KIX, "KIX"},
    {BF_POSTALCODE, "Postal Code"},
    {BF_ALL, "All Supported Code"},
};

uint64_t PublicFormatsOf(const LVX_CodeArea& area) {
    uint64_t formats = 0;
    GroupMaskToPublicFormats(area.formats, &formats);
    return formats;
}

// A zone that was located in an image of the region, in coordinates of the region.
OVRef<LVX_CodeArea> MapFromLocatedImage(const LVX_CodeArea& area, const OVRef<OVMatrix>& regionToImage) {
    if (!regionToImage) return area.Clone();
    OVMatrix imageToRegion(*regionToImage);
    const OVRef<LVX_CodeArea> mapped =
        imageToRegion.Invert() ? TransformCodeAreaToImage(area, &imageToRegion) : nullptr;
    return mapped ? mapped : area.Clone();
}

}  // namespace

LocalizedBarcodeObject::LocalizedBarcodeObject(const LVX_CodeArea& area, uint64_t remainingFormats,
                                               OVRef<OVRegionImageInfo> regionImageInfo,
                                               int grayscaleTransformationMode)
    : LVX_CodeArea(area),
      possibleFormats(PublicFormatsOf(area)),
      remainingFormats(remainingFormats),
      grayscaleTransformationMode(grayscaleTransformationMode) {
    InitOVRegionObject(regionImageInfo, *this);
    SetRegionType(kLocalizedBarcodeRegion);
    SetCRegionObjectElementPtr(this);
}

LocalizedBarcodeObject::LocalizedBarcodeObject(OVRef<OVSourceImageObject> sourceImageObject, uint64_t remainingFormats,
                                               const LVX_CodeArea& area, OVRef<OVMatrix> locatedImage,
                                               OVRef<OVMatrix> transform, std::vector<ImageSourceSet>* imageSourceSets,
                                               int grayscaleTransformationMode,
                                               OVRef<OVRegionImageInfo> regionImageInfo,
                                               const OV_GrayscaleEnhancementModeSetting* grayscaleEnhancementSetting,
                                               const OV_BinarizationModeSetting* binarizationSetting)
    : LocalizedBarcodeObject(*MapFromLocatedImage(area, transform), remainingFormats, regionImageInfo,
                             grayscaleTransformationMode) {
    SetSourceImageObject(sourceImageObject);
    this->locatedImage = locatedImage;
    locatedTransform = transform;
    inLocatedCoordinates = !transform;
    this->imageSourceSets = imageSourceSets;
    this->grayscaleEnhancementSetting = grayscaleEnhancementSetting;
    this->binarizationSetting = binarizationSetting;
}

LocalizedBarcodeObject::LocalizedBarcodeObject(const LocalizedBarcodeObject& other)
    : CLocalizedBarcodeElement(other),
      LVX_CodeArea(other),
      locatedImage(other.locatedImage),
      locatedTransform(other.locatedTransform),
      dpmBinaryImage(other.dpmBinaryImage),
      dpmGrayImage(other.dpmGrayImage),
      inLocatedCoordinates(other.inLocatedCoordinates),
      duplicateState(other.duplicateState),
      text(other.text),
      possibleFormats(other.possibleFormats),
      remainingFormats(other.remainingFormats),
      confidence(other.confidence),
      locBinTried(other.locBinTried),
      grayscaleEnhancementSetting(other.grayscaleEnhancementSetting),
      binarizationSetting(other.binarizationSetting),
      imageSourceSets(other.imageSourceSets),
      grayscaleTransformationMode(other.grayscaleTransformationMode) {
    SetCRegionObjectElementPtr(this);
}

LocalizedBarcodeObject::~LocalizedBarcodeObject() = default;

CQuadrilateral LocalizedBarcodeObject::GetLocation() const { return ConvertToQuadrilateral(); }

const orvane::intermediate_results::CRegionObjectElement* LocalizedBarcodeObject::GetReferencedElement() const {
    return ConvertReferenceRegionToElement();
}

orvane::intermediate_results::CRegionObjectElement* LocalizedBarcodeObject::Clone() const {
    return (new LocalizedBarcodeObject(*this))->RetainCache();
}

orvane::intermediate_results::CRegionObjectElement* LocalizedBarcodeObject::RetainCache() {
    return OVRegionObject::RetainCache();
}

void LocalizedBarcodeObject::ReleaseCache() { OVRegionObject::ReleaseCache(); }

const CImageData* LocalizedBarcodeObject::GetImageData() const {
    const OVRef<OVRegionImageInfo> info = GetRegionImageInfo();
    return info ? info->GetImage().get() : nullptr;
}

const char* LocalizedBarcodeObject::GetPossibleFormatsString() const {
    for (const FormatsName& entry : kFormatsNames) {
        if (entry.formats == possibleFormats) return entry.name;
    }
    return "Unknown";
}

int LocalizedBarcodeObject::GetModuleSize() const { return MathUtils::round(moduleSize); }

int LocalizedBarcodeObject::GetConfidence() const {
    if (confidence != -1) return confidence;
    BarcodeFormatContainer possibleGroups;
    PublicFormatsToGroupMask(possibleFormats, possibleGroups);
    int sum = 0, count = 0;
    for (uint32_t group = BFG_LINEAR; group <= BFG_DOTCODE; group <<= 1) {
        if (!possibleGroups.HasAnyFormat(group)) continue;
        sum += static_cast<int8_t>(formats.GetConfidence(group));
        ++count;
    }
    confidence = count > 0 ? sum / count : 0;
    return confidence;
}

unsigned int LocalizedBarcodeObject::SetPossibleFormats(unsigned long long formats) {
    possibleFormats = formats;
    return PublicFormatsToGroupMask(formats, this->formats);
}

int LocalizedBarcodeObject::SetLocation(const CQuadrilateral& location) {
    const int code = SetLocationWithQuadrilateral(location);
    if (code == 0) processedBy.clear();
    return code;
}

OVRef<LVX_CodeArea> LocalizedBarcodeObject::CopyCodeArea() const {
    return inLocatedCoordinates ? LVX_CodeArea::Clone() : TransformCodeAreaToImage(*this, locatedTransform.get());
}

int LocalizedBarcodeObject::CheckDuplicateStatusWithRegionObject(const OVRegionObject& other, void* /*extra*/) {
    return CompareRegionsOfOnePlace(*this, other);
}

// Zones of one place with different formats are decoded apart, so their data must not be shared.
void LocalizedBarcodeObject::CalcRegionHashId() {
    const OVRef<OVRegionImageInfo> info = GetRegionImageInfo();
    const std::string place = OVHashAlgorithm::GenerateHash((info ? info->GetHashID() : std::string()) + CalcHashID());
    SetRegionHashId(OVHashAlgorithm::GenerateHash(place + std::to_string(formats.groups)));
}

intermediate_results::CLocalizedBarcodeElement* CBarcodeReaderModule::CreateLocalizedBarcodeElement() {
    constexpr int kOriginalGrayscale = 2;
    auto* object = new LocalizedBarcodeObject(LVX_CodeArea(0, 0), 0, nullptr, kOriginalGrayscale);
    object->RetainCache();
    return object;
}

}  // namespace orvane::lvx
