#include <exception>
#include <vector>

#include "main/lvx_main/entry/barcode_result_item.h"
#include "main/lvx_main/entry/decoded_barcodes_result.h"
#include "main/lvx_main/entry/lvx_image.h"
#include "main/lvx_main/entry/module_exports.h"

using namespace orvane;

LVX_EXPORT basic_structures::LMRItemBase* LVX_CreateBarcodeResultItem(OVRegionObject* region) {
    try {
        const auto* element = dynamic_cast<const lvx::intermediate_results::CDecodedBarcodeElement*>(region);
        if (!element) return nullptr;
        auto* item = new lvx::BarcodeResultItemImp(*element);
        item->retain();
        return item;
    } catch (const std::exception&) {
        return nullptr;
    }
}

LVX_EXPORT basic_structures::ResultImpBase* LVX_CreateDecodedBarcodesResult(
    const std::vector<OVRef<basic_structures::LMRItemBase>>* items, const basic_structures::ResultImpBase* base) {
    try {
        if (!base) return nullptr;
        auto* result = new lvx::DecodedBarcodesResultImp(items, *base);
        result->retain();
        return result;
    } catch (const std::exception&) {
        return nullptr;
    }
}

LVX_EXPORT OVRegionObject* LVX_ConvertElement(CRegionObjectElement* element) {
    return dynamic_cast<OVRegionObject*>(element);
}

LVX_EXPORT void LVX_CreateIntermediateResultUnits(OVIntermediateResult* result,
                                                  const std::vector<OVRef<OVRegionObject>>* elements,
                                                  OVRegionObject* region, const char* taskUnitHashId) {
    if (!result || !elements || !region || !taskUnitHashId) return;
    try {
        lvx::CreateIntermediateResultUnits(*result, *elements, taskUnitHashId, region->GetSourceImageObject().get());
    } catch (const std::exception&) {  // the result keeps the units that it has
    }
}
