/*
 * Turns candidates from single rows into one unit for the whole decoder. Match takes each
 * unvisited candidate as a seed, CollectGroup gathers those that mean the same at about the same
 * place, and Join averages them into a new unit. With enough rows and score that unit enters the
 * decoder's sequence and Bind ties the rows to it; otherwise it may wait at its end as pending.
 * Placement comes before binding, or rows would be tied to a unit outside the sequence.
 */
#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "oned/oned_decoder_base.h"
#include "oned/rows/end_records.h"
#include "oned/rows/width_estimates.h"
#include "settings/format_families.h"

namespace orvane::lvx {
namespace {

using RowUnits = std::vector<std::pair<int, int>>;  // row, unit

// REFUSED means that the merged unit got no place in the sequence, and ends the search with -1.
// PARKED lets the next seed try; it is also the verdict for an ITF character that is not the row's
// end, which is not stored as pending when the end has a tag.
enum class Verdict { PARKED, REFUSED, CONFIRMED };

// Joins units that several rows have at the same place into one.
class UnitMatcher {
public:
    // The end record is copied, but the candidates are held by reference and must outlive the
    // matcher. A step of 2 expects ITF candidates to alternate between the first and the second of
    // a pair.
    UnitMatcher(LVXOnedDecoderBase& decoder, const OnedPositionRecord& end, const RowUnits& candidates)
        : mDecoder(decoder),
          mUnits(decoder.mUnits),
          mEnd(end),
          mCandidates(candidates),
          mIsVisited(candidates.size()),
          mStep(decoder.mBarcodeFormat == BF_ITF && (end.tag == 0 || end.tag == 3) && end.direction != -1 ? 2 : 1),
          mModuleTolerance(GetModuleTolerance(decoder)) {
        constexpr float kSmallModule = 3.0f;
        mIsLoose =
            (decoder.mBarcodeFormat & kShortCharacterFormats) && decoder.GetAverageWidthSample(-1) <= kSmallModule;
    }

    int Match() {
        const int count = static_cast<int>(mCandidates.size());
        const int leastRows = GetLeastRows();
        for (int i = 0; i < count - 1; i += mStep) {
            if (mIsVisited[i]) continue;
            RowUnits group, partners;
            CollectGroup(i, group, partners);
            const int rows = static_cast<int>(group.size());
            if (rows < 2) continue;
            int merged = -1;
            // Two rows of a format that needs three are merged all the same, so that they can be
            // parked, but they may not confirm.
            Verdict verdict = Join(group, 0, rows >= leastRows, merged);
            if (verdict == Verdict::REFUSED) return -1;
            const bool isEnd = mUnits[merged].mKind == OUK_START || mUnits[merged].mKind == OUK_STOP;
            // A confirmed start or stop has no partner to wait for. For a character the partners
            // are joined too, and the index returned is then that of their unit.
            if (rows >= leastRows && !partners.empty() && (verdict == Verdict::PARKED || !isEnd)) {
                verdict = Join(partners, 1, true, merged);
                if (verdict == Verdict::REFUSED) return -1;
            }
            if (verdict == Verdict::CONFIRMED) return merged;
        }
        return -1;
    }

private:
    int GetLeastRows() const {
        constexpr uint64_t kEasilyMistaken = BF_CODE_128 | kEanUpcFormats | BF_MATRIX_25;
        return (mDecoder.mBarcodeFormat & kEasilyMistaken) && !mDecoder.mUseAltImage ? 3 : 2;
    }

    // In fine units: at least 20, or 50 when the format is the add-on set, and more if the module
    // tolerance is larger.
    int GetTolerance(const OnedUnit& unit) const {
        constexpr int kLeast = 20, kAddOn = 50;
        const int span = unit.mLastElement - unit.mFirstElement;
        const int base = mDecoder.mBarcodeFormat == kAddOnFormats
                             ? kAddOn
                             : std::max(kLeast, static_cast<int>(std::lround((mIsLoose ? 0.2 : 0.1) * span)));
        return static_cast<int>(std::max<float>(base, mModuleTolerance));
    }

    const OnedUnit& UnitOf(const std::pair<int, int>& member) const { return mUnits[member.second]; }
    int FineStartOf(const std::pair<int, int>& member) const {
        return mDecoder.mRows[member.first]->mElements[UnitOf(member).mFirstElement].finerStart;
    }
    int FineEndOf(const std::pair<int, int>& member) const {
        const SegmentInfo& element = mDecoder.mRows[member.first]->mElements[UnitOf(member).mLastElement];
        return element.finerStart + element.finerLength;
    }

    // Starts, stops and guards agree by kind alone, characters need the same value too. Kinds are
    // compared whole, so the two halves of an ITF pair do not match each other.
    static bool MeansTheSame(const OnedUnit& a, const OnedUnit& b) {
        const bool isPattern = a.mKind == OUK_START || a.mKind == OUK_STOP || a.mKind == OUK_MIDDLE_GUARD;
        return a.mKind == b.mKind && (isPattern || a.mCandidates[0].mSymbolValue == b.mCandidates[0].mSymbolValue);
    }

