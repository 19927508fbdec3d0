#include <algorithm>
#include <cstdlib>
#include <iterator>

#include "oned/characters/fragment_context.h"
#include "oned/characters/middle_guard.h"
#include "oned/oned_decoder_base.h"
#include "oned/rows/oned_row_decoder.h"
#include "platform/imaging/ink.h"
#include "settings/format_families.h"

namespace orvane::lvx {

void LVXOnedRowDecoder::DecodeGaps() {
    const std::vector<int> listed = mUnitList;
    for (int index : listed) {
        const OnedUnit& gap = mDecoder->mUnits[index];
        if (gap.mKind != OUK_GAP) continue;
        const bool isBehindGuard = (mFormat & kEanUpcAFormats) != 0 && mMiddleGuardUnit >= 0 &&
                                   mDecoder->mUnits[mMiddleGuardUnit].mLastElement < gap.mFirstElement;
        std::vector<int> units;
        DecodeGapCharacter(gap.mFirstElement, gap.mLastElement, units, isBehindGuard);
    }
}

bool LVXOnedRowDecoder::FindMiddleGuard(int first, int last) {
    if (first < 0 && !FindMiddle(first, last)) return false;
    OnedPattern guard;
    if (!MatchMiddleGuard(first, last, guard)) return false;

    constexpr int kMiddleGuardValue = 1000;  // no row of the digit table
    int index = -1;
    OnedUnit& unit = mDecoder->NewUnit(index);
    unit.mKind = OUK_MIDDLE_GUARD;
    unit.mFirstElement = guard.mFirstElement;
    unit.mLastElement = guard.mLastElement;
    unit.mScore = guard.mScore;
    unit.mCandidates[0] = guard;
    unit.mCandidates[0].mSymbolValue = kMiddleGuardValue;
    unit.mLinkB = mRowNumber;
    if (!InsertUnit(mDecoder, index)) return false;
    mMiddleGuardUnit = index;
    return true;
}

// Elements around the middle of the symbol, or of the row while the symbol's ends aren't known for certain.
bool LVXOnedRowDecoder::FindMiddle(int& first, int& last) const {
    constexpr int kReliableScore = 61, kReach = 3;
    const int tolerance = mFormat & kEan13Formats ? 150 : mFormat & BF_EAN_8 ? 280 : 0;
    const OnedUnits& units = mDecoder->mUnits;
    int middle = -1;
    if (mStartUnit >= 0 && mStopUnit >= 0 && units[mStartUnit].mScore >= kReliableScore &&
        units[mStopUnit].mScore >= kReliableScore) {
        middle = (units[mStopUnit].mFirstElement + units[mStartUnit].mLastElement) >> 1;
    } else {
        int nearest = tolerance + 1;
        for (int i = mSpanFirst; i <= mSpanLast; ++i) {
            const int distance = std::abs(mElements[i].finerStart - kFineRowLength / 2);
            if (distance >= nearest) continue;
            nearest = distance;
            middle = i;
        }
    }
    first = std::max(middle - kReach, mSpanFirst);
    last = std::min(middle + kReach, mSpanLast);
    return middle >= 0;
}

// The first element is a space.
bool LVXOnedRowDecoder::MatchMiddleGuard(int first, int last, OnedPattern& guard) {
    if (!(mFormat & kEanUpcAFormats)) return false;
    first = std::max(first, 0);
    last = std::min(last, static_cast<int>(mElements.size()) - 1);
    while (first <= last && mElements[first].colour != kPaper) ++first;
    if (last - first + 1 < kMiddleGuardElements) return false;

    OnedMatchOptions options = MakeCharacterOptions(*this);
    if (options.moduleWidth == 0) {
        options.moduleWidth = static_cast<int>(mDecoder->GetAverageWidthSample(-1) / GetPixelLength() * kFineRowLength);
    }
    options.measureScale = options.moduleWidth == 0;
    OnedFragmentContext context = MakeFragmentContext(*this, mDecoder->mFragmentParams[0], options);
    return FindOnlyMiddleGuard(context, first, last, guard);
}

namespace {

int CharacterModules(uint64_t format) {
    if (format & kEanUpcFormats) return 7;
    switch (format) {
        case BF_ITF:
        case BF_CODE_93:
            return 9;
        case BF_CODE_128:
            return 11;
        case BF_INDUSTRIAL_25:
            return 14;
        case BF_CODE_39:
            return 15;
        default:
            return 0;
    }
}

// Characters that are looked for on the row alone must be as wide as its modules tell, whatever the format.
OnedMatchOptions MakeRunOptions(const LVXOnedRowDecoder& row) {
    OnedMatchOptions options = MakeCharacterOptions(row);
    options.moduleWidth = static_cast<int>(row.mDecoder->GetRelativeModuleSize());
    return options;
}

}  // namespace

void LVXOnedRowDecoder::DecodeGapCharacter(int first, int last, std::vector<int>& units, bool afterMiddleGuard) {
    constexpr int kSpareElements = 3;
    const LVX_CodeArea* area = mDecoder->mSource.area;
    const int modulePixels = area ? static_cast<int>(area->moduleSize) : 0;
    const int neededPixels = modulePixels * CharacterModules(mFormat);
    // Behind a quiet zone or another character; only EAN/UPC digits before the middle guard begin with a space.
    const int firstColour = (mFormat & kEanUpcFormats) && !afterMiddleGuard ? kPaper : kInk;
    if (first < last && mElements[first].colour != firstColour) ++first;
    if (!mDecoder->mFragmentDecoder || neededPixels <= 0 || CountPixels(first, last) < neededPixels) return;

    int reach = first, pixels = mElements[first].length;
    while (reach < last && pixels < neededPixels) pixels += mElements[++reach].length;
    OnedMatchOptions options = MakeRunOptions(*this);
    const OnedFragmentParams params = mDecoder->GetFragmentParams(afterMiddleGuard, 0, 0);
    OnedFragmentContext context = MakeFragmentContext(*this, params, options);
    ContinousOnedUnit run;
    if (!mDecoder->mFragmentDecoder->BuildPatternList(context, false, first, std::min(last, reach + kSpareElements),
                                                      run, 1, -1, false)) {
        return;
    }
    const int unit = run.mUnitIndices.front();
    if (InsertUnit(mDecoder, unit)) units.push_back(unit);
}

namespace {

// The characters beside one unit of a row.
class RunReader {
public:
    // With `insert` the run is for the row's list, else only a trial.
    RunReader(LVXOnedRowDecoder& row, const OnedRunRequest& request, bool insert)
        : mRow(row),
          mUnits(row.mDecoder->mUnits),
          mRequest(request),
          mIsForward(request.direction == 1),
          mInsert(insert) {}

