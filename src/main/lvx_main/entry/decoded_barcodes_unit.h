#pragma once

#include "main/lvx_main/entry/section_unit.h"
#include "pipeline/decoded_barcode.h"

namespace orvane::lvx {

// The barcodes that the decoding section read in one zone.
class BarcodeDecodeResultUnit
    : public SectionUnit<BarcodeDecodeResultUnit, intermediate_results::CDecodedBarcodesUnit, DecodeBarcodeObject> {
public:
    using SectionUnit::SectionUnit;
    int GetType() const override { return IRUT_DECODED_BARCODES; }
    const intermediate_results::CDecodedBarcodeElement* GetDecodedBarcode(int index) const override;
    const intermediate_results::CDecodedBarcodeElement* operator[](int index) const override {
        return GetDecodedBarcode(index);
    }
    void RemoveAllDecodedBarcodes() override { ClearElements(); }
    int SetDecodedBarcode(const intermediate_results::CDecodedBarcodeElement* element,
                          const double matrix[9]) override;  // in place of all others
    int RemoveDecodedBarcode(int index) override { return RemoveElement(index); }
};

}  // namespace orvane::lvx
