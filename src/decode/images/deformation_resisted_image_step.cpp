/*
 * Produces the image in which a located code is decoded, together with the code's zone in it.
 * CalcEntityData fetches the grey image from the parent step and then keeps the image the code was
 * located in, straightens a deformed code or cuts the code out. The result is stored as one
 * LVXCodeAreaInfo, which SetEntityFromBarcode can replace with an image from a caller. Nodes make
 * units, and units make the processor and hand it the settings as pointers.
 */
#include "decode/images/deformation_resisted_image_step.h"

#include "deformation/engine/recrop.h"
#include "deformation/engine/resist_deform_step.h"
#include "pipeline/code_area_transform.h"
#include "pipeline/decode_formats.h"
#include "pipeline/function_log.h"
#include "platform/base/errorcodes.h"
#include "platform/base/hash.h"
#include "platform/imaging/ov_transform.h"
#include "settings/mode_values.h"
#include "settings/task_setting.h"

namespace orvane::lvx {

using basic_structures::ImagePixelFormat;

DP_DeformationResistedBarcodeImage::DP_DeformationResistedBarcodeImage(
    const OVRef<LocalizedBarcodeObject>& localizedBarcode, const OVRef<DP_GrayTransformImage>& parent,
    LVX_BarcodeReaderTaskSetting* taskSetting, const DeformationResistingModeSetting* modeSetting)
    : DP_Template(parent), localizedBarcode(localizedBarcode), taskSetting(taskSetting), modeSetting(modeSetting) {
    SetTypeName("DP_DeformationResistedBarcodeImage");
    // With no parent step to supply it, the source image comes from the located barcode.
    if (!parent && localizedBarcode) SetSourceImageObject(localizedBarcode->GetSourceImageObject());
}

DP_DeformationResistedBarcodeImage::DP_DeformationResistedBarcodeImage(const DP_DeformationResistedBarcodeImage& other)
    : DP_Template(other),
      localizedBarcode(other.localizedBarcode),
      taskSetting(other.taskSetting),
      modeSetting(other.modeSetting),
      grayImage(other.grayImage) {
    const auto source = const_cast<DP_DeformationResistedBarcodeImage&>(other).GetEntityData(false);
    if (!source) return;
    // The copy gets an info and an image object of its own. If the other processor has no result,
    // the copy starts without one too.
    const auto info = MakeOVRefOfObject<LVXCodeAreaInfo>(*source);
    if (source->image) info->image = MakeOVRefOfObject<OVMatrix>(*source->image);
    SetEntityData(info);
}

bool DP_DeformationResistedBarcodeImage::FetchGreyImage(bool inheritTransform) {
    // The grey image is fetched once. A later call returns here and doesn't touch the transform,
    // even with inheritTransform set.
    if (grayImage) return true;
    const OVRef<DP_GrayTransformImage> parent = GetParentProcessor();
    if (!parent) return false;
    grayImage = parent->GetEntityData(true);
    if (grayImage && inheritTransform) InheritTransformMat(*parent);
    return bool(grayImage);
}

void DP_DeformationResistedBarcodeImage::CalcEntityData() {
    // Without a barcode or a grey image no result is stored, and GetDeformationResistedBarcode
    // returns an empty barcode when it finds none.
    if (!localizedBarcode || !FetchGreyImage(true)) return;
    if (!localizedBarcode->scanRunLists.empty() || localizedBarcode->dpmBinaryImage) {
        TakeLocatedImage();
    } else {
        PrepareCodeImage();
    }
}

// Codes that were read off scan lines, or dot by dot, are decoded in the image they were located in.
void DP_DeformationResistedBarcodeImage::TakeLocatedImage() {
    OVRef<LVX_CodeArea> codeArea = localizedBarcode;
    if (localizedBarcode->dpmBinaryImage) {
        // Cloned because the formats are cleared next, while the located barcode has to keep its
        // own. The qualified call runs the Clone of LVX_CodeArea itself, whatever a derived class
        // overrides.
        codeArea = localizedBarcode->LVX_CodeArea::Clone();
        codeArea->formats.ClearFormats();
    }
    SetEntityData(MakeOVRefOfObject<LVXCodeAreaInfo>(localizedBarcode->GetLocatedImage(), codeArea, grayImage,
                                                     localizedBarcode,
                                                     MakeOVRefOfObject<OVMatrix>(*GetTransformMatFromSection())));
}

void DP_DeformationResistedBarcodeImage::PrepareCodeImage() {
    const OVRef<LVX_CodeArea> codeArea = MapZoneToGreyImage();
    if (!codeArea) return;
    const auto info = MakeOVRefOfObject<LVXCodeAreaInfo>(nullptr, codeArea, grayImage, localizedBarcode,
                                                         MakeOVRefOfObject<OVMatrix>(*GetTransformMatFromSection()));
    info->contourImage = MakeOVRefOfObject<OVContourImg>(0, GetSourceImageObject().get(), 1);
    // Cutting out is the fallback: it runs when straightening doesn't apply or gives neither an
    // image nor a decoded result. If it fails as well, no result is stored.
    if (!StraightenCode(*info) && !CutOutCode(*info)) return;

    // Both pointers lead into the located barcode and are valid as long as it lives; info was
    // given a reference to it above.
    info->pdf417DecodeInfos = &localizedBarcode->pdf417DecodeInfos;
    info->dataMatrixDecodeInfos = &localizedBarcode->dataMatrixDecodeInfos;
    info->duplicateState = localizedBarcode->duplicateState;
    info->imageDimension = taskSetting ? taskSetting->GetGlobalParameter()->GetImageDimension() : 0;
    SetEntityData(info);
}

OVRef<LVX_CodeArea> DP_DeformationResistedBarcodeImage::MapZoneToGreyImage() {
    const OVRef<OVMatrix> regionToGrey = GetTransformMatFromSection();
    if (localizedBarcode->localizationMode != LM_ONED_FAST_SCAN) {
        return TransformCodeAreaToImage(*localizedBarcode, regionToGrey.get());
    }
    // For this localization mode just the corners are mapped. They are set on a clone, so the
    // located barcode keeps its coordinates in the region.
    const OVRef<LVX_CodeArea> codeArea = localizedBarcode->LVX_CodeArea::Clone();
    codeArea->SetVertices(OVTransform::CalOperatePts(codeArea->GetVertices(), regionToGrey.get()));
    return codeArea;
}

bool DP_DeformationResistedBarcodeImage::StraightenCode(LVXCodeAreaInfo& info) {
    const int mode = modeSetting->GetMode();
    // Returning false here passes the code on to CutOutCode, as it does for formats other than QR
    // and DataMatrix.
    if (mode == DRM_SKIP || mode == DRM_GENERAL) return false;
    if (!localizedBarcode->formats.HasAnyFormat(BFG_QR | BFG_DATAMATRIX)) return false;
    CalcResistDeformImgInfo(grayImage, info.image, info.codeArea, *GetTransformMatFromSection(), taskSetting,
                            modeSetting, info.decodedResult, info.contourImage.get());
    // The straightened code stands upright in its new image, so the angle of the zone in the grey
    // image no longer holds.
    if (info.image) info.codeArea->angle = 0;
    // A decoded result is enough without an image, as there is then no need to cut the code out.
    return info.image || info.decodedResult;
}

bool DP_DeformationResistedBarcodeImage::CutOutCode(LVXCodeAreaInfo& info) {
    if (info.codeArea->formats.HasAnyFormat(BFG_LINEAR) && info.codeArea->deblurredArea) {
        // A deblurred linear code uses the whole grey image. Nothing is cropped, so the zone and
        // the transform stay as they are.
        info.image = grayImage;
        return true;
    }
    const auto regionToCode = MakeOVRefOfObject<OVMatrix>(*GetTransformMatFromSection());
    if (!ReCropStdImg(info.codeArea, grayImage, info.image, *regionToCode)) return false;
    // The crop works with a separate matrix, and the step takes it over after success, so that the
    // transform leads to the cropped image.
    UpdateTransMatFromSection(regionToCode);
    return true;
}

int DP_DeformationResistedBarcodeImage::SetEntityFromBarcode(const CDeformationResistedBarcode& barcode,
                                                             const double matrix[9]) {
    // The parent's transform isn't inherited, since the caller's matrix describes the way to the
    // original image.
    if (!FetchGreyImage(false)) return EC_NULL_ARGUMENT;
    const auto image = MakeOVRefOfObject<OVMatrix>();
    if (const int code = image->GetMatrixByCImageData(*barcode.GetImageData())) return code;

    // An earlier zone is cloned so that its other properties carry over to the new location;
    // otherwise a new zone the size of the image is made. The checks that can fail come before the
    // transform and the result are replaced, so an error leaves the previous result in place.
    const OVRef<LVXCodeAreaInfo> previous = GetEntityData(false);
    const OVRef<LVX_CodeArea> codeArea = previous && previous->codeArea
                                             ? previous->codeArea->Clone()
                                             : MakeOVRefOfObject<LVX_CodeArea>(image->GetCols(), image->GetRows());
    if (const int code = codeArea->SetLocationWithQuadrilateral(barcode.GetLocation())) return code;
    PublicFormatsToGroupMask(barcode.GetFormat(), codeArea->formats);
    UpdateByTransMatToOriginalImage(matrix);
    SetEntityData(MakeOVRefOfObject<LVXCodeAreaInfo>(image, codeArea, grayImage, localizedBarcode,
                                                     MakeOVRefOfObject<OVMatrix>(*GetTransformMatFromSection())));
    return EC_OK;
}

CDeformationResistedBarcode DW_DeformationResistedBarcodeImage::GetDeformationResistedBarcode() const {
    const OVRef<LVXCodeAreaInfo> info = mProcessor ? mProcessor->GetEntityData(false) : nullptr;
    if (!info || !info->codeArea) return {};
    return CDeformationResistedBarcode(info->image.get(), nullptr, info->codeArea->ConvertToQuadrilateral(),
                                       static_cast<BarcodeFormat>(ContainerToPublicFormat(info->codeArea->formats)));
}

int DW_DeformationResistedBarcodeImage::SetDeformationResistedBarcode(const CDeformationResistedBarcode& barcode,
                                                                      const double matrix[9]) {
    // SetEntityFromBarcode dereferences the image data without a check of its own and so relies on
    // this one.
    if (!barcode.GetImageData()) return EC_NULL_ARGUMENT;
    const ImagePixelFormat format = barcode.GetImageData()->GetImagePixelFormat();
    if (format != basic_structures::IPF_GRAY_8 && format != basic_structures::IPF_BINARY_8 &&
        format != basic_structures::IPF_BINARY_8_INVERTED) {
        return EC_PIXEL_FORMAT_INVALID;
    }
    return mProcessor ? mProcessor->SetEntityFromBarcode(barcode, matrix) : EC_NULL_ARGUMENT;
}

void DW_DeformationResistedBarcodeImage::CreateData() {
    const FunctionLog log(5, "DW_DeformationResistedBarcodeImage_CreateData");
    DW_TransformedGrayscaleImage* parent = GetParentWrapper();
    // A missing parent is passed on as null, for which the constructor of the processor has its
    // own source image.
    SetProcessor(MakeOVRefOfObject<DP_DeformationResistedBarcodeImage>(
        localizedBarcode, parent ? parent->GetData(false) : nullptr, taskSetting, modeSetting));
}

void DW_DeformationResistedBarcodeImage::PrepareInputData() {
    if (DW_TransformedGrayscaleImage* parent = GetParentWrapper()) parent->GetData(true);
}

// Copies pointers and references, not the settings or the barcode behind them. The processor isn't
// handled here.
void DW_DeformationResistedBarcodeImage::CopySettings(const DW_DeformationResistedBarcodeImage& other) {
    modeSetting = other.modeSetting;
    localizedBarcode = other.localizedBarcode;
    taskSetting = other.taskSetting;
}

PN_DeformationResistedBarcodeImage::PN_DeformationResistedBarcodeImage(
    OVParameterTree* tree, PN_TransformedGrayscaleImage* parent, const DeformationResistingModeSetting& modeSetting,
    LVX_BarcodeReaderTaskSetting* taskSetting)
    : OVDelayObj(IRUT_DEFORMATION_RESISTED_BARCODE_IMAGE, tree, parent),
      modeSetting(modeSetting),
      taskSetting(taskSetting) {
    // Computed from the member, which the parameter of the same name hides. It is set before
    // CommonFillAllHashId fills in the ids.
    SetSingleModeHash(CalcModeHash(this->modeSetting));
    CommonFillAllHashId();
}

OVRef<DW_Base> PN_DeformationResistedBarcodeImage::CalcData(const std::string& hashId, OVRegionObject* region, void*) {
    const auto unit = MakeStepUnit<DW_DeformationResistedBarcodeImage>(hashId, region);
    // The unit points at the node's own setting, so the node has to outlive it.
    unit->modeSetting = &modeSetting;
    // Gives null for a region that isn't a located barcode; CalcEntityData then returns without a
    // result.
    unit->localizedBarcode = dynamic_cast<LocalizedBarcodeObject*>(region);
    unit->taskSetting = taskSetting;
    return unit;
}

}  // namespace orvane::lvx
