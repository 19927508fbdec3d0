/*
 * Declares the step that turns a localized barcode and the grey image of the parent step into the
 * image for decoding, in three layers. The tree node keeps the mode setting and hands out a
 * wrapper for a hash id and region. The wrapper carries the localized barcode and the settings,
 * and the processor takes the same inputs through its constructor. The processor's result is an
 * LVXCodeAreaInfo, which holds the image together with its code area. The settings travel as plain
 * pointers, so their owners have to outlive the wrappers and processors.
 */
#pragma once

#include <string>

#include "main/lvx_main/entry/public/barcode_elements.h"
#include "pipeline/code_area_info.h"
#include "pipeline/localized_barcode_object.h"
#include "pipeline/step_unit.h"
#include "platform/base/ovref.h"
#include "platform/imaging/steps/image_steps.h"
#include "settings/deformation_complement_settings.h"
#include "settings/settings_forward.h"

namespace orvane::lvx {

// Makes the image that a localized barcode is decoded in: straightened, or cut out of the grey image.
class DP_DeformationResistedBarcodeImage : public DP_Template<LVXCodeAreaInfo, DP_GrayTransformImage> {
public:
    DP_DeformationResistedBarcodeImage(const OVRef<LocalizedBarcodeObject>& localizedBarcode,
                                       const OVRef<DP_GrayTransformImage>& parent,
                                       LVX_BarcodeReaderTaskSetting* taskSetting,
                                       const DeformationResistingModeSetting* modeSetting);
    DP_DeformationResistedBarcodeImage(const DP_DeformationResistedBarcodeImage& other);  // own copy of the image

    // An image from outside; the matrix maps the source image to it.
    int SetEntityFromBarcode(const CDeformationResistedBarcode& barcode, const double matrix[9]);

protected:
    void CalcEntityData() override;

private:
    bool FetchGreyImage(bool inheritTransform);
    void TakeLocatedImage();
    void PrepareCodeImage();
    OVRef<LVX_CodeArea> MapZoneToGreyImage();
    bool StraightenCode(LVXCodeAreaInfo& info);
    bool CutOutCode(LVXCodeAreaInfo& info);

    OVRef<LocalizedBarcodeObject> localizedBarcode;
    LVX_BarcodeReaderTaskSetting* taskSetting;
    const DeformationResistingModeSetting* modeSetting;
    OVRef<OVMatrix> grayImage;
};

// Has no constructor of its own: the inputs below start out null and are filled in from outside.
// CreateData takes no arguments, so what it needs must be in these fields by the time it runs.
class DW_DeformationResistedBarcodeImage
    : public StepUnit<DW_DeformationResistedBarcodeImage, intermediate_results::CDeformationResistedBarcodeImageUnit,
                      DP_DeformationResistedBarcodeImage, DW_TransformedGrayscaleImage> {
public:
    int GetType() const override { return IRUT_DEFORMATION_RESISTED_BARCODE_IMAGE; }
    CDeformationResistedBarcode GetDeformationResistedBarcode() const override;
    int SetDeformationResistedBarcode(const CDeformationResistedBarcode& barcode, const double matrix[9]) override;

    void CreateData() override;
    void PrepareInputData() override;
    void CopySettings(const DW_DeformationResistedBarcodeImage& other);

    const DeformationResistingModeSetting* modeSetting = nullptr;  // the node's
    OVRef<LocalizedBarcodeObject> localizedBarcode;
    LVX_BarcodeReaderTaskSetting* taskSetting = nullptr;
};

// First step of the decoding tree; its regions are localized barcodes.
class PN_DeformationResistedBarcodeImage
    : public OVDelayObj<DW_DeformationResistedBarcodeImage, PN_TransformedGrayscaleImage> {
public:
    PN_DeformationResistedBarcodeImage(OVParameterTree* tree, PN_TransformedGrayscaleImage* parent,
                                       const DeformationResistingModeSetting& modeSetting,
                                       LVX_BarcodeReaderTaskSetting* taskSetting);
    OVRef<DW_Base> CalcData(const std::string& hashId, OVRegionObject* region, void* extra) override;

    // Held by value, so the reference given to the constructor need not live on. Wrappers point to
    // this member, which means that the node must stay in place while they are in use.
    DeformationResistingModeSetting modeSetting;
    // The pointer itself is fixed for the node's life, but the setting behind it can still be
    // changed through it.
    LVX_BarcodeReaderTaskSetting* const taskSetting;
};

}  // namespace orvane::lvx
