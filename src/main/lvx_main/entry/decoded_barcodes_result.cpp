/*
 * Builds the barcode result of a page and gives checked access to its items, which are kept in
 * ResultImpBase.
 */
#include "main/lvx_main/entry/decoded_barcodes_result.h"

#include "platform/base/errorcodes.h"

namespace orvane::lvx {

DecodedBarcodesResultImp::DecodedBarcodesResultImp(const std::vector<OVRef<basic_structures::LMRItemBase>>* items,
                                                   const ResultImpBase& base)
    : ResultImpBase(base) {
    // A null list gives a result without items.
    if (items) AddResultItems(*items);
    SetCProductResultPtr(this);
}

const CBarcodeResultItem* DecodedBarcodesResultImp::GetItem(int index) const {
    // Null for an index out of range and also for an item that isn't a barcode.
    return index >= 0 && index < GetItemsCount() ? dynamic_cast<const CBarcodeResultItem*>(GetItems()[index].get())
                                                 : nullptr;
}

CDecodedBarcodesResult* DecodedBarcodesResultImp::RetainCache() {
    ResultImpBase::RetainCache();
    return this;
}

int DecodedBarcodesResultImp::AddItem(const CBarcodeResultItem* item) {
    if (!item) return EC_NULL_ARGUMENT;
    CBarcodeResultItem* copy = item->Clone();
    if (!copy) return EC_VALUE_INVALID;
    const int code = AddResultItemExternal(copy);
    // Gives back the reference that came with the clone, whether or not the item was accepted, so
    // a refused copy doesn't leak.
    copy->ReleaseCache();
    return code;
}

}  // namespace orvane::lvx
