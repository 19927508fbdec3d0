/*
 * Sets up the scaling step as three linked types on top of the complemented image's own three. The
 * node keeps the scale setting and answers CalcData with a result unit, which exposes the image
 * and is tied to the data object by its template arguments. Unit and data object hold only a
 * pointer to the setting, so the setting has to outlive their use of it.
 */
#pragma once

#include <string>

#include "decode/images/complemented_image_step.h"
#include "main/lvx_main/entry/public/barcode_elements.h"
#include "pipeline/code_area_info.h"
#include "pipeline/step_unit.h"
#include "platform/base/ovref.h"
#include "settings/small_mode_settings.h"

namespace orvane::lvx {

// Brings a code's modules to a size that the decoders read well.
class DP_ScaleBarcodeImage : public DP_Template<LVXCodeAreaInfo, DP_ComplementedBarcodeImage> {
public:
    DP_ScaleBarcodeImage(const OVRef<DP_ComplementedBarcodeImage>& parent, const BarcodeScaleModeSetting* modeSetting);
    DP_ScaleBarcodeImage(const DP_ScaleBarcodeImage& other);  // own copy of the image

    int SetImageData(const CImageData& image);

protected:
    void CalcEntityData() override;

private:
    // Borrowed, not owned.
    const BarcodeScaleModeSetting* modeSetting;
};

class DW_ScaleBarcodeImage : public StepUnit<DW_ScaleBarcodeImage, intermediate_results::CScaledBarcodeImageUnit,
                                             DP_ScaleBarcodeImage, DW_ComplementedBarcodeImage> {
public:
    int GetType() const override { return IRUT_SCALED_BARCODE_IMAGE; }
    const CImageData* GetImageData() const override;
    int SetImageData(const CImageData* imageData) override;

    void CreateData() override;
    void CopySettings(const DW_ScaleBarcodeImage& other);

    const BarcodeScaleModeSetting* modeSetting = nullptr;  // the node's
};

class PN_ScaleBarcodeImage : public OVDelayObj<DW_ScaleBarcodeImage, PN_ComplementedBarcodeImage> {
public:
    PN_ScaleBarcodeImage(OVParameterTree* tree, PN_ComplementedBarcodeImage* parent,
                         const BarcodeScaleModeSetting& modeSetting);
    OVRef<DW_Base> CalcData(const std::string& hashId, OVRegionObject* region, void* extra) override;
    // The address of the node's own member, valid only as long as the node lives.
    const BarcodeScaleModeSetting* GetScaleModeSetting() const { return &modeSetting; }

private:
    // Held by value, so the setting passed to the constructor may go away afterwards.
    BarcodeScaleModeSetting modeSetting;
};

}  // namespace orvane::lvx