    // Elements that may hold characters, for the row's list only those that it hasn't read yet.
    bool FindElements() {
        const OnedUnit& unit = mUnits[mRequest.unit];
        mFirst = mIsForward ? unit.mLastElement + 1 : mRow.mSpanFirst;
        mLast = mIsForward ? mRow.mSpanLast : unit.mFirstElement - 1;
        int limit = mRequest.otherUnit;
        if (mInsert && !FindListedLimit(limit)) return false;
        if (limit >= 0 && mIsForward) mLast = std::min(mLast, mUnits[limit].mFirstElement - 1);
        if (limit >= 0 && !mIsForward) mFirst = std::max(mFirst, mUnits[limit].mLastElement + 1);
        for (int i = mFirst; i <= mLast && mRequest.endPosition >= 0; ++i) {
            const SegmentInfo& element = mRow.mElements[i];
            if (mRequest.endPosition >= element.finerStart + element.finerLength) continue;
            (mIsForward ? mLast : mFirst) = i;
            break;
        }
        return mFirst <= mLast;
    }

    // The units made, in reading order, the middle guard left out.
    std::vector<int> Read() {
        const bool isEanUpc = (mRow.mFormat & kEanUpcFormats) != 0;
        const int halfDigits = isEanUpc ? (mRow.mFormat & BF_EAN_8 ? 4 : 6) : -1;
        const bool isSecondHalf = (mRow.mFormat & kEanUpcAFormats) != 0 && IsInSecondHalf(halfDigits);
        const int digits = isEanUpc ? CountMissingDigits(halfDigits, isSecondHalf) : -1;
        if (digits == 0) return {};
        std::vector<int> units = ReadCharacters(isSecondHalf, mFirst, mLast, digits);
        const bool isGuardAhead = (mRow.mFormat & kEanUpcAFormats) != 0 && mIsForward != isSecondHalf;
        if (isGuardAhead && static_cast<int>(units.size()) == digits) {
            const std::vector<int> otherHalf = ReadBeyondGuard(units.back(), !isSecondHalf, halfDigits);
            units.insert(units.end(), otherHalf.begin(), otherHalf.end());
        }
        return units;
    }

private:
    bool FindListedLimit(int& limit) const {
        const std::vector<int>& list = mRow.mUnitList;
        const auto place = std::find(list.begin(), list.end(), mRequest.unit);
        if (place == list.end()) return false;
        const int step = mIsForward ? 1 : -1;
        const int own = static_cast<int>(place - list.begin());
        int next = own + step;
        const auto isInside = [&list](int i) { return i >= 0 && i < static_cast<int>(list.size()); };
        while (isInside(next) && mUnits[list[next]].mKind == OUK_GAP) next += step;
        if (next == own + step) return limit >= 0;  // no gap beside the unit
        if (isInside(next)) limit = list[next];
        return true;
    }

