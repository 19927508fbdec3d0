#include "platform/imaging/steps/result_unit.h"

#include <algorithm>

#include "platform/imaging/regions/source_image_object.h"

namespace orvane {

namespace {

struct UnitTypeName {
    int type;
    const char* name;
};
constexpr UnitTypeName kUnitTypeNames[] = {
    {IRUT_COLOUR_IMAGE, "ColourImage"},
    {IRUT_SCALED_COLOUR_IMAGE, "ScaledColourImage"},
    {IRUT_GRAYSCALE_IMAGE, "GrayscaleImage"},
    {IRUT_TRANSFORMED_GRAYSCALE_IMAGE, "TransformedGrayscaleImage"},
    {IRUT_ENHANCED_GRAYSCALE_IMAGE, "EnhancedGrayscaleImage"},
    {IRUT_PREDETECTED_REGIONS, "PredetectedRegions"},
    {IRUT_BINARY_IMAGE, "BinaryImage"},
    {IRUT_TEXTURE_DETECTION_RESULT, "TextureDetectionResult"},
    {IRUT_TEXTURE_REMOVED_GRAYSCALE_IMAGE, "TextureRemovedGrayscaleImage"},
    {IRUT_TEXTURE_REMOVED_BINARY_IMAGE, "TextureRemovedBinaryImage"},
    {IRUT_CONTOURS, "Contours"},
    {IRUT_TEXT_REMOVED_BINARY_IMAGE, "TextRemovedBinaryImage"},
    {IRUT_SHORT_LINES, "ShortLines"},
    {IRUT_LINE_SEGMENTS, "LineSegments"},
    {IRUT_CANDIDATE_BARCODE_ZONES, "CandidateBarcodeZones"},
    {IRUT_LOCALIZED_BARCODES, "LocalizedBarcodes"},
    {IRUT_SCALED_BARCODE_IMAGE, "ScaledBarcodeImage"},
    {IRUT_DEFORMATION_RESISTED_BARCODE_IMAGE, "DeformationResistedBarcodeImage"},
    {IRUT_COMPLEMENTED_BARCODE_IMAGE, "ComplementedBarcodeImage"},
    {IRUT_DECODED_BARCODES, "DecodedBarcodes"},
};

}  // namespace

const char* GetUnitTypeName(int unitType) {
    for (const UnitTypeName& entry : kUnitTypeNames) {
        if (entry.type == unitType) return entry.name;
    }
    return "";
}

namespace intermediate_results {

CIntermediateResultUnit::CIntermediateResultUnit() : mTransforms(std::make_shared<UnitTransforms>()) {}

CIntermediateResultUnit::CIntermediateResultUnit(const CIntermediateResultUnit& other)
    : mHashId(other.mHashId),
      mSourceImageHashId(other.mSourceImageHashId),
      mSourceWidth(other.mSourceWidth),
      mSourceHeight(other.mSourceHeight),
      mTransforms(std::make_shared<UnitTransforms>(*other.mTransforms)) {}

CIntermediateResultUnit& CIntermediateResultUnit::operator=(const CIntermediateResultUnit& other) {
    mHashId = other.mHashId;
    mSourceImageHashId = other.mSourceImageHashId;
    mSourceWidth = other.mSourceWidth;
    mSourceHeight = other.mSourceHeight;
    *mTransforms = *other.mTransforms;
    return *this;
}

CIntermediateResultUnit::~CIntermediateResultUnit() = default;

void CIntermediateResultUnit::SetTransformMatrix(int type, const double matrix[9]) {
    if (!matrix) return;
    std::copy_n(matrix, 9, type == UTT_REGION_TO_DATA ? mTransforms->regionToData : mTransforms->sourceToData);
}

void CIntermediateResultUnit::GetTransformMatrix(int type, double matrix[9]) const {
    if (!matrix) return;
    std::copy_n(type == UTT_REGION_TO_DATA ? mTransforms->regionToData : mTransforms->sourceToData, 9, matrix);
}

}  // namespace intermediate_results

CIntermediateResultUnit* OVUnitBase::GetUnitFace() { return dynamic_cast<CIntermediateResultUnit*>(this); }

CIntermediateResultUnit* OVUnitBase::RetainCache() {
    retain();
    return GetUnitFace();
}

void OVUnitBase::ReleaseCache() { release(); }

void OVUnitBase::CopySourceInfoFromImage(const OVSourceImageObject* source) {
    CIntermediateResultUnit* face = GetUnitFace();
    if (!face || !source) return;
    face->mSourceImageHashId = source->GetHashID();
    if (const OVRef<OVMatrix> image = source->GetImageData()) {
        face->mSourceWidth = image->GetCols();
        face->mSourceHeight = image->GetRows();
    }
}

void OVUnitBase::CopyIntermediateResultUnit(const CIntermediateResultUnit* source) {
    CIntermediateResultUnit* face = GetUnitFace();
    if (face && source) *face = *source;
}

}  // namespace orvane
