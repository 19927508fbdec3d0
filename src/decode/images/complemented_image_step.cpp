/*
 * Takes the code area data of the deformation step, runs the QR or Data Matrix complementer on it
 * if the mode asks for that, and keeps the outcome for the next step. The tree node makes a unit,
 * the unit makes a processor on top of its parent's, and the processor computes the data on
 * request. Units and processors hold only a pointer to the node's mode setting, so the node has to
 * outlive them.
 */
#include "decode/images/complemented_image_step.h"

#include "decode/images/datamatrix_complementer.h"
#include "decode/images/qr_complementer.h"
#include "pipeline/function_log.h"
#include "platform/base/errorcodes.h"
#include "platform/base/hash.h"
#include "settings/mode_values.h"

namespace orvane::lvx {

DP_ComplementedBarcodeImage::DP_ComplementedBarcodeImage(const OVRef<DP_DeformationResistedBarcodeImage>& parent,
                                                         const BarcodeComplementModeSetting* modeSetting)
    : DP_Template(parent), modeSetting(modeSetting) {
    SetTypeName("DP_ComplementedBarcodeImage");
    // Gives the step a transform from the start; CalcEntityData takes it over again once the
    // parent has its data.
    if (parent) InheritTransformMat(*parent);
}

DP_ComplementedBarcodeImage::DP_ComplementedBarcodeImage(const DP_ComplementedBarcodeImage& other)
    : DP_Template(other), modeSetting(other.modeSetting) {
    // False keeps the copying from starting a computation: if the other has no data yet, the copy
    // has none either. Otherwise the copy gets an info object of its own.
    const auto source = const_cast<DP_ComplementedBarcodeImage&>(other).GetEntityData(false);
    if (source) SetEntityData(MakeOVRefOfObject<LVXCodeAreaInfo>(*source));
}

void DP_ComplementedBarcodeImage::CalcEntityData() {
    const FunctionLog log(5, "DP_ComplementedBarcodeImage_CalcEntityData");
    const OVRef<DP_DeformationResistedBarcodeImage> parent = GetParentProcessor();
    const OVRef<LVXCodeAreaInfo> source = parent ? parent->GetEntityData(true) : nullptr;
    if (!source) return;
    // The count belongs to the parent's info, which several complement steps may share, hence the
    // atomic step. It goes up before the copy is made, so the copy carries the new count.
    ++source->complementUses.Atomic();
    const auto info = MakeOVRefOfObject<LVXCodeAreaInfo>(*source);
    // Set before the complementing, so that the early return below still leaves data behind.
    SetEntityData(info);

    // An area that already has a decoded result goes on without complementing, as does any area in
    // another mode.
    if (modeSetting->GetMode() == BCM_GENERAL && !info->decodedResult) {
        LVX_CodeArea& codeArea = *info->codeArea;
        OVContourImg* contourImage = info->contourImage.get();
        // QR is asked for first; an area of neither format passes through without a complementer.
        if (codeArea.formats.IsFormat(BFG_QR)) {
            QRCodeComplementer(info->image, &codeArea, contourImage).Complement();
        } else if (codeArea.formats.IsFormat(BFG_DATAMATRIX)) {
            DataMatrixCodeComplementer(info->image, &codeArea, contourImage, codeArea.moduleSize).Complement();
        }
        if (contourImage && contourImage->IsNeedExiting()) return;
    }
    // The constructor's copy can date from before the parent computed its data, so the transform
    // is taken over anew.
    InheritTransformMat(*parent);
}

// Puts the caller's corners in place of the computed ones. If the step has no data yet, it is
// built from the parent's without complementing, and because it is then set, it becomes the step's
// data.
int DP_ComplementedBarcodeImage::SetCodeAreaLocation(const CQuadrilateral& location, const double matrix[9]) {
    OVRef<LVXCodeAreaInfo> info = GetEntityData(false);
    if (!info) {
        const OVRef<DP_DeformationResistedBarcodeImage> parent = GetParentProcessor();
        const OVRef<LVXCodeAreaInfo> source = parent ? parent->GetEntityData(true) : nullptr;
        if (!source) return EC_NULL_ARGUMENT;
        InheritTransformMat(*parent);
        info = MakeOVRefOfObject<LVXCodeAreaInfo>(*source);
        SetEntityData(info);
    }
    if (!info->codeArea) return EC_NULL_ARGUMENT;
    OV_Quad quad;
    // Converted before the vertices are written, so a refused quadrilateral leaves the old ones in
    // place.
    if (!ConvertInputQuadrilateralToOVQuad(location, matrix, quad)) return EC_QUADRILATERAL_INVALID;
    info->codeArea->SetVertices(quad.GetVertices());
    return EC_OK;
}

const CImageData* DW_ComplementedBarcodeImage::GetImageData() const {
    // False makes this a plain look at what exists: before the data is computed the caller gets
    // null. The pointer returned belongs to the info, so it must not be kept beyond the
    // processor's data.
    const OVRef<LVXCodeAreaInfo> info = mProcessor ? mProcessor->GetEntityData(false) : nullptr;
    return info ? info->image.get() : nullptr;
}

CQuadrilateral DW_ComplementedBarcodeImage::GetLocation() const {
    const OVRef<LVXCodeAreaInfo> info = mProcessor ? mProcessor->GetEntityData(false) : nullptr;
    return info && info->codeArea ? info->codeArea->ConvertToQuadrilateral() : CQuadrilateral();
}

int DW_ComplementedBarcodeImage::SetLocation(const CQuadrilateral& location, const double matrix[9]) {
    return mProcessor ? mProcessor->SetCodeAreaLocation(location, matrix) : EC_OK;
}

void DW_ComplementedBarcodeImage::CreateData() {
    const FunctionLog log(5, "DW_ComplementedBarcodeImage_CreateData");
    // Without a parent no processor is set, and the getters then answer with null or a default
    // quadrilateral.
    if (DW_DeformationResistedBarcodeImage* parent = GetParentWrapper()) {
        SetProcessor(MakeOVRefOfObject<DP_ComplementedBarcodeImage>(parent->GetData(false), modeSetting));
    }
}

void DW_ComplementedBarcodeImage::CopySettings(const DW_ComplementedBarcodeImage& other) {
    // Only the pointer is copied, so both units refer to the setting of the same node.
    modeSetting = other.modeSetting;
}

PN_ComplementedBarcodeImage::PN_ComplementedBarcodeImage(OVParameterTree* tree,
                                                         PN_DeformationResistedBarcodeImage* parent,
                                                         const BarcodeComplementModeSetting& modeSetting)
    : OVDelayObj(IRUT_COMPLEMENTED_BARCODE_IMAGE, tree, parent), modeSetting(modeSetting) {
    SetSingleModeHash(CalcModeHash(this->modeSetting));
    CommonFillAllHashId();
}

OVRef<DW_Base> PN_ComplementedBarcodeImage::CalcData(const std::string& hashId, OVRegionObject* region, void*) {
    const auto unit = MakeStepUnit<DW_ComplementedBarcodeImage>(hashId, region);
    // Has to be filled in before CreateData runs, which passes the pointer on to the processor.
    unit->modeSetting = &modeSetting;
    return unit;
}

}  // namespace orvane::lvx
