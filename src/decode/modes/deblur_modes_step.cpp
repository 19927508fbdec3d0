#include "decode/modes/deblur_modes_step.h"

#include "deblur/bars/oned_debluring.h"
#include "decode/images/scaled_image_step.h"
#include "pipeline/decoded_barcode.h"
#include "pipeline/function_log.h"

namespace orvane::lvx {

DP_DeblurModes::DP_DeblurModes(const OVRef<OVSourceImageObject>& sourceImageObject)
    : DP_Template(OVRef<DP_ScaleBarcodeImage>()) {
    SetTypeName("DP_DeblurModes");
    SetSourceImageObject(sourceImageObject);
}

DW_DeblurModes::DW_DeblurModes() = default;

DW_DeblurModes::DW_DeblurModes(const DW_DeblurModes& other)
    : formats(other.formats),
      returnZoneClarity(other.returnZoneClarity),
      deblurLevel(other.deblurLevel),
      maxThreads(other.maxThreads),
      formatSpecifications(other.formatSpecifications),
      deblurModes(other.deblurModes),
      codeAreaInfo(other.codeAreaInfo),
      locatedTransform(other.locatedTransform),
      locBinTried(other.locBinTried) {
    CopyIntermediateResultUnit(&other);
    if (other.mProcessor) mProcessor = MakeOVRefOfObject<DP_DeblurModes>(*other.mProcessor);
}

DW_DeblurModes::~DW_DeblurModes() = default;

void DW_DeblurModes::CreateData() {
    const FunctionLog log(5, "DW_DeblurModes_CreateData");
    const auto processor = MakeOVRefOfObject<DP_DeblurModes>(localizedBarcode->GetSourceImageObject());
    processor->SetTransformMatrix(GetTransforms());
    mProcessor = processor;
}

}  // namespace orvane::lvx
