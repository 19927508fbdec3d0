#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "decode/modes/deblur_modes_step.h"
#include "pipeline/images/scaled_image_step.h"
#include "platform/base/ovref.h"
#include "settings/deblur_mode_setting.h"
#include "settings/settings_forward.h"

namespace orvane::lvx {

// Last step of the decoding tree: tries one way after another of preparing and decoding a localized barcode.
class PN_DeblurModes : public OVDelayObj<DW_DeblurModes, PN_ScaleBarcodeImage> {
public:
    PN_DeblurModes(OVParameterTree* tree, PN_ScaleBarcodeImage* parent, const std::vector<DeblurModeSetting>& modes,
                   const std::vector<LVX_BarcodeFormatSpecification*>* formatSpecifications, uint64_t formatIds,
                   int maxThreads, int returnZoneClarity, const std::string& tag,
                   LVX_BarcodeReaderTaskSetting* taskSetting);
    OVRef<DW_Base> CalcData(const std::string& hashId, OVRegionObject* region, void* extra) override;
    void SetRequiredData(OVRegionObject* region, void* extra, DW_Base* wrapper) override;
    void PrepareParentData(OVRegionObject*, void*) override {}  // the loop asks for the scaled image when it needs it

private:
    std::vector<DeblurModeSetting> deblurModes;
    const std::vector<LVX_BarcodeFormatSpecification*>* const formatSpecifications;
    const uint64_t formatIds;
    const int maxThreads;
    const int returnZoneClarity;
    LVX_BarcodeReaderTaskSetting* const taskSetting;
};

}  // namespace orvane::lvx
