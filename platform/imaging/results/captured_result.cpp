/*
 * Keeps the items of a captured result as counted references and lets callers add, find and remove
 * them through public pointers. An item is stored as LMRItemBase but known outside by the face it
 * has set, so lookups compare faces, while the external add casts back to the base. Copies of a
 * result share the items but not the list.
 */
#include "platform/imaging/results/captured_result.h"

#include <algorithm>

#include "platform/base/errorcodes.h"

namespace orvane::basic_structures {

LMRItemBase::LMRItemBase() = default;
LMRItemBase::~LMRItemBase() = default;

// mFace is left out because it points at the other object; the class of the copy sets its own.
LMRItemBase::LMRItemBase(const LMRItemBase& other)
    : OVObjectBase(other),
      mTargetDefName(other.mTargetDefName),
      mTaskName(other.mTaskName),
      mReference(other.mReference) {}

CCapturedResultItem* LMRItemBase::RetainCache() {
    retain();
    return mFace;
}

void LMRItemBase::SetNames(const std::string& targetDefName, const std::string& taskName) {
    mTargetDefName = targetDefName;
    mTaskName = taskName;
}

ResultImpBase::ResultImpBase(const std::string& sourceImageHashId, uint64_t value, int code, const std::string& error)
    : mSourceImageHashId(sourceImageHashId), mValue(value), mCode(code), mError(error) {}

ResultImpBase::ResultImpBase(const ResultImpBase& other)
    : OVObjectBase(other),
      mSourceImageHashId(other.mSourceImageHashId),
      mValue(other.mValue),
      mCode(other.mCode),
      mError(other.mError),
      mItems(other.mItems) {}

ResultImpBase::~ResultImpBase() = default;

void ResultImpBase::GetSourceImageRotationMatrix(double matrix[9]) const {
    // In a matrix of three columns the diagonal lies at 0, 4 and 8, so this writes the identity. A
    // null matrix ends the loop before the first write.
    for (int i = 0; matrix && i < 9; ++i) matrix[i] = i % 4 == 0;
}

void ResultImpBase::AddResultItem(const OVRef<LMRItemBase>& item) {
    if (item) mItems.push_back(item);
}

void ResultImpBase::AddResultItems(const std::vector<OVRef<LMRItemBase>>& items) {
    for (const OVRef<LMRItemBase>& item : items) AddResultItem(item);
}

int ResultImpBase::AddResultItemExternal(const CCapturedResultItem* item) {
    if (!item) return EC_NULL_ARGUMENT;
    // The cast crosses from the interface to the counted base and gives null for an object that
    // does not derive from both.
    auto* counted = dynamic_cast<LMRItemBase*>(const_cast<CCapturedResultItem*>(item));
    if (!counted) return EC_VALUE_INVALID;
    mItems.emplace_back(counted);
    return EC_OK;
}

std::vector<OVRef<LMRItemBase>>::const_iterator ResultImpBase::Find(const CCapturedResultItem* item) const {
    return std::find_if(mItems.begin(), mItems.end(),
                        [item](const OVRef<LMRItemBase>& known) { return known->GetPublicFace() == item; });
}

int ResultImpBase::RemoveResultItem(const CCapturedResultItem* item) {
    const auto found = Find(item);
    // Null is refused by itself, since an item without a face would compare equal to it.
    if (!item || found == mItems.end()) return EC_INDEX_INVALID;
    mItems.erase(found);
    return EC_OK;
}

bool ResultImpBase::HasResultItem(const CCapturedResultItem* item) const { return item && Find(item) != mItems.end(); }

CCapturedResultBase* ResultImpBase::RetainCache() {
    retain();
    return mFace;
}

}  // namespace orvane::basic_structures
