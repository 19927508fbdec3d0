/*
 * Wraps a located barcode zone as a region object that applications can read. Construction brings
 * the zone from the image it was located in to the coordinates of the region, and CopyCodeArea
 * leads back over the same stored transform. Group masks are used inside and public format masks
 * outside, so the constructor and SetPossibleFormats translate between the two. Confidence is
 * worked out on first request and then kept. Objects handed out by Clone and
 * CreateLocalizedBarcodeElement already carry a reference for the caller.
 */
#include "pipeline/localized_barcode_object.h"

#include "main/lvx_main/entry/public/barcode_elements.h"
#include "pipeline/code_area_transform.h"
#include "pipeline/region_comparison.h"
#include "platform/base/barcode_format_names.h"
#include "platform/base/hash.h"
#include "platform/base/mathutils.h"
#include "settings/barcode_format.h"

namespace orvane::lvx {
namespace {

constexpr int kLocalizedBarcodeRegion = 1;

uint64_t PublicFormatsOf(const LVX_CodeArea& area) {
    uint64_t formats = 0;
    GroupMaskToPublicFormats(area.formats, &formats);
    return formats;
}

// A zone that was located in an image of the region, in coordinates of the region.
OVRef<LVX_CodeArea> MapFromLocatedImage(const LVX_CodeArea& area, const OVRef<OVMatrix>& regionToImage) {
    if (!regionToImage) return area.Clone();
    // Inverted in a local matrix, since the transform from region to image is still needed by
    // CopyCodeArea.
    OVMatrix imageToRegion(*regionToImage);
    const OVRef<LVX_CodeArea> mapped =
        imageToRegion.Invert() ? TransformCodeAreaToImage(area, &imageToRegion) : nullptr;
    // The constructor dereferences the result, so a failed inversion or mapping yields an unmapped
    // copy and not null.
    return mapped ? mapped : area.Clone();
}

}  // namespace

LocalizedBarcodeObject::LocalizedBarcodeObject(const LVX_CodeArea& area, uint64_t remainingFormats,
                                               OVRef<OVRegionImageInfo> regionImageInfo,
                                               int grayscaleTransformationMode)
    : LVX_CodeArea(area) {
    possibleFormats = PublicFormatsOf(area);
    this->remainingFormats = remainingFormats;
    this->grayscaleTransformationMode = grayscaleTransformationMode;
    InitOVRegionObject(regionImageInfo, *this);
    SetRegionType(kLocalizedBarcodeRegion);
    SetCRegionObjectElementPtr(this);
}

LocalizedBarcodeObject::LocalizedBarcodeObject(const LVX_CodeArea& area, uint64_t remainingFormats,
                                               const LocatingImage& image, OVRef<OVRegionImageInfo> regionImageInfo,
                                               OVRef<OVSourceImageObject> sourceImageObject)
    : LocalizedBarcodeObject(*MapFromLocatedImage(area, image.locatedTransform), remainingFormats, regionImageInfo,
                             image.grayscaleTransformationMode) {
    SetSourceImageObject(sourceImageObject);
    static_cast<LocatingImage&>(*this) = image;
    // Without a transform the region and the located image share their coordinates, and
    // CopyCodeArea can do with a plain copy.
    inLocatedCoordinates = !locatedTransform;
}

LocalizedBarcodeObject::LocalizedBarcodeObject(const LocalizedBarcodeObject& other)
    : CLocalizedBarcodeElement(other), LVX_CodeArea(other), LocalizedBarcodeData(other) {
    // Set again here, so that the pointer names the copy and not the object it was copied from.
    SetCRegionObjectElementPtr(this);
}

LocalizedBarcodeObject::~LocalizedBarcodeObject() = default;

CQuadrilateral LocalizedBarcodeObject::GetLocation() const { return ConvertToQuadrilateral(); }

const orvane::intermediate_results::CRegionObjectElement* LocalizedBarcodeObject::GetReferencedElement() const {
    return ConvertReferenceRegionToElement();
}

orvane::intermediate_results::CRegionObjectElement* LocalizedBarcodeObject::Clone() const {
    // The new object is returned with a reference taken for the caller, who gives it back with
    // ReleaseCache.
    return (new LocalizedBarcodeObject(*this))->RetainCache();
}

orvane::intermediate_results::CRegionObjectElement* LocalizedBarcodeObject::RetainCache() {
    return OVRegionObject::RetainCache();
}

void LocalizedBarcodeObject::ReleaseCache() { OVRegionObject::ReleaseCache(); }

const CImageData* LocalizedBarcodeObject::GetImageData() const {
    const OVRef<OVRegionImageInfo> info = GetRegionImageInfo();
    // The caller gets a plain pointer and no share in the image, so it must not outlive the
    // region's image info.
    return info ? info->GetImage().get() : nullptr;
}

const char* LocalizedBarcodeObject::GetPossibleFormatsString() const {
    for (const BarcodeFormatNames& names : kBarcodeFormatNames) {
        // The whole mask has to equal a table entry. A combination such as 0x3, which has no entry
        // with a readable name, ends as "Unknown" and is not put together from its parts.
        if (names.formats == possibleFormats && names.forPeople) return names.forPeople;
    }
    return "Unknown";
}

int LocalizedBarcodeObject::GetModuleSize() const { return MathUtils::round(moduleSize); }

int LocalizedBarcodeObject::GetConfidence() const {
    // -1 stands for not computed yet. Once set, the value no longer follows changes to the formats
    // or to their confidences.
    if (confidence != -1) return confidence;
    BarcodeFormatContainer possibleGroups;
    PublicFormatsToGroupMask(possibleFormats, possibleGroups);
    int sum = 0, count = 0;
    for (const FormatGroup& entry : kFormatGroups) {
        if (!possibleGroups.HasAnyFormat(entry.group)) continue;
        // Read as a signed byte, so a stored 255 would count as -1.
        sum += static_cast<int8_t>(formats.GetConfidence(entry.group));
        ++count;
    }
    // An integer mean: groups with 80 and 60 give 140 / 2 = 70. Without a matching group the
    // answer is 0, which also avoids a division by zero.
    confidence = count > 0 ? sum / count : 0;
    return confidence;
}

unsigned int LocalizedBarcodeObject::SetPossibleFormats(unsigned long long formats) {
    // The parameter hides the member of the same name, hence this->formats below. The public mask
    // is kept as given, even for formats that have no group.
    possibleFormats = formats;
    return PublicFormatsToGroupMask(formats, this->formats);
}

int LocalizedBarcodeObject::SetLocation(const CQuadrilateral& location) {
    const int code = SetLocationWithQuadrilateral(location);
    // What was recorded for the old place does not hold for the new one. A refused location leaves
    // the record alone.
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
    // Hashes the image and the place first, then that hash together with the group mask. A region
    // without image info adds an empty string for the image.
    const std::string place = OVHashAlgorithm::GenerateHash((info ? info->GetHashID() : std::string()) + CalcHashID());
    SetRegionHashId(OVHashAlgorithm::GenerateHash(place + std::to_string(formats.groups)));
}

intermediate_results::CLocalizedBarcodeElement* CBarcodeReaderModule::CreateLocalizedBarcodeElement() {
    constexpr int kOriginalGreyscale = 2;
    auto* object = new LocalizedBarcodeObject(LVX_CodeArea(0, 0), 0, nullptr, kOriginalGreyscale);
    // Taken for the application, which ends its use with ReleaseCache.
    object->RetainCache();
    return object;
}

}  // namespace orvane::lvx
