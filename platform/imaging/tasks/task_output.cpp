/*
 * Holds the outcome of one task: the creator turns regions into result items that get the target
 * and task names, other regions wait for filtering, and Finish records the code and sets the
 * status.
 */
#include "platform/imaging/tasks/task_output.h"

#include <utility>

namespace orvane {

OVTaskOutput::OVTaskOutput(const OVRef<OVRegionObject>& input, const OVRef<OVRegionObject>& eventRegion,
                           const std::string& taskName, bool needFilter, ResultItemCreator creator)
    : mInput(input),
      mEventRegion(eventRegion),
      mTargetDefName(input ? input->GetTargetROIDefName() : ""),
      mTaskName(taskName),
      mNeedFilter(needFilter),
      mCreator(creator) {}

OVTaskOutput::~OVTaskOutput() = default;

void OVTaskOutput::AppendResultsAsItem(const OVRef<OVRegionObject>& region) {
    if (!mCreator || !region) return;
    basic_structures::LMRItemBase* created = mCreator(region.get());
    if (!created) return;
    // Takes its own reference first; releasing the creator's before that could destroy the item.
    const OVRef<basic_structures::LMRItemBase> item(created);
    created->release();  // the one that came with it
    item->SetNames(mTargetDefName, mTaskName);
    mItems.push_back(item);
}

// Hands the regions over and leaves the list empty, so a second call in a row yields nothing.
std::vector<OVRef<OVRegionObject>> OVTaskOutput::TakeResultsToFilter() { return std::exchange(mToFilter, {}); }

OVTaskOutputAtomResult* OVTaskOutput::GetTaskResult(int index) const {
    return index >= 0 && index < GetResultCount() ? mResults[index].get() : nullptr;
}

void OVTaskOutput::Finish(int taskCode) {
    mTaskCode = taskCode;
    mStatus = 1;
}

}  // namespace orvane
