/*
 * Gives a step whose data are a list of references a set of item operations, each run under
 * mEntityLock. They fetch the list with GetEntityData(false) on each call and edit it in place, so
 * others that hold the same list see the change. An index outside the list changes nothing.
 */
#pragma once

#include <mutex>

#include "platform/base/errorcodes.h"
#include "platform/base/ovarray.h"
#include "platform/base/ovref.h"
#include "platform/imaging/steps/step_templates.h"

namespace orvane::lvx {

// A step whose data are a list, which receivers may edit once it was computed.
template <class Item, class DP_prev>
class DP_ListStep : public DP_Template<OVVector<OVRef<Item>>, DP_prev> {
public:
    using List = OVVector<OVRef<Item>>;
    using DP_Template<List, DP_prev>::DP_Template;

    // GetItem, ReplaceItem and RemoveItem call this while they hold mEntityLock, so the lock must
    // be one that a thread can take again.
    int CountItems() {
        const std::lock_guard lock(this->mEntityLock);
        const OVRef<List> list = this->GetEntityData(false);
        return list ? static_cast<int>(list->size()) : 0;
    }
    OVRef<Item> GetItem(int index) {  // empty outside the list
        const std::lock_guard lock(this->mEntityLock);
        // The check and the access share one lock, so the list can't shrink between them through
        // these methods.
        return index >= 0 && index < CountItems() ? (*this->GetEntityData(false))[index] : OVRef<Item>();
    }
    int ReplaceItem(int index, const OVRef<Item>& item) {
        const std::lock_guard lock(this->mEntityLock);
        // A missing list counts as 0 items, so this test also keeps the access below from an empty
        // reference.
        if (index < 0 || index >= CountItems()) return EC_INDEX_INVALID;
        (*this->GetEntityData(false))[index] = item;
        return EC_OK;
    }
    int RemoveItem(int index) {
        const std::lock_guard lock(this->mEntityLock);
        if (index < 0 || index >= CountItems()) return EC_INDEX_INVALID;
        const OVRef<List> list = this->GetEntityData(false);
        // Later items move down by one, so an index taken before the removal may now name another
        // item.
        list->erase(list->begin() + index);
        return EC_OK;
    }
    void RemoveAllItems() {
        const std::lock_guard lock(this->mEntityLock);
        // The list itself stays, only empty, so AppendItem still finds one afterwards.
        if (const OVRef<List> list = this->GetEntityData(false)) list->clear();
    }

protected:
    void AppendItem(const OVRef<Item>& item) {  // to an existing list
        const std::lock_guard lock(this->mEntityLock);
        this->GetEntityData(false)->push_back(item);
    }
};

}  // namespace orvane::lvx
