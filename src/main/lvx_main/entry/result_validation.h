#pragma once

#include "pipeline/decoded_barcode.h"
#include "platform/imaging/graph/reference_filter.h"
#include "settings/task_setting.h"

namespace orvane::lvx {

enum ValidationAnswer : int { VA_REFUSED = -1, VA_SHORT_OR_REPEATED = 0, VA_ACCEPTED = 1 };

// Whether the task wants the result. An object is tested once; every later call answers 0.
int ValidateDecodedBarcode(DecodeBarcodeObject& object, const LVX_BarcodeReaderTaskSetting& task);
bool PassesFormatSpecification(const DecodeBarcodeObject& object, const LVX_BarcodeFormatSpecification* specification);

// Which barcodes of a target region reach the application.
class LVXBarcodeFilterCondition : public OVFilterConditionBase {
public:
    explicit LVXBarcodeFilterCondition(const OVRef<OV_BarcodeFilteringConditionSetting>& setting);
    bool Check(OVRegionObject* region) override;

private:
    OVRef<OV_BarcodeFilteringConditionSetting> mSetting;
    LazyTextPattern mPattern;
};

}  // namespace orvane::lvx
