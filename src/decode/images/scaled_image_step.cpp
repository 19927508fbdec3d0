/*
 * Scales the complemented barcode image for decoding and keeps the matrix from the section to the
 * image in step with it. The tree node gives a wrapper its mode setting, the wrapper builds the
 * processor on the parent's data, and the processor makes the scaled image in CalcEntityData. That
 * result starts as a copy of the parent's info, so the step has an image to pass on even where
 * scaling is skipped. The image can also be replaced from outside through SetImageData.
 */
#include "decode/images/scaled_image_step.h"

#include "pipeline/barcode_image_scaling.h"
#include "pipeline/function_log.h"
#include "platform/base/errorcodes.h"
#include "platform/base/hash.h"

namespace orvane::lvx {

DP_ScaleBarcodeImage::DP_ScaleBarcodeImage(const OVRef<DP_ComplementedBarcodeImage>& parent,
                                           const BarcodeScaleModeSetting* modeSetting)
    : DP_Template(parent), modeSetting(modeSetting) {
    SetTypeName("DP_ScaleBarcodeImage");
}

DP_ScaleBarcodeImage::DP_ScaleBarcodeImage(const DP_ScaleBarcodeImage& other)
    : DP_Template(other), modeSetting(other.modeSetting) {
    const auto source = const_cast<DP_ScaleBarcodeImage&>(other).GetEntityData(false);
    if (!source) return;
    // The copied info gets an OVMatrix object of its own in place of the source's reference. A
    // source without data leaves the copy without data too.
    const auto info = MakeOVRefOfObject<LVXCodeAreaInfo>(*source);
    if (source->image) info->image = MakeOVRefOfObject<OVMatrix>(*source->image);
    SetEntityData(info);
}

void DP_ScaleBarcodeImage::CalcEntityData() {
    const FunctionLog log(5, "DP_ScaleUpBarcodeImage_CalcEntityData");
    const OVRef<DP_ComplementedBarcodeImage> parent = GetParentProcessor();
    const OVRef<LVXCodeAreaInfo> source = parent ? parent->GetEntityData(true) : nullptr;
    if (!source) return;
    ++source->scaleUses.Atomic();
    const auto info = MakeOVRefOfObject<LVXCodeAreaInfo>(*source);
    // Set before the early returns below, so that a skipped scaling still leaves this step with
    // the parent's image and code area.
    SetEntityData(info);

    // Scan lines refer to the image that they were read from.
    if (!info->codeArea->scanRunLists.empty()) return;
    InheritTransformMat(*parent);
    // The inherited matrix stays right here, because the image is passed on unscaled.
    if (info->codeArea->formats.IsFormat(0) || info->decodedResult) return;
    // Scaling works on a separate copy of the matrix, which is put back afterwards, so the stored
    // one changes only once the image is done.
    const auto regionToCode = MakeOVRefOfObject<OVMatrix>(*GetTransformMatFromSection());
    ScaleBarcodeImage(*modeSetting, source->image, info->image, *regionToCode, 0, info->codeArea, info->scale,
                      source->imageDimension);
    UpdateTransMatFromSection(regionToCode);
}

int DP_ScaleBarcodeImage::SetImageData(const CImageData& image) {
    OVRef<LVXCodeAreaInfo> info = GetEntityData(true);
    if (!info || !info->image) return EC_NULL_ARGUMENT;
    // Filled before it is put in place, so a failed conversion leaves the present image untouched.
    // Only the image is exchanged; the code area, the scale and the matrix stay as they are.
    const auto replacement = MakeOVRefOfObject<OVMatrix>();
    const int code = replacement->UpdateDataByCImageData(&image);
    if (code == EC_OK) info->image = replacement;
    return code;
}

// The pointer returned does not keep the image alive; that is up to the processor's info, and
// SetImageData can put another image there.
const CImageData* DW_ScaleBarcodeImage::GetImageData() const {
    const OVRef<LVXCodeAreaInfo> info = mProcessor ? mProcessor->GetEntityData(false) : nullptr;
    return info ? info->image.get() : nullptr;
}

int DW_ScaleBarcodeImage::SetImageData(const CImageData* imageData) {
    if (!imageData) return EC_NULL_ARGUMENT;
    return mProcessor ? mProcessor->SetImageData(*imageData) : EC_OK;
}

void DW_ScaleBarcodeImage::CreateData() {
    const FunctionLog log(5, "DW_ScaleUpBarcodeImage_CreateData");
    // Without a parent wrapper no processor is made, and GetImageData then returns null.
    if (DW_ComplementedBarcodeImage* parent = GetParentWrapper()) {
        SetProcessor(MakeOVRefOfObject<DP_ScaleBarcodeImage>(parent->GetData(false), modeSetting));
    }
}

void DW_ScaleBarcodeImage::CopySettings(const DW_ScaleBarcodeImage& other) { modeSetting = other.modeSetting; }

PN_ScaleBarcodeImage::PN_ScaleBarcodeImage(OVParameterTree* tree, PN_ComplementedBarcodeImage* parent,
                                           const BarcodeScaleModeSetting& modeSetting)
    : OVDelayObj(IRUT_SCALED_BARCODE_IMAGE, tree, parent), modeSetting(modeSetting) {
    // Hashes the node's own copy; the parameter of the same name would hide it without this.
    SetSingleModeHash(CalcModeHash(this->modeSetting));
    CommonFillAllHashId();
}

OVRef<DW_Base> PN_ScaleBarcodeImage::CalcData(const std::string& hashId, OVRegionObject* region, void*) {
    const auto unit = MakeStepUnit<DW_ScaleBarcodeImage>(hashId, region);
    // Points into the node, which therefore has to outlive the wrapper and the processor that gets
    // the same pointer.
    unit->modeSetting = &modeSetting;
    return unit;
}

}  // namespace orvane::lvx