    // ITF characters come in pairs: the second ones form a group of their own.
    void CollectGroup(int first, RowUnits& group, RowUnits& partners) {
        const auto add = [&](int i) {
            group.push_back(mCandidates[i]);
            if (mStep == 2 && i + 1 < static_cast<int>(mCandidates.size())) partners.push_back(mCandidates[i + 1]);
        };
        mIsVisited[first] = true;
        const std::pair<int, int>& seed = mCandidates[first];
        // Members are measured against the seed, not against one another: with a tolerance of 20,
        // starts 40 to either side of the seed's are both taken, though they lie 80 apart.
        const int reach = 2 * GetTolerance(UnitOf(seed));
        for (int i = first + mStep; i < static_cast<int>(mCandidates.size()); i += mStep) {
            const std::pair<int, int>& other = mCandidates[i];
            if (mIsVisited[i] || !MeansTheSame(UnitOf(seed), UnitOf(other)) ||
                std::abs(FineStartOf(seed) - FineStartOf(other)) > reach ||
                std::abs(FineEndOf(seed) - FineEndOf(other)) > reach) {
                continue;
            }
            // The seed goes in with its first match, so a lone candidate leaves the group empty.
            if (group.empty()) add(first);
            add(i);
            mIsVisited[i] = true;
        }
    }

    Verdict Join(const RowUnits& group, int groupIndex, bool mayConfirm, int& merged) {
        merged = Merge(group, mayConfirm);
        // Of an ITF pair the character that the sequence grows on from is the row's end.
        const bool isItf = mDecoder.mBarcodeFormat == BF_ITF;
        const bool isEndCharacter = !isItf || groupIndex == mEnd.direction;
        if (!mayConfirm || mUnits[merged].mScore < kConfirmedScore) {
            if (mEnd.tag == -1 || isEndCharacter) Park(group, merged);
            return Verdict::PARKED;
        }
        if (!mDecoder.EstimateUnitModuleSize({merged})) return Verdict::REFUSED;
        Bind(group, merged, isEndCharacter || mEnd.direction == -1);
        return Verdict::CONFIRMED;
    }

    // The average score gains 28 for each row: 50, 60 and 70 give 60 + 84 = 144, two rows of 60
    // give 60 + 56 = 116. The further 30 is added only to a group that may confirm.
    int Merge(const RowUnits& group, bool mayConfirm) {
        constexpr int kScoreOfRow = 28, kScoreOfSureKind = 30;
        int64_t start = 0, end = 0, score = 0, module = 0;
        for (const std::pair<int, int>& member : group) {
            start += FineStartOf(member);
            // FineEndOf is one past the end, the merged unit's last position is inclusive: an
            // element at 800 with length 100 ends at 899.
            end += FineEndOf(member) - 1;
            score += UnitOf(member).mScore;
            module += UnitOf(member).mCandidates[0].mAuxFlags;
        }
        const int rows = static_cast<int>(group.size());
        int index = -1;
        mDecoder.NewUnit(index);
        OnedUnit& unit = mUnits[index];
        unit = UnitOf(group.front());
        // The copy brought the first member's index along. EstimateUnitModuleSize places a unit by
        // mIndex, so without this line the row's unit would enter the sequence instead.
        unit.mIndex = index;
        unit.mFirstElement = static_cast<int>(start / rows);
        unit.mLastElement = static_cast<int>(end / rows);
        unit.mCandidates[0].mAuxFlags = static_cast<int>(module / rows);
        unit.mScore = static_cast<int>(score / rows) + kScoreOfRow * rows;
        if (mayConfirm && (mDecoder.mUseAltImage || (mDecoder.mBarcodeFormat & BF_GS1_DATABAR))) {
            unit.mScore += kScoreOfSureKind;
        }
        return index;
    }

    // Without a position, the unit is the middle guard, from which the sequence grows both ways.
    template <class Action>
    void ForEachEnd(const Action& action) const {
        if (mEnd.tag >= 0) return action(mEnd.tag);
        action(1);
        action(2);
    }

    // Overwrites what the end had pending, so the group parked last is the one that stays.
    void Park(const RowUnits& group, int merged) {
        ForEachEnd([&](int end) {
            mDecoder.mEnds[end].pendingUnit = merged;
            mDecoder.mEnds[end].pendingRows = group;
        });
    }

    void Bind(const RowUnits& group, int merged, bool isEndCharacter) {
        ForEachEnd([&](int end) {
            for (const OVRef<LVXOnedRowDecoder>& row : mDecoder.mRows) {
                // Rows outside the group lose their old end unit too; the loop below gives one
                // back to the group's rows, so it must come second.
                if (isEndCharacter && mEnd.tag >= 0) row->mEndUnits[end] = -1;
            }
            mDecoder.mEnds[end].DropPending();
            for (const auto& [row, unit] : group) {
                if (isEndCharacter)
                    mDecoder.mRows[row]->mEndUnits[end] = mDecoder.mRows[row]->mSecondEndUnits[end] = unit;
            }
        });
        for (const std::pair<int, int>& member : group) {
            mUnits[member.second].mConfirmed = true;
            mDecoder.LinkMemberUnit(merged, member, mEnd.tag == -1 ? -1 : mEnd.direction);
        }
    }

    LVXOnedDecoderBase& mDecoder;
    OnedUnits& mUnits;
    OnedPositionRecord mEnd;
    const RowUnits& mCandidates;
    std::vector<bool> mIsVisited;
    int mStep;
    float mModuleTolerance;
    bool mIsLoose = false;
};

}  // namespace

int LVXOnedDecoderBase::MatchUnitsAcrossRows(OnedPositionRecord& end,
                                             const std::vector<std::pair<int, int>>& rowsAndUnits) {
    return UnitMatcher(*this, end, rowsAndUnits).Match();
}

}  // namespace orvane::lvx
