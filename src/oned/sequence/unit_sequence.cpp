/*
 * Keeps the decoder's unit sequence, a list of unit indices from left to right in which gaps stand
 * for what is not read yet. EstimateUnitModuleSize filters units by score, sets a tolerance and
 * hands them to SequencePlacer, which compares a unit with the entries from the left; the first
 * that fits decides. A gap is split around the unit, a pair's partner is inserted beside its other
 * half, and weaker units are turned back into a gap that is then split. RefreshPatternCharacters
 * works on the finished list.
 */
#include "oned/sequence/unit_sequence.h"

#include <algorithm>
#include <cstdlib>

#include "oned/characters/unit_list.h"
#include "oned/oned_decoder_base.h"
#include "oned/rows/end_records.h"
#include "oned/rows/width_estimates.h"
#include "settings/format_families.h"

namespace orvane::lvx {
namespace {

constexpr int kUsualTolerance = 20;  // fine units

enum class Fit {
    NONE,       // try the next unit of the sequence
    IN_PLACE,   // within the unit
    REPLACING,  // over units of the sequence, which must give way
};

struct Placement {
    Fit fit = Fit::NONE;
    bool beginsBefore = false, endsBehind = false;  // over the neighbours too
};

bool HasSameSpan(const OnedUnit& a, const OnedUnit& b) {
    return a.mFirstElement == b.mFirstElement && a.mLastElement == b.mLastElement;
}

// Compares the unit with one of the sequence, and moves an edge that lies close to the other's onto it.
Placement FitAgainst(OnedUnit& unit, const OnedUnit& other, int tolerance) {
    // Edges up to the tolerance apart count as equal. A remainder wider than that but below twice
    // the tolerance makes the fit REPLACING. With a tolerance of 20 and an entry of 1000 to 2000,
    // a unit of 1015 to 1500 is moved to 1000 and is IN_PLACE, one of 1015 to 1970 is REPLACING.
    // The move stays even if the unit is refused later.
    const int startDistance = std::abs(unit.mFirstElement - other.mFirstElement);
    const int endDistance = std::abs(unit.mLastElement - other.mLastElement);
    const bool isAtStart = startDistance <= tolerance, isAtEnd = endDistance <= tolerance;
    const bool isNearStart = startDistance < 2 * tolerance, isNearEnd = endDistance < 2 * tolerance;
    const bool endsInside = unit.mLastElement <= other.mLastElement;
    const bool beginsInside = unit.mFirstElement >= other.mFirstElement;
    if (isAtStart && (isAtEnd || endsInside)) {
        unit.mFirstElement = other.mFirstElement;
        if (isAtEnd) unit.mLastElement = other.mLastElement;
        return {isAtEnd || !isNearEnd ? Fit::IN_PLACE : Fit::REPLACING};
    }
    if (isAtEnd && beginsInside) {
        unit.mLastElement = other.mLastElement;
        return {isNearStart ? Fit::REPLACING : Fit::IN_PLACE};
    }
    if (!isAtEnd && beginsInside && endsInside) return {isNearStart && isNearEnd ? Fit::REPLACING : Fit::IN_PLACE};

    const int first = other.mFirstElement, last = other.mLastElement;
    const bool beginsBefore = unit.mFirstElement<first - tolerance, endsBehind = unit.mLastElement> last + tolerance;
    const bool startsWithin = unit.mFirstElement > first + tolerance && unit.mFirstElement < last - tolerance;
    const bool stopsWithin = unit.mLastElement > first + tolerance && unit.mLastElement < last - tolerance;
    // From here the unit crosses an edge or lies outside. 1500 to 2500 against 1000 to 1999 starts
    // within and ends behind, so the right neighbours are affected too. A unit that overhangs on
    // both sides fits nothing here, and the search goes on.
    if (beginsBefore && (stopsWithin || isAtEnd)) return {Fit::REPLACING, true, false};
    if (endsBehind && (startsWithin || isAtStart)) return {Fit::REPLACING, false, true};
    return {};
}

// One unit on its way into the sequence of a decoder.
class SequencePlacer {
public:
    SequencePlacer(LVXOnedDecoderBase& decoder, int unitIndex, int tolerance)
        : mDecoder(decoder), mSequence(decoder.mUnitSequence), mUnit(unitIndex), mTolerance(tolerance) {}

