#pragma once

#include <cstdint>
#include <mutex>
#include <utility>
#include <vector>

#include "decode/modes/deblur_records.h"
#include "decode/units/decode_unit.h"
#include "main/lvx_main/entry/public/barcode_elements.h"
#include "pipeline/code_area_info.h"
#include "pipeline/localized_barcode_object.h"
#include "platform/base/ovref.h"
#include "platform/imaging/ov_matrix.h"
#include "platform/imaging/regions/source_image_object.h"
#include "platform/imaging/steps/result_unit.h"
#include "platform/imaging/steps/step_templates.h"
#include "settings/settings_forward.h"

namespace orvane::lvx {

class DecodeBarcodeObject;
class DP_ScaleBarcodeImage;
class DW_ScaleBarcodeImage;
class PN_ScaleBarcodeImage;

class DP_DeblurModes : public DP_Template<DecodeBarcodeObject, DP_ScaleBarcodeImage> {
public:
    explicit DP_DeblurModes(const OVRef<OVSourceImageObject>& sourceImageObject);
    DP_DeblurModes(const DP_DeblurModes& other);  // own copy of the decoded barcode
    ~DP_DeblurModes() override;
    int SetDecodedBarcode(const intermediate_results::CDecodedBarcodeElement* element, const double matrix[9]);

    OVRef<OVMatrix> image;  // that the result was read from
    int stopCount = 100;    // above 0: a result does not stop its batch
};

class DW_DeblurModes : public intermediate_results::CDecodedBarcodesUnit,
                       public DW_BaseTemplate<DP_DeblurModes, DW_ScaleBarcodeImage> {
public:
    DW_DeblurModes();
    DW_DeblurModes(const DW_DeblurModes& other);  // the decoded barcode and the settings only
    ~DW_DeblurModes() override;

    int GetType() const override { return IRUT_DECODED_BARCODES; }
    CIntermediateResultUnit* Clone() const override;
    CIntermediateResultUnit* Retain() override;
    void Release() override;
    int Replace(CIntermediateResultUnit* unit) override;
    int GetCount() const override;
    const intermediate_results::CDecodedBarcodeElement* GetDecodedBarcode(int index) const override;
    const intermediate_results::CDecodedBarcodeElement* operator[](int index) const override;
    void RemoveAllDecodedBarcodes() override;
    int SetDecodedBarcode(const intermediate_results::CDecodedBarcodeElement* element, const double matrix[9]) override;
    int RemoveDecodedBarcode(int index) override;
    void CalcDataEntity(DP_CommonBase* processor) override;  // the deblur-mode loop
    void CreateData() override;
    void PrepareInputData() override {}

    uint64_t formats = 0;  // of the node, where the localized barcode still wants them
    int returnZoneClarity = 0;
    int deblurLevel = 9;
    int maxThreads = 1;
    const std::vector<LVX_BarcodeFormatSpecification*>* formatSpecifications = nullptr;
    std::vector<DeblurModeSetting>* deblurModes = nullptr;  // of the node; their models are made on first demand
    LVX_BarcodeReaderTaskSetting* taskSetting = nullptr;
    PN_ScaleBarcodeImage* parentNode = nullptr;  // its scale setting and data
    OVRef<LocalizedBarcodeObject> localizedBarcode;
    OVRef<LVXCodeAreaInfo> codeAreaInfo;
    OVRef<OVMatrix> locatedTransform;                                       // region to located image
    bool* locBinTried = nullptr;                                            // of the localized barcode
    std::vector<std::pair<int, CodeAreaGrayImgHistInfo>> grayImageRecords;  // key: DM_ values
    std::vector<OnedDeblurInfo> deblurRecords;
    std::mutex recordsMutex;  // guards the two lists
};

}  // namespace orvane::lvx
