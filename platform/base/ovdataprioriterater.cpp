/*
 * Walks through the combinations of ambiguous values from the cheapest to the dearest without
 * listing them all. Init puts the first value of each entry into mCurrent, which is the first
 * combination, and one change on the heap. Each update takes the next combination from the heap,
 * pushes those that follow from it, and writes its changes into mCurrent.
 */
#include "platform/base/ovdataprioriterater.h"

#include <algorithm>

namespace orvane {

OVDataPriorIterater::OVDataPriorIterater(int maxValueCount, const std::vector<AmbiguousIndexValuesInfo>& entries) {
    Init(maxValueCount, entries);
}

void OVDataPriorIterater::Init(int, const std::vector<AmbiguousIndexValuesInfo>& entries, bool, bool) {
    // Divided by priority + 1, so a higher priority makes a change cheaper: priority 0 costs 2^40,
    // priority 1 half of that. The large number keeps high priorities apart after integer division
    // and still leaves room for over eight million such steps in 64 bits.
    constexpr std::int64_t kCostOfCertainEntry = std::int64_t{1} << 40;
    mChoices.clear();
    mHeap.clear();
    mApplied.clear();
    mCurrent.clear();
    mMade = 0;
    for (const AmbiguousIndexValuesInfo& entry : entries) {
        const int index = static_cast<int>(mCurrent.size());
        // An entry without values counts as 0. With fewer than two values there is nothing to
        // choose, so it never enters mChoices.
        mCurrent.push_back(entry.values.empty() ? 0 : entry.values[0]);
        if (entry.values.size() < 2) continue;
        mChoices.push_back(
            {entry.values, index, kCostOfCertainEntry / (std::int64_t{std::max(entry.priority, 0)} + 1)});
    }
    // PushSuccessors relies on rising costs: replacing a change by one of the next choice must not
    // make a combination cheaper than its maker, or the order would break. Equal costs keep the
    // order of the entries.
    std::stable_sort(mChoices.begin(), mChoices.end(),
                     [](const Choice& a, const Choice& b) { return a.stepCost < b.stepCost; });
    if (!mChoices.empty()) Push(mChoices[0].stepCost, {{0, 1}});
}

bool OVDataPriorIterater::UpdateCurAmbiguousWordsArray() {
    if (mHeap.empty()) return false;
    std::pop_heap(mHeap.begin(), mHeap.end());
    Combination next = std::move(mHeap.back());
    mHeap.pop_back();
    // Must come before the changes are moved out of next below.
    PushSuccessors(next);

    // Puts the previous combination's entries back to their first values, as the new one may not
    // touch them.
    for (const Change& change : mApplied) mCurrent[mChoices[change.choice].entry] = mChoices[change.choice].values[0];
    mApplied = std::move(next.changes);
    for (const Change& change : mApplied) {
        mCurrent[mChoices[change.choice].entry] = mChoices[change.choice].values[change.slot];
    }
    return true;
}

void OVDataPriorIterater::Push(std::int64_t cost, std::vector<Change> changes) {
    mHeap.push_back({cost, mMade++, std::move(changes)});
    std::push_heap(mHeap.begin(), mHeap.end());
}

// Each combination has one maker: its last change moved on, joined by the next entry, or replaced by it.
void OVDataPriorIterater::PushSuccessors(const Combination& combination) {
    const Change last = combination.changes.back();
    const Choice& choice = mChoices[last.choice];
    if (last.slot + 1 < static_cast<int>(choice.values.size())) {
        std::vector<Change> changes = combination.changes;
        ++changes.back().slot;
        Push(combination.cost + choice.stepCost, std::move(changes));
    }
    if (last.choice + 1 == static_cast<int>(mChoices.size())) return;

    const Change next{last.choice + 1, 1};
    const std::int64_t nextCost = mChoices[next.choice].stepCost;
    std::vector<Change> changes = combination.changes;
    changes.push_back(next);
    Push(combination.cost + nextCost, std::move(changes));
    // From slot 2 the replacement would make the same combination again. {0:1} leads to {0:2},
    // {0:1, 1:1} and {1:1}; {0:2} must not lead to {1:1} a second time.
    if (last.slot != 1) return;
    changes = combination.changes;
    changes.back() = next;
    Push(combination.cost - choice.stepCost + nextCost, std::move(changes));
}

}  // namespace orvane