    int GetPlace() const {
        const std::vector<int>& list = mRow.mUnitList;
        const auto place = std::find(list.begin(), list.end(), mRequest.unit);
        return place == list.end() ? -1 : static_cast<int>(place - list.begin());
    }

    bool IsInSecondHalf(int halfDigits) const {
        const OnedUnit& unit = mUnits[mRequest.unit];
        const int guard = mRow.mMiddleGuardUnit;
        const bool isBehindGuard = guard >= 0 && mUnits[guard].mLastElement < unit.mFirstElement;
        // The digits of the first half are of either number set, which marks them (OUK_MARKED_RUN).
        return isBehindGuard || unit.mKind == OUK_STOP || unit.mKind == OUK_CHARACTER ||
               (unit.mKind == OUK_MIDDLE_GUARD && mIsForward) || GetPlace() > halfDigits + 1;
    }

    // Digits of the half between the unit and the half's end in reading direction.
    int CountMissingDigits(int halfDigits, bool isSecondHalf) const {
        if (!(mUnits[mRequest.unit].mKind & OUK_CHARACTER)) return halfDigits;
        const int placeInHalf = GetPlace() - (isSecondHalf ? halfDigits + 1 : 0);
        return std::clamp(mIsForward ? halfDigits - placeInHalf : placeInHalf - 1, 0, halfDigits);
    }

    std::vector<int> ReadCharacters(bool isSecondHalf, int first, int last, int expectedCount) {
        OnedMatchOptions options = MakeRunOptions(mRow);
        LVXOnedDecoderBase& decoder = *mRow.mDecoder;
        const OnedFragmentParams params = decoder.GetFragmentParams(isSecondHalf, 0, 0);
        OnedFragmentContext context = MakeFragmentContext(mRow, params, options);
        ContinousOnedUnit run;
        decoder.mFragmentDecoder->BuildPatternList(context, false, first, last, run, mIsForward ? 1 : -1, expectedCount,
                                                   true);
        return run.mUnitIndices;
    }

    std::vector<int> ReadBeyondGuard(int lastDigit, bool isSecondHalf, int halfDigits) {
        const OnedUnit& digit = mUnits[lastDigit];
        const int guardFirst = mIsForward ? digit.mLastElement + 1 : digit.mFirstElement - kMiddleGuardElements;
        const int guardLast = guardFirst + kMiddleGuardElements - 1;
        if (guardFirst <= mFirst || guardLast >= mLast) return {};
        const int known = mRow.mMiddleGuardUnit;
        if (known < 0 || mUnits[known].mFirstElement != guardFirst) {
            OnedPattern guard;
            const bool isFound = mInsert ? mRow.FindMiddleGuard(guardFirst, guardLast)
                                         : mRow.MatchMiddleGuard(guardFirst, guardLast, guard);
            if (!isFound) return {};
        }
        return mIsForward ? ReadCharacters(isSecondHalf, guardLast + 1, mLast, halfDigits)
                          : ReadCharacters(isSecondHalf, mFirst, guardFirst - 1, halfDigits);
    }

    LVXOnedRowDecoder& mRow;
    const OnedUnits& mUnits;
    OnedRunRequest mRequest;
    bool mIsForward, mInsert;
    int mFirst = 0, mLast = -1;
};

}  // namespace

int LVXOnedRowDecoder::DecodeRunBesideUnit(const OnedRunRequest& request, bool insert) {
    if ((mFormat & BF_GS1_DATABAR) || mDecoder->mNoStartStop || !mDecoder->mFragmentDecoder || request.unit < 0)
        return 0;
    RunReader reader(*this, request, insert);
    if (!reader.FindElements()) return 0;
    std::vector<int> units = reader.Read();
    if (mDecoder->mUnits[request.unit].mLinkA != -1 && !units.empty()) units.pop_back();
    if (units.empty()) return 0;
    if (insert) {
        for (int unit : units) {
            mDecoder->mUnits[unit].mLinkB = mRowNumber;
            InsertUnit(mDecoder, unit);
        }
    }
    const int count = static_cast<int>(units.size());
    return IsSymbolSpan(request, units.back()) ? count : count / 2;
}

// EAN codes have a fixed number of elements: a run between ends that stand elsewhere is worth less.
bool LVXOnedRowDecoder::IsSymbolSpan(const OnedRunRequest& request, int lastUnit) const {
    constexpr int kStopElements = 3;
    const int span = mFormat == BF_EAN_13 ? 58 : mFormat == BF_EAN_8 ? 42 : 0;
    if (span == 0 || mStartUnit < 0) return true;
    const OnedUnits& units = mDecoder->mUnits;
    const int end =
        request.direction == 1 ? units[lastUnit].mLastElement + kStopElements : units[request.unit].mLastElement;
    return end - units[mStartUnit].mFirstElement == span;
}

}  // namespace orvane::lvx