    // True only when the unit got into the sequence. A start is refused if the sequence already
    // begins with one, a stop if it already ends with one.
    bool Place(std::vector<int>& removedUnits) {
        if (mSequence.empty() || (GetUnit().mKind == OUK_START && At(0).mKind == OUK_START) ||
            (GetUnit().mKind == OUK_STOP && At(GetLast()).mKind == OUK_STOP)) {
            return false;
        }
        Placement placement;
        int position = 0;
        for (; position <= GetLast(); ++position) {
            placement = FitAgainst(GetUnit(), At(position), mTolerance);
            if (placement.fit != Fit::NONE) break;
        }
        if (placement.fit == Fit::NONE || IsOnWrongSideOfGuard(position)) return false;
        if (placement.fit == Fit::REPLACING) return Replace(position, placement, removedUnits);
        if (At(position).mKind != OUK_GAP) return JoinDecoded(position);
        SplitListedUnit(mDecoder, mSequence, position, mUnit);
        return true;
    }

private:
    OnedUnit& GetUnit() { return mDecoder.mUnits[mUnit]; }
    OnedUnit& At(int position) { return mDecoder.mUnits[mSequence[position]]; }
    int GetLast() const { return static_cast<int>(mSequence.size()) - 1; }

    // Digits left of the middle guard begin with a space, those right of it with a bar.
    bool IsOnWrongSideOfGuard(int position) {
        const auto guard = std::find_if(mSequence.begin(), mSequence.end(),
                                        [this](int unit) { return mDecoder.mUnits[unit].mKind == OUK_MIDDLE_GUARD; });
        if (guard == mSequence.end()) return false;
        // With the guard at position 1, a plain character that fits at 0 has distance -1 and is
        // refused. Kinds are compared whole, so characters with other flags pass.
        const int distance = position - static_cast<int>(guard - mSequence.begin());
        return (distance < 0 && GetUnit().mKind == OUK_CHARACTER) ||
               (distance > 0 && GetUnit().mKind == (OUK_CHARACTER | OUK_MARKED_RUN));
    }

    // The place is taken. The two characters of one ITF window share it; a unit found again only renews the score.
    bool JoinDecoded(int position) {
        OnedUnit& other = At(position);
        const OnedUnit& unit = GetUnit();
        // FitAgainst has already moved close edges onto the entry's, so an exact comparison is
        // enough.
        if (!HasSameSpan(unit, other)) return false;
        if ((other.mKind & OUK_PAIR_FIRST) && (unit.mKind & OUK_PAIR_SECOND)) {
            if (position < GetLast() && At(position + 1).mKind == unit.mKind && HasSameSpan(unit, At(position + 1))) {
                return false;
            }
            mSequence.insert(mSequence.begin() + position + 1, mUnit);
            return true;
        }
        // This needs no check for a duplicate: a first half already in place stands before this
        // entry and would have stopped the search.
        if ((other.mKind & OUK_PAIR_SECOND) && (unit.mKind & OUK_PAIR_FIRST)) {
            mSequence.insert(mSequence.begin() + position, mUnit);
            return true;
        }
        if (other.mKind == unit.mKind && other.mScore != 0) other.mScore = unit.mScore;
        return false;
    }

    bool Replace(int position, const Placement& placement, std::vector<int>& removedUnits) {
        // A gap can be replaced only in GS1 DataBar. Below, a tie in score keeps what is there, so
        // 120 does not displace 120.
        if (At(position).mKind == OUK_GAP && !(mDecoder.mBarcodeFormat & BF_GS1_DATABAR)) return false;
        if (GetUnit().mScore <= At(position).mScore) return false;

        int low = position, high = position;
        if (placement.beginsBefore) {
            low = std::max(position - 1, 0);
            while (low > 0 && GetUnit().mFirstElement < At(low).mFirstElement - mTolerance) --low;
        }
        if (placement.endsBehind) {
            high = std::min(position + 1, GetLast());
            while (high < GetLast() && GetUnit().mLastElement > At(high).mLastElement + mTolerance) ++high;
        }
        // A pair leaves as a whole, or one half would stay behind without its partner.
        if ((At(low).mKind & OUK_PAIR_SECOND) && low > 0) --low;
        if ((At(high).mKind & OUK_PAIR_FIRST) && high < GetLast()) ++high;

        for (int i = low; i <= high; ++i) {
            if (At(i).mKind != OUK_GAP) removedUnits.push_back(mSequence[i]);
        }
        // Both edges are read before the slot at low becomes the new gap. A unit of 1500 to 2500
        // over 1000 to 1999 and 2000 to 2999 makes one gap of 1000 to 2999, which is then split
        // around it.
        const int first = At(low).mFirstElement, last = At(high).mLastElement;
        mSequence[low] = AddGap(mDecoder, first, last);
        mSequence.erase(mSequence.begin() + low + 1, mSequence.begin() + high + 1);

        OnedUnit& unit = GetUnit();
        // The unit was fitted to one entry, while the gap may now be wider, so its edges are
        // compared once more with those of the gap.
        if (std::abs(unit.mFirstElement - first) <= mTolerance) unit.mFirstElement = first;
        if (std::abs(unit.mLastElement - last) <= mTolerance) unit.mLastElement = last;
        SplitListedUnit(mDecoder, mSequence, low, mUnit);
        return true;
    }

