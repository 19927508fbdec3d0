/*
 * Joins the public barcode result interface with the common result base. The class adds no data of
 * its own: its methods pass calls on to ResultImpBase, which keeps the items, the error state and
 * the reference count.
 */
#pragma once

#include <vector>

#include "main/lvx_main/entry/public/barcode_result.h"
#include "platform/base/ovref.h"
#include "platform/imaging/results/captured_result.h"

namespace orvane::lvx {

// The barcodes of a page, as the application gets them.
class DecodedBarcodesResultImp : public CDecodedBarcodesResult, public basic_structures::ResultImpBase {
public:
    // Takes over the general data of the page by copying base, then adds the items.
    DecodedBarcodesResultImp(const std::vector<OVRef<basic_structures::LMRItemBase>>* items, const ResultImpBase& base);

    // The text belongs to the result, so a caller who needs it longer has to copy it.
    const char* GetSourceImageHashId() const override { return GetSourceImageHashIdBase().c_str(); }
    uint64_t GetResultBaseValue() const override { return GetValueBase(); }
    // The qualified name is needed: a plain call would find this override and recurse without end.
    void GetSourceImageRotationMatrix(double matrix[9]) const override {
        ResultImpBase::GetSourceImageRotationMatrix(matrix);
    }
    int GetResultBaseCode() const override { return GetCodeBase(); }
    const char* GetErrorString() const override { return GetErrorStringBase().c_str(); }
    int GetItemsCount() const override { return static_cast<int>(GetItems().size()); }
    const CBarcodeResultItem* GetItem(int index) const override;
    int RemoveItem(const CBarcodeResultItem* item) override { return RemoveResultItem(item); }
    bool HasItem(const CBarcodeResultItem* item) const override { return HasResultItem(item); }
    // Shares the range check of GetItem, so a bad index gives null here too.
    const CBarcodeResultItem* operator[](int index) const override { return GetItem(index); }
    CDecodedBarcodesResult* RetainCache() override;
    void ReleaseCache() override { ResultImpBase::ReleaseCache(); }
    int AddItem(const CBarcodeResultItem* item) override;  // keeps a copy
};

}  // namespace orvane::lvx
