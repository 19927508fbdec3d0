#pragma once

#include <cstdint>

#include "localization/steps/barcode_locater_base.h"
#include "main/lvx_main/entry/public/barcode_elements.h"
#include "pipeline/barcode_size_settings.h"
#include "pipeline/code_area.h"
#include "pipeline/list_step.h"
#include "platform/base/ovref.h"
#include "platform/imaging/ov_matrix.h"
#include "platform/imaging/steps/image_steps.h"
#include "settings/settings_forward.h"

namespace orvane {
class LocalizationModeSetting;
}

namespace orvane::lvx {

// Finds the zones of a region that may hold a barcode, by one localization mode.
class DP_CandidateBarcodeZones : public DP_ListStep<LVX_CodeArea, DP_ProcessLineSet>, public DP_BarcodeLocaterBase {
public:
    DP_CandidateBarcodeZones(const OVRef<DP_ProcessLineSet>& parent, const LocalizationModeSetting* modeSetting,
                             uint64_t formats, LVX_BarcodeReaderTaskSetting* taskSetting);
    DP_CandidateBarcodeZones(const DP_CandidateBarcodeZones& other);  // own copies of the zones
    ~DP_CandidateBarcodeZones() override;

    // A zone from outside; the matrix maps the source image to the coordinates of its location.
    int AddZone(const CCandidateBarcodeZone& zone, const double matrix[9]);

    bool IsOutsideDecodedBarcodes(LVX_CodeArea* area) override;

    const LocalizationModeSetting* modeSetting;
    uint64_t formats;  // public mask
    OVRef<DP_ProcessContour> contourStep;
    OVRef<DP_TextFilteringImage> textFilterStep;
    OVRef<DP_EnhanceTextureImage> textureEnhanceStep;
    OVRef<DP_EnhanceGrayImage> grayEnhanceStep;
    OVRef<DP_BinarizeTextureImage> textureBinarizeStep;
    const OV_BinarizationModeSetting* binarizationSetting = nullptr;  // of textureBinarizeStep's node
    OVRef<BarcodeSizeSettings> sizeSettings;
    OVRef<OVMatrix> zoneImage;  // that zones are located on: binary, or the enhanced grey image

protected:
    void CalcEntityData() override;
    void ReleaseInputs() override;
    void PrepareInputs() override;

private:
    DP_CommonBase* ChooseZoneImage();  // the step that it comes from; null when there is none
};

}  // namespace orvane::lvx
