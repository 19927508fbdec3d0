/*
 * Turns a region's image, step by step, into scaled, grey, binary, contour and line data. For a
 * step, a PN node holds the settings and makes a DW wrapper, the wrapper creates a DP processor
 * linked to its parent's, and the processor computes the entity. Work is pulled from the end:
 * asking a processor for its entity first asks the parent for its own. Steps with nothing to do
 * hand on the parent's object, so entities may be shared and must not be written to in place. The
 * hash built from a node and its parents decides which regions and tasks can share a unit.
 */
#include "platform/imaging/steps/image_steps.h"

#include <algorithm>
#include <climits>

#include "platform/base/hash.h"
#include "platform/base/point_bounds.h"
#include "platform/imaging/line_image_region.h"
#include "platform/imaging/ov_image_process.h"
#include "platform/imaging/ov_threshold.h"
#include "platform/imaging/ov_transform.h"
#include "platform/imaging/regions/region_object.h"
#include "platform/imaging/regions/source_image_object.h"
#include "platform/imaging/steps/parameter_tree.h"

namespace orvane {

// Asks the parent to compute first, which runs the chain upwards, so the Compute methods can read
// its entity with GetEntityData(false). Without a parent or its entity, this step's entity is left
// unset. The matrix is inherited before Compute because the scaling step multiplies its own factor
// onto it.
template <class Entity, class DP_prev, class Settings>
void DP_ImageStep<Entity, DP_prev, Settings>::CalcEntityData() {
    const OVRef<DP_prev> parent = this->GetParentProcessor();
    if (!parent || !parent->GetEntityData(true)) return;
    this->InheritTransformMat(*parent);
    Compute(*parent);
}

void DP_ScaleColourImage::Compute(DP_ColourImage& parent) {
    const OVRef<OVMatrix> image = parent.GetEntityData(false);
    const double factor = mSettings.factor;
    auto scaled = MakeOVRefOfObject<OVMatrix>();
    const int interpolation = factor < 1 ? OVTransform::kArea : OVTransform::kLinear;
    // A factor of 1 or a failed Scale passes on the original image. Factor and matrix are then
    // left alone, so that they still describe the pixels handed on.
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
    // The grey image is kept for the texture step, which needs it beside the binary one, and for
    // the width in GetBlockSize. Before Compute that width counts as 0.
    mGrayImage = parent.GetEntityData(false);
    mEntity = OV_ImageProcess::BinarizeImgByMode(mSettings.mode, *mGrayImage);
}

int DP_BinarizeImage::GetBlockSize() const {
    return OVThreshold::GetBlockSide(mSettings.mode.GetBlockSizeX(), mGrayImage ? mGrayImage->GetCols() : 0);
}

// Bundles both images with the verdict and the run length that DetectTexture fills in, so that
// later steps can choose between them without going back up the chain.
void DP_TextureDetectImage::Compute(DP_BinarizeImage& parent) {
    mEntity = MakeOVRefOfObject<TextureDetectionResult>();
    mEntity->enhancedGrayImage = parent.GetGrayImage();
    mEntity->binaryImage = parent.GetEntityData(false);
    mEntity->textureDetected = OV_ImageProcess::DetectTexture(*mEntity->binaryImage, mEntity->meanRunLength);
}

void DP_EnhanceTextureImage::Compute(DP_TextureDetectImage& parent) {
    mTexture = parent.GetEntityData(false);
    // The run length measured during detection steers the removal. Without texture the grey image
    // goes on as the same object.
    mEntity = mTexture->textureDetected
                  ? OV_ImageProcess::RemoveTexture(mTexture->enhancedGrayImage, mTexture->meanRunLength)
                  : mTexture->enhancedGrayImage;
}

void DP_BinarizeTextureImage::Compute(DP_EnhanceTextureImage& parent) {
    const OVRef<TextureDetectionResult> texture = parent.GetTextureResult();
    // Follows the same flag as the previous step. If no texture was found, the grey image did not
    // change, and the first binary image is reused instead of binarizing again with this step's
    // mode.
    mEntity = texture->textureDetected
                  ? OV_ImageProcess::BinarizeImgByMode(mSettings.mode, *parent.GetEntityData(false))
                  : texture->binaryImage;
}

void DP_ProcessContour::Compute(DP_BinarizeTextureImage& parent) {
    // The source image object lets the contour image follow the page's time limit and stop
    // requests.
    mEntity = MakeOVRefOfObject<OVContourImg>(parent.GetEntityData(false), INT_MAX, GetSourceImageObject().get(),
                                              mSettings.threads);
}

void DP_TextFilteringImage::Compute(DP_ProcessContour& parent) {
    mEntity = MakeOVRefOfObject<ContourImgAndTextFilter>(parent.GetEntityData(false));
}

void DP_DetectShortLines::Compute(DP_TextFilteringImage& parent) {
    constexpr int kShortestLine = 4, kWidestGap = 6;  // pixels
    const OVRef<OVContourImgBase> contours = parent.GetEntityData(false)->GetContourImgBeforeTextErased();
    // The set is created empty and handed to the search, which adds its lines to it. It reads the
    // contours from before text was erased, so strokes taken for text still count.
    mEntity = MakeOVRefOfObject<OVImgLineSet>(contours);
    OVLineImgRegion(contours, mEntity, kShortestLine, INT_MAX).FindAllContourLines(true, nullptr, kWidestGap);
}

// Hands on the set of short lines itself, not a copy.
void DP_ProcessLineSet::Compute(DP_DetectShortLines& parent) { mEntity = parent.GetEntityData(false); }

template <class Step, class DP, class DW_prev, int kUnitType>
void DW_ImageStep<Step, DP, DW_prev, kUnitType>::CreateData() {
    DW_prev* parent = this->GetParentWrapper();
    using Parent = decltype(parent->GetData(true));
    this->mProcessor = MakeOVRefOfObject<DP>(parent ? parent->GetData(true) : Parent(), mSettings);
    this->mProcessor->SetTransformMatrix(GetTransforms());
}

// Joins the image's hash with the type and settings of the step and each step above it, since a
// change further up alters the result below. Starting from the image instead of the region lets
// zones of a page share units with it; a region without image info uses its own hash.
std::string CalcImageStepHashId(const ParameterNodeBase& node, OVRegionObject* region) {
    const OVRef<OVRegionImageInfo> info = region->GetRegionImageInfo();
    std::string text = info ? info->GetHashID() : region->GetRegionHashId();
    for (const ParameterNodeBase* step = &node; step; step = step->GetParentNode()) {
        text += '/' + std::to_string(step->GetUnitType()) + ':';
        if (step->GetUnitType() == IRUT_SCALED_COLOUR_IMAGE) {
            // The factor depends on the region's size, so it stands here in place of the mode
            // hash. A page reduced to 0.5 and a zone left at 1 thus get different keys, while
            // regions with equal factors can share.
            text += std::to_string(static_cast<const PN_ColourImageAfterScaling*>(step)->CalcFactorFor(*region));
        } else {
            text += step->GetSingleModeHash();
        }
    }
    // Contour images are written to by later searches, so from this step on each section gets its
    // own. The test relies on the order of the unit type values.
    if (node.GetUnitType() >= IRUT_CONTOURS) text += "/" + node.GetTree()->GetSectionKey();
    return OVHashAlgorithm::GenerateHash(text);
}

// Only prepares the wrapper; the processor is made in CreateData and the entity in CalcEntityData.
template <class DW, class PN_prev>
OVRef<DW_Base> PN_ImageStep<DW, PN_prev>::CalcData(const std::string& hashId, OVRegionObject* region, void*) {
    auto wrapper = MakeOVRefOfObject<DW>(GetSettingsFor(*region));
    wrapper->SetHashId(hashId);
    wrapper->CopySourceInfoFromImage(region->GetSourceImageObject().get());
    return wrapper;
}

namespace {

template <class Mode>
std::string HashOf(const Mode& mode) {
    // The hash is taken from a modifiable copy, which leaves the caller's const setting untouched.
    Mode copy = mode;
    return CalcModeHash(copy);
}

}  // namespace

PN_ColourImage::PN_ColourImage(OVParameterTree* tree) : PN_ImageStep(IRUT_COLOUR_IMAGE, tree, nullptr, {}) {}

OVRef<DW_Base> PN_ColourImage::CalcData(const std::string& hashId, OVRegionObject* region, void* extra) {
    // A region without an image gets no wrapper, so the chain has nothing to start from.
    return GetSettingsFor(*region).image ? PN_ImageStep::CalcData(hashId, region, extra) : OVRef<DW_Base>();
}

ColourImageSource PN_ColourImage::GetSettingsFor(const OVRegionObject& region) const {
    const OVRef<OVRegionImageInfo> info = region.GetRegionImageInfo();
    return {info ? info->GetImage() : OVRef<OVMatrix>(), region.GetSourceImageObject()};
}

// The first step reads the region itself.
void PN_ColourImage::SetRequiredData(OVRegionObject*, void*, DW_Base* wrapper) { wrapper->SetRequiredDataFlag(); }

PN_ColourImageAfterScaling::PN_ColourImageAfterScaling(OVParameterTree* tree, PN_ColourImage* parent,
                                                       const OV_ImageScaleSetting& setting, int imageDimension)
    : PN_ImageStep(IRUT_SCALED_COLOUR_IMAGE, tree, parent, {1}), mMode(setting), mImageDimension(imageDimension) {
    SetSingleModeHash(HashOf(setting) + "/" + std::to_string(imageDimension));
}

double PN_ColourImageAfterScaling::CalcFactorFor(const OVRegionObject& region) const {
    const OVRef<OVRegionImageInfo> info = region.GetRegionImageInfo();
    const OVRef<OVMatrix> image = info ? info->GetImage() : OVRef<OVMatrix>();
    if (!image) return 1;
    const PointBounds<int> box(region.GetVertices());
    // The mode judges the region's own box, but the limit below uses the whole image, because that
    // is what gets scaled.
    double factor = OV_ImageProcess::CalcImageScaleFactor(mMode, box.Width() + 1, box.Height() + 1);
    // The limit is in millions of pixels and holds back enlarging only. An image of 1000 by 800 at
    // factor 4 would have 12.8 million: a limit of 12 halves the factor to 2, giving 3.2 million,
    // and a limit of 3 brings it down to 1.
    const double pixels = double(image->GetCols()) * image->GetRows();
    while (factor > 1 && pixels * factor * factor > mImageDimension * 1e6) factor /= 2;
    return factor;
}

PN_GrayscaleImage::PN_GrayscaleImage(OVParameterTree* tree, PN_ColourImageAfterScaling* parent,
                                     const OV_ColourConversionModeSetting& setting)
    : PN_ImageStep(IRUT_GRAYSCALE_IMAGE, tree, parent, {setting}) {
    SetSingleModeHash(HashOf(setting));
}

PN_TransformedGrayscaleImage::PN_TransformedGrayscaleImage(OVParameterTree* tree, PN_GrayscaleImage* parent,
                                                           const OV_GrayscaleTransformationModeSetting& setting)
    : PN_ImageStep(IRUT_TRANSFORMED_GRAYSCALE_IMAGE, tree, parent, {setting}) {
    SetSingleModeHash(HashOf(setting));
}

PN_EnhancedGrayscaleImage::PN_EnhancedGrayscaleImage(OVParameterTree* tree, PN_TransformedGrayscaleImage* parent,
                                                     const OV_GrayscaleEnhancementModeSetting& setting)
    : PN_ImageStep(IRUT_ENHANCED_GRAYSCALE_IMAGE, tree, parent, {setting}) {
    SetSingleModeHash(HashOf(setting));
}

PN_BinaryImage::PN_BinaryImage(OVParameterTree* tree, PN_EnhancedGrayscaleImage* parent,
                               const OV_BinarizationModeSetting& setting, int)
    : PN_ImageStep(IRUT_BINARY_IMAGE, tree, parent, {setting}) {
    SetSingleModeHash(HashOf(setting));
}

PN_TextureDetectionResult::PN_TextureDetectionResult(OVParameterTree* tree, PN_BinaryImage* parent)
    : PN_ImageStep(IRUT_TEXTURE_DETECTION_RESULT, tree, parent, {}) {}

PN_TextureRemovedGrayscaleImage::PN_TextureRemovedGrayscaleImage(OVParameterTree* tree,
                                                                 PN_TextureDetectionResult* parent)
    : PN_ImageStep(IRUT_TEXTURE_REMOVED_GRAYSCALE_IMAGE, tree, parent, {}) {}

// Has a binarization setting of its own, which takes effect only where texture was found but
// enters the hash in either case.
PN_TextureRemovedBinaryImage::PN_TextureRemovedBinaryImage(OVParameterTree* tree,
                                                           PN_TextureRemovedGrayscaleImage* parent,
                                                           const OV_BinarizationModeSetting& setting)
    : PN_ImageStep(IRUT_TEXTURE_REMOVED_BINARY_IMAGE, tree, parent, {setting}) {
    SetSingleModeHash(HashOf(setting));
}

// The thread count is a setting of the step but is not put into its mode hash, so it does not tell
// two keys apart.
PN_Contours::PN_Contours(OVParameterTree* tree, PN_TextureRemovedBinaryImage* parent, int threads)
    : PN_ImageStep(IRUT_CONTOURS, tree, parent, {threads}) {}

PN_TextRemovedBinaryImage::PN_TextRemovedBinaryImage(OVParameterTree* tree, PN_Contours* parent)
    : PN_ImageStep(IRUT_TEXT_REMOVED_BINARY_IMAGE, tree, parent, {}) {}

// The parent's type is open here, but its processor has to be the text filtering one, which
// DP_DetectShortLines reads.
PN_ShortLineSegments::PN_ShortLineSegments(OVParameterTree* tree, ParameterNodeBase* parent,
                                           const OV_ShortlineDetectionSetting& setting, int)
    : PN_ImageStep(IRUT_SHORT_LINES, tree, parent, {}) {
    SetSingleModeHash(HashOf(setting));
}

PN_LineSegments::PN_LineSegments(OVParameterTree* tree, PN_ShortLineSegments* parent,
                                 const OV_LineAssemblySetting& setting, int)
    : PN_ImageStep(IRUT_LINE_SEGMENTS, tree, parent, {}) {
    SetSingleModeHash(HashOf(setting));
}

}  // namespace orvane
