/*
 * Sets, joins and trims mUnitSequence, whose entries are indexes into mUnits, and resets what was
 * matched for the ends.
 */
#include <algorithm>

#include "oned/oned_decoder_base.h"

namespace orvane::lvx {

void LVXOnedDecoderBase::SeedUnitSequence() {
    int index = -1;
    NewUnit(index).mLastElement = kFineRowLength;
    mUnitSequence.assign(1, index);
}

void LVXOnedDecoderBase::ForgetEnds() {
    for (int tag = 0; tag < 4; ++tag) {
        mEnds[tag] = {};
        // The reset above wipes the tag too, so it has to be set afterwards.
        mEnds[tag].position.tag = tag;
        mMatchedEndUnits[tag] = -1;
    }
    mCachedUnit = -1;
}

void LVXOnedDecoderBase::JoinRowSequences(const std::vector<std::vector<int>>& rows) {
    mUnitSequence.clear();
    for (const std::vector<int>& row : rows) mUnitSequence.insert(mUnitSequence.end(), row.begin(), row.end());
}

bool LVXOnedDecoderBase::TakeUnitsOfLine(const std::vector<int>& units) {
    mUnitSequence.clear();
    // Checked after the clear, so one negative index leaves the sequence empty, just as an empty
    // line does.
    if (std::any_of(units.begin(), units.end(), [](int unit) { return unit < 0; })) return false;
    mUnitSequence = units;
    return !units.empty();
}

// Takes off one gap at most; another one behind it stays.
void LVXOnedDecoderBase::DropOuterGap(bool atStart) {
    if (mUnitSequence.empty()) return;
    const auto outermost = atStart ? mUnitSequence.begin() : mUnitSequence.end() - 1;
    if (mUnits[*outermost].mKind == OUK_GAP) mUnitSequence.erase(outermost);
}

}  // namespace orvane::lvx
