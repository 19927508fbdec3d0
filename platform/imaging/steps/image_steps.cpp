#include "platform/imaging/steps/image_steps.h"

#include <algorithm>
#include <climits>
#include <cmath>

#include "platform/base/hash.h"
#include "platform/imaging/line_image_region.h"
#include "platform/imaging/ov_image_process.h"
#include "platform/imaging/ov_threshold.h"
#include "platform/imaging/ov_transform.h"
#include "platform/imaging/regions/region_object.h"
#include "platform/imaging/regions/source_image_object.h"
#include "platform/imaging/steps/parameter_tree.h"

namespace orvane {

template <class Entity, class DP_prev, class Settings>
void DP_ImageStep<Entity, DP_prev, Settings>::CalcEntityData() {
    const OVRef<DP_prev> parent = this->GetParentProcessor();
    if (!parent || !parent->GetEntityData(true)) return;
    this->InheritTransformMat(*parent);
    Compute(*parent);
}

void DP_ScaleColourImage::Compute(DP_ColourImage& parent) {
    const OVRef<OVMatrix> image = parent.GetEntityData(false);
    const double width = image->GetCols(), height = image->GetRows();
    double factor = OV_ImageProcess::CalcImageScaleFactor(mSettings.mode, image->GetCols(), image->GetRows());
    if (factor > 1) factor = std::clamp(std::sqrt(mSettings.imageDimension * 1e6 / (width * height)), 1.0, factor);

    auto scaled = MakeOVRefOfObject<OVMatrix>();
    const int interpolation = factor < 1 ? OVTransform::kArea : OVTransform::kLinear;
    if (factor == 1 || !OVTransform::Scale(*image, *scaled, factor, factor, interpolation)) {
        mEntity = image;
        return;
    }
    mEntity = scaled;
    mFactor = factor;
    OVTransform::AddScaleTimeToOperateMat(*GetTransformMatFromSection(), factor, factor);
}

void DP_ColourConvertImage::Compute(DP_ScaleColourImage& parent) {
    mEntity = OV_ImageProcess::ConversionToGrayImageByMode(mSettings.mode, parent.GetEntityData(false));
}

void DP_GrayTransformImage::Compute(DP_ColourConvertImage& parent) {
    mEntity = OV_ImageProcess::GrayscaleTransformedImageByMode(mSettings.mode, parent.GetEntityData(false));
}

void DP_EnhanceGrayImage::Compute(DP_GrayTransformImage& parent) {
    mEntity = OV_ImageProcess::PreprocessGrayImgByMode(mSettings.mode, parent.GetEntityData(false));
}

void DP_BinarizeImage::Compute(DP_EnhanceGrayImage& parent) {
    mGrayImage = parent.GetEntityData(false);
    mEntity = OV_ImageProcess::BinarizeImgByMode(mSettings.mode, *mGrayImage);
}

int DP_BinarizeImage::GetBlockSize() const {
    return OVThreshold::GetBlockSide(mSettings.mode.GetBlockSizeX(), mGrayImage ? mGrayImage->GetCols() : 0);
}

void DP_TextureDetectImage::Compute(DP_BinarizeImage& parent) {
    mEntity = MakeOVRefOfObject<TextureDetectionResult>();
    mEntity->enhancedGrayImage = parent.GetGrayImage();
    mEntity->binaryImage = parent.GetEntityData(false);
    mEntity->textureDetected = OV_ImageProcess::DetectTexture(*mEntity->binaryImage, mEntity->meanRunLength);
}

void DP_EnhanceTextureImage::Compute(DP_TextureDetectImage& parent) {
    mTexture = parent.GetEntityData(false);
    mEntity = mTexture->textureDetected
                  ? OV_ImageProcess::RemoveTexture(mTexture->enhancedGrayImage, mTexture->meanRunLength)
                  : mTexture->enhancedGrayImage;
}

void DP_BinarizeTextureImage::Compute(DP_EnhanceTextureImage& parent) {
    const OVRef<TextureDetectionResult> texture = parent.GetTextureResult();
    mEntity = texture->textureDetected
                  ? OV_ImageProcess::BinarizeImgByMode(mSettings.mode, *parent.GetEntityData(false))
                  : texture->binaryImage;
}

void DP_ProcessContour::Compute(DP_BinarizeTextureImage& parent) {
    mEntity = MakeOVRefOfObject<OVContourImg>(parent.GetEntityData(false), INT_MAX, GetSourceImageObject().get(),
                                              mSettings.threads);
}

void DP_TextFilteringImage::Compute(DP_ProcessContour& parent) {
    mEntity = MakeOVRefOfObject<ContourImgAndTextFilter>(parent.GetEntityData(false));
}

void DP_DetectShortLines::Compute(DP_TextFilteringImage& parent) {
    constexpr int kShortestLine = 4, kWidestGap = 6;  // pixels
    const OVRef<OVContourImgBase> contours = parent.GetEntityData(false)->GetContourImgBeforeTextErased();
    mEntity = MakeOVRefOfObject<OVImgLineSet>(contours);
    OVLineImgRegion(contours, mEntity, kShortestLine, INT_MAX).FindAllContourLines(true, nullptr, kWidestGap);
}

void DP_ProcessLineSet::Compute(DP_DetectShortLines& parent) { mEntity = parent.GetEntityData(false); }

template <class DP, class DW_prev, int kUnitType>
void DW_ImageStep<DP, DW_prev, kUnitType>::CreateData() {
    DW_prev* parent = this->GetParentWrapper();
    using Parent = decltype(parent->GetData(true));
    this->mProcessor = MakeOVRefOfObject<DP>(parent ? parent->GetData(true) : Parent(), mSettings);
    this->mProcessor->SetTransformMatrix(GetTransforms());
}

std::string CalcImageStepHashId(const ParameterNodeBase& node, OVRegionObject* region) {
    constexpr int kContours = 1024;
    const OVRef<OVRegionImageInfo> info = region->GetRegionImageInfo();
    std::string text = info ? info->GetHashID() : region->GetRegionHashId();
    for (const ParameterNodeBase* step = &node; step; step = step->GetParentNode()) {
        text += "/" + std::to_string(step->GetUnitType()) + ":" + step->GetSingleModeHash();
    }
    if (node.GetUnitType() >= kContours) text += "/" + node.GetTree()->GetSectionKey();
    return OVHashAlgorithm::GenerateHash(text);
}

template <class DW, class PN_prev>
OVRef<DW_Base> PN_ImageStep<DW, PN_prev>::CalcData(const std::string& hashId, OVRegionObject* region, void*) {
    auto wrapper = MakeOVRefOfObject<DW>(mSettings);
    wrapper->SetHashId(hashId);
    wrapper->CopySourceInfoFromImage(region->GetSourceImageObject().get());
    return wrapper;
}

namespace {

template <class Mode>
std::string HashOf(const Mode& mode) {
    Mode copy = mode;
    return CalcModeHash(copy);
}

}  // namespace

PN_ColourImage::PN_ColourImage(OVParameterTree* tree) : PN_ImageStep(1, tree, nullptr, {}) {}

OVRef<DW_Base> PN_ColourImage::CalcData(const std::string& hashId, OVRegionObject* region, void*) {
    const OVRef<OVRegionImageInfo> info = region->GetRegionImageInfo();
    if (!info || !info->GetImage()) return {};
    auto wrapper = MakeOVRefOfObject<DW_ColourImage>(ColourImageSource{info->GetImage()});
    wrapper->SetHashId(hashId);
    wrapper->CopySourceInfoFromImage(region->GetSourceImageObject().get());
    return wrapper;
}

// The first step reads the region itself.
void PN_ColourImage::SetRequiredData(OVRegionObject*, void*, DW_Base* wrapper) { wrapper->SetRequiredDataFlag(); }

PN_ColourImageAfterScaling::PN_ColourImageAfterScaling(OVParameterTree* tree, PN_ColourImage* parent,
                                                       const OV_ImageScaleSetting& setting, int imageDimension)
    : PN_ImageStep(2, tree, parent, {setting, imageDimension}) {
    SetSingleModeHash(HashOf(setting) + "/" + std::to_string(imageDimension));
}

PN_GrayscaleImage::PN_GrayscaleImage(OVParameterTree* tree, PN_ColourImageAfterScaling* parent,
                                     const OV_ColourConversionModeSetting& setting)
    : PN_ImageStep(4, tree, parent, {setting}) {
    SetSingleModeHash(HashOf(setting));
}

PN_TransformedGrayscaleImage::PN_TransformedGrayscaleImage(OVParameterTree* tree, PN_GrayscaleImage* parent,
                                                           const OV_GrayscaleTransformationModeSetting& setting)
    : PN_ImageStep(8, tree, parent, {setting}) {
    SetSingleModeHash(HashOf(setting));
}

PN_EnhancedGrayscaleImage::PN_EnhancedGrayscaleImage(OVParameterTree* tree, PN_TransformedGrayscaleImage* parent,
                                                     const OV_GrayscaleEnhancementModeSetting& setting)
    : PN_ImageStep(16, tree, parent, {setting}) {
    SetSingleModeHash(HashOf(setting));
}

PN_BinaryImage::PN_BinaryImage(OVParameterTree* tree, PN_EnhancedGrayscaleImage* parent,
                               const OV_BinarizationModeSetting& setting, int)
    : PN_ImageStep(64, tree, parent, {setting}) {
    SetSingleModeHash(HashOf(setting));
}

PN_TextureDetectionResult::PN_TextureDetectionResult(OVParameterTree* tree, PN_BinaryImage* parent)
    : PN_ImageStep(128, tree, parent, {}) {}

PN_TextureRemovedGrayscaleImage::PN_TextureRemovedGrayscaleImage(OVParameterTree* tree,
                                                                 PN_TextureDetectionResult* parent)
    : PN_ImageStep(256, tree, parent, {}) {}

PN_TextureRemovedBinaryImage::PN_TextureRemovedBinaryImage(OVParameterTree* tree,
                                                           PN_TextureRemovedGrayscaleImage* parent,
                                                           const OV_BinarizationModeSetting& setting)
    : PN_ImageStep(512, tree, parent, {setting}) {
    SetSingleModeHash(HashOf(setting));
}

PN_Contours::PN_Contours(OVParameterTree* tree, PN_TextureRemovedBinaryImage* parent, int threads)
    : PN_ImageStep(1024, tree, parent, {threads}) {}

PN_TextRemovedBinaryImage::PN_TextRemovedBinaryImage(OVParameterTree* tree, PN_Contours* parent)
    : PN_ImageStep(8192, tree, parent, {}) {}

PN_ShortLineSegments::PN_ShortLineSegments(OVParameterTree* tree, ParameterNodeBase* parent,
                                           const OV_ShortlineDetectionSetting& setting, int)
    : PN_ImageStep(2048, tree, parent, {}) {
    SetSingleModeHash(HashOf(setting));
}

PN_LineSegments::PN_LineSegments(OVParameterTree* tree, PN_ShortLineSegments* parent,
                                 const OV_LineAssemblySetting& setting, int)
    : PN_ImageStep(4096, tree, parent, {}) {
    SetSingleModeHash(HashOf(setting));
}

}  // namespace orvane
