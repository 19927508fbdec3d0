/*
 * Declares the pipeline step that completes the zone of a QR or DataMatrix code, building on the
 * deformation-resisted image step. A node in the parameter tree holds the mode setting and
 * produces units for regions; a unit answers for image and location and creates the processor,
 * which computes the zone or takes one set from outside. The setting travels down this chain as a
 * pointer, so the node has to outlive the units and processors that use it.
 */
#pragma once

#include <string>

#include "decode/images/deformation_resisted_image_step.h"
#include "main/lvx_main/entry/public/barcode_elements.h"
#include "pipeline/code_area_info.h"
#include "pipeline/step_unit.h"
#include "platform/base/ovref.h"
#include "settings/deformation_complement_settings.h"

namespace orvane::lvx {

// Corrects the zone of a QR or DataMatrix code in its image.
class DP_ComplementedBarcodeImage : public DP_Template<LVXCodeAreaInfo, DP_DeformationResistedBarcodeImage> {
public:
    DP_ComplementedBarcodeImage(const OVRef<DP_DeformationResistedBarcodeImage>& parent,
                                const BarcodeComplementModeSetting* modeSetting);
    DP_ComplementedBarcodeImage(const DP_ComplementedBarcodeImage& other);  // own copy of the zone

    // The matrix maps the source image to the coordinates of the location.
    int SetCodeAreaLocation(const CQuadrilateral& location, const double matrix[9]);

protected:
    void CalcEntityData() override;

private:
    const BarcodeComplementModeSetting* modeSetting;
};

class DW_ComplementedBarcodeImage
    : public StepUnit<DW_ComplementedBarcodeImage, intermediate_results::CComplementedBarcodeImageUnit,
                      DP_ComplementedBarcodeImage, DW_DeformationResistedBarcodeImage> {
public:
    int GetType() const override { return IRUT_COMPLEMENTED_BARCODE_IMAGE; }
    const CImageData* GetImageData() const override;
    CQuadrilateral GetLocation() const override;
    // Location and matrix come from the caller here, not from a calculation. The array must hold
    // nine values: as a parameter it is a mere pointer, whatever size it states.
    int SetLocation(const CQuadrilateral& location, const double matrix[9]) override;

    void CreateData() override;
    void CopySettings(const DW_ComplementedBarcodeImage& other);

    const BarcodeComplementModeSetting* modeSetting = nullptr;  // the node's
};

class PN_ComplementedBarcodeImage : public OVDelayObj<DW_ComplementedBarcodeImage, PN_DeformationResistedBarcodeImage> {
public:
    PN_ComplementedBarcodeImage(OVParameterTree* tree, PN_DeformationResistedBarcodeImage* parent,
                                const BarcodeComplementModeSetting& modeSetting);
    OVRef<DW_Base> CalcData(const std::string& hashId, OVRegionObject* region, void* extra) override;

    // Held by value, so the setting passed to the constructor may go away afterwards.
    BarcodeComplementModeSetting modeSetting;
};

}  // namespace orvane::lvx
