/*
 * Hands out sets of entry indexes to hold fixed, one for each call: first every single entry, then
 * pairs. The position is kept between calls, and Init starts again.
 */
#include "platform/base/ovdatapriorselector.h"

#include <algorithm>

namespace orvane {

void OVDataPriorSelector::Init(int entryCount) {
    *this = OVDataPriorSelector();
    mEntryCount = std::max(entryCount, 0);
}

bool OVDataPriorSelector::UpdateFixedIndex() {
    // Pairs of all entries of a long list would never end.
    constexpr int kPairedEntries = 32;
    const int pairedCount = std::min(mEntryCount, kPairedEntries);
    if (mSecond < 0) {
        if (++mFirst >= mEntryCount) {
            mFirst = 0;
            mSecond = 1;
        }
    } else if (++mSecond >= pairedCount) {
        // The second index has run out, so the first moves on and the second starts right after
        // it: with three entries {0, 2} is followed by {1, 2}. No pair comes twice or reversed.
        mSecond = ++mFirst + 1;
    }

    isExhausted = mSecond >= pairedCount && mSecond >= 0;
    hasFixedSet = !isExhausted;
    if (isExhausted) {
        fixedIndexes.clear();
    } else if (mSecond < 0) {
        fixedIndexes = {mFirst};
    } else {
        fixedIndexes = {mFirst, mSecond};
    }
    return isExhausted;
}

}  // namespace orvane