    LVXOnedDecoderBase& mDecoder;
    std::vector<int>& mSequence;
    int mUnit, mTolerance;
};

}  // namespace

// -1 stands for 20 fine units; other values are used as they are, 0 included.
bool PlaceUnitInSequence(LVXOnedDecoderBase& decoder, int unitIndex, std::vector<int>& removedUnits, int tolerance) {
    return SequencePlacer(decoder, unitIndex, tolerance == -1 ? kUsualTolerance : tolerance).Place(removedUnits);
}

// True if at least one unit was placed. Gaps and units below kConfirmedScore are passed over and
// keep their mSide; the others get 1 when placed and 2 when not.
bool LVXOnedDecoderBase::EstimateUnitModuleSize(const std::vector<int>& unitIndices) {
    constexpr int kLeastTolerance = 20;
    constexpr float kSmallModule = 3.0f;
    const float moduleSize = GetAverageWidthSample(-1);
    const double moduleTolerance = GetModuleTolerance(*this);
    bool isAnyPlaced = false;
    for (int index : unitIndices) {
        const OnedUnit& unit = mUnits[index];
        if (unit.mScore < kConfirmedScore || unit.mKind == OUK_GAP) continue;
        const bool isLoose = (mBarcodeFormat & kShortCharacterFormats) != 0 &&
                             ((unit.mKind & (OUK_START | OUK_STOP)) != 0 || moduleSize <= kSmallModule);
        // A unit of 0 to 899 gives 90, or 180 when loose; the other two values in the maximum are
        // floors.
        const long spanTolerance = std::lround((unit.mLastElement - unit.mFirstElement) * (isLoose ? 0.2 : 0.1));
        const int tolerance =
            static_cast<int>(std::max<double>({static_cast<double>(spanTolerance), kLeastTolerance, moduleTolerance}));
        std::vector<int> removedUnits;
        const bool isPlaced = PlaceUnitInSequence(*this, unit.mIndex, removedUnits, tolerance);
        mUnits[index].mSide = isPlaced ? 1 : 2;
        isAnyPlaced = isAnyPlaced || isPlaced;
    }
    return isAnyPlaced;
}

bool PlaceUnconfirmedUnit(LVXOnedDecoderBase& decoder, int unitIndex) {
    OnedUnit& unit = decoder.mUnits[unitIndex];
    // Without this the call below would skip the unit. The raised score stays even when no place
    // is found.
    if (unit.mScore < kConfirmedScore) unit.mScore = kConfirmedScore + 1;
    return decoder.EstimateUnitModuleSize({unitIndex});
}

void RefreshPatternCharacters(LVXOnedDecoderBase& decoder) {
    if ((decoder.mBarcodeFormat & (BF_CODE_39 | BF_CODE_128 | BF_CODE_93)) || !decoder.mFragmentDecoder) return;
    if ((decoder.mBarcodeFormat & kAddOnFormats) && !decoder.mUnitSequence.empty()) {
        // Set before the loop, which goes by mKind and would end at this last unit if it were
        // still a stop.
        decoder.mUnits[decoder.mUnitSequence.back()].mKind = OUK_CHARACTER | OUK_MARKED_RUN;
    }
    const bool hasEndCharacters = decoder.mBarcodeFormat == BF_CODABAR;
    for (int index : decoder.mUnitSequence) {
        OnedUnit& unit = decoder.mUnits[index];
        // Codabar's start and stop are refreshed like characters; in the other formats the loop
        // ends at the first stop.
        if (!hasEndCharacters && unit.mKind == OUK_STOP) break;
        if (!hasEndCharacters && (unit.mKind == OUK_START || unit.mKind == OUK_MIDDLE_GUARD)) continue;
        for (OnedPattern* triple : {unit.mCandidates, unit.mAltCandidates}) {
            for (int i = 0; i < 3 && triple[i].mScore != 0; ++i)
                decoder.mFragmentDecoder->SetCharacterOfValue(triple[i]);
        }
    }
}

}  // namespace orvane::lvx
