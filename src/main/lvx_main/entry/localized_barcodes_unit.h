/*
 * Gives a region's localized zones the public interface of CLocalizedBarcodesUnit, with
 * SectionUnit keeping the elements and this class adding typed access on top.
 */
#pragma once

#include "main/lvx_main/entry/section_unit.h"
#include "pipeline/localized_barcode_object.h"

namespace orvane::lvx {

// The zones that the localization section found in one region.
class BarcodeLocalizationResultUnit
    : public SectionUnit<BarcodeLocalizationResultUnit, intermediate_results::CLocalizedBarcodesUnit,
                         LocalizedBarcodeObject> {
public:
    using SectionUnit::SectionUnit;
    int GetType() const override { return IRUT_LOCALIZED_BARCODES; }
    const intermediate_results::CLocalizedBarcodeElement* GetLocalizedBarcode(int index) const override;
    // Goes through GetLocalizedBarcode, so both ways of reading share one cast and its null
    // result.
    const intermediate_results::CLocalizedBarcodeElement* operator[](int index) const override {
        return GetLocalizedBarcode(index);
    }
    void RemoveAllLocalizedBarcodes() override { ClearElements(); }
    int RemoveLocalizedBarcode(int index) override { return RemoveElement(index); }
    // Returns an error code, EC_OK on success; the list receives a copy, not the caller's element.
    int AddLocalizedBarcode(const intermediate_results::CLocalizedBarcodeElement* element,
                            const double matrix[9]) override;
    int SetLocalizedBarcode(int index, const intermediate_results::CLocalizedBarcodeElement* element,
                            const double matrix[9]) override;
};

}  // namespace orvane::lvx
