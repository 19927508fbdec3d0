#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "decode/images/scaled_image_step.h"
#include "decode/modes/deblur_modes_step.h"
#include "platform/base/ovref.h"
#include "settings/deblur_mode_setting.h"
#include "settings/settings_forward.h"

namespace orvane::lvx {

// What a task asks of the decoding of its zones, whichever way they were prepared.
struct ZoneDecodingRequest {
    const std::vector<LVX_BarcodeFormatSpecification*>* formatSpecifications;
    uint64_t formatIds;
    int maxThreads = 1;
    int returnZoneClarity = 0;
    LVX_BarcodeReaderTaskSetting* taskSetting = nullptr;
};

// Last step of the decoding tree: tries one way after another of preparing and decoding a localized barcode.
class PN_DeblurModes : public OVDelayObj<DW_DeblurModes, PN_ScaleBarcodeImage> {
public:
    PN_DeblurModes(OVParameterTree* tree, PN_ScaleBarcodeImage* parent, const std::vector<DeblurModeSetting>& modes,
                   const ZoneDecodingRequest& request, const std::string& tag);
    OVRef<DW_Base> CalcData(const std::string& hashId, OVRegionObject* region, void* extra) override;
    void SetRequiredData(OVRegionObject* region, void* extra, DW_Base* wrapper) override;
    void PrepareParentData(OVRegionObject*, void*) override {}  // the loop asks for the scaled image when it needs it

private:
    std::vector<DeblurModeSetting> deblurModes;
    const ZoneDecodingRequest request;
};

}  // namespace orvane::lvx
