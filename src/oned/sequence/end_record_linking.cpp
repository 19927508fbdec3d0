/*
 * Ties a newly read row to the ends of the unit sequence found so far and reads on from there.
 * ResolvePatternConflicts goes through the four ends, and EndFinder looks on the newest row for
 * the unit that an end stands on. LinkMemberUnit then carries fine positions over to the row's
 * elements, the common scale by which places on different rows are compared. CharacterBeyondEnd
 * starts from the row's mEndUnits, which EndFinder fills on success, so an end needs a unit there
 * before the character beyond it can be read.
 */
#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <iterator>

#include "oned/characters/element_structure.h"
#include "oned/characters/fragment_context.h"
#include "oned/oned_decoder_base.h"
#include "oned/rows/end_records.h"
#include "oned/rows/fine_units.h"
#include "platform/imaging/ink.h"
#include "settings/format_families.h"

namespace orvane::lvx {
namespace {

// Elements that a unit of the format covers; -1 = no fixed number.
int CountUnitElements(uint64_t format, int cycle) {
    constexpr int kAddOnDigitWithSeparator = 6, kFinder = 5, kDataCharacter = 8;
    if (format == kAddOnFormats) return kAddOnDigitWithSeparator;
    // Limited is left out here and gets its count from CountCharacterElements. Cycle 0 is the
    // finder; other values, the -1 that Decode passes included, give a data character.
    if (format & BF_GS1_DATABAR & ~BF_GS1_DATABAR_LIMITED) return cycle == 0 ? kFinder : kDataCharacter;
    return CountCharacterElements(format);
}

bool ShareSymbolValue(const OnedUnit& a, const OnedUnit& b) {
    for (const OnedPattern& candidate : a.mCandidates) {
        if (candidate.mScore <= 0) continue;
        if (std::any_of(std::begin(b.mCandidates), std::end(b.mCandidates), [&candidate](const OnedPattern& other) {
                return other.mScore > 0 && other.mSymbolValue == candidate.mSymbolValue;
            })) {
            return true;
        }
    }
    return false;
}

// Finds on a new row the unit that an end of the sequence stands on.
class EndFinder {
public:
    // The tolerance is a fifth of the wanted unit's span: 20 for a span of 100, but 0 for a span
    // of 2, with which StandsThere accepts nothing.
    EndFinder(LVXOnedDecoderBase& decoder, const OnedPositionRecord& end, LVXOnedRowDecoder& row, int rowIndex)
        : mDecoder(decoder),
          mEnd(end),
          mRow(row),
          mRowIndex(rowIndex),
          mWanted(decoder.mUnits[end.unit]),
          mTolerance(static_cast<int>(std::lround(0.2 * GetSpan()))) {}

    bool Find() {
        if (mWanted.mKind == OUK_START) return FindStart();
        if (mWanted.mKind == OUK_STOP) return FindStop();
        if (mWanted.mKind == OUK_MIDDLE_GUARD) return FindGuard();
        return (mWanted.mKind & OUK_CHARACTER) && FindCharacter();
    }

private:
    int GetSpan() const { return mWanted.mLastElement - mWanted.mFirstElement; }

    // The wanted unit holds fine positions in mFirstElement and mLastElement, while a unit of the
    // row holds indices into mElements there. The indices must be looked up before the two can be
    // compared.
    bool StandsThere(const OnedUnit& unit) const {
        return std::abs(mWanted.mFirstElement - mRow.mElements[unit.mFirstElement].finerStart) < mTolerance &&
               std::abs(mWanted.mLastElement - FineEnd(mRow.mElements[unit.mLastElement])) < mTolerance;
    }

    // Returns true in any case, so that a finder can end with it. CharacterBeyondEnd later picks
    // up the row at mEndUnits.
    bool Link(int unit) {
        mDecoder.LinkMemberUnit(mEnd.unit, {mRowIndex, unit}, mEnd.direction);
        mRow.mEndUnits[mEnd.tag] = mRow.mSecondEndUnits[mEnd.tag] = unit;
        return true;
    }

    bool FindStart() {
        if (mRow.mStartUnit < 0) mRow.DecodeRowsFrom(1);
        const int index = mRow.mUnitList.front();
        const OnedUnit& unit = mDecoder.mUnits[index];
        if (unit.mKind != OUK_START || !StandsThere(unit)) return false;
        // Comes after StandsThere, which reads the position that is set here. The row's span now
        // begins with the start pattern, whose first element becomes the zero of the fine scale.
        if (mRow.mSpanFirst != unit.mFirstElement) {
            mRow.mSpanFirst = unit.mFirstElement;
            mRow.mElements[unit.mFirstElement].finerStart = 0;
        }
        return Link(index);
    }

    bool FindStop() {
        if (mRow.mStopUnit < 0) mRow.DecodeRowsFrom(2);
        const int index = mRow.mUnitList.back();
        const OnedUnit& unit = mDecoder.mUnits[index];
        if (unit.mKind != OUK_STOP || !StandsThere(unit)) return false;
        if (mRow.mSpanLast != unit.mFirstElement) {
            mRow.mSpanLast = unit.mLastElement;
            mRow.mElements[unit.mLastElement].finerStart = mWanted.mLastElement;
        }
        return Link(index);
    }

    bool FindGuard() {
        if (mRow.mMiddleGuardUnit < 0) mRow.FindMiddleGuard();
        const int index = mRow.mMiddleGuardUnit;
        return index >= 0 && mDecoder.mUnits[index].mKind == OUK_MIDDLE_GUARD && StandsThere(mDecoder.mUnits[index]) &&
               Link(index);
    }

    bool FindCharacter() {
        const int count = CountUnitElements(mDecoder.mBarcodeFormat, mEnd.cycle);
        const int quarter = static_cast<int>(0.25 * GetSpan());
        const int first = FindFirstElement(quarter), last = first + count - 1;
        // A format without a fixed count has -1, which puts last at first - 2 and ends the search
        // here. The check against mSpanLast must come before mElements[last] is read.
        if (first < 0 || last <= first || last > mRow.mSpanLast ||
            std::abs(FineEnd(mRow.mElements[last]) - 1 - mWanted.mLastElement) > quarter) {
            return false;
        }
        std::vector<int> units = FindListed(first, last);
        const bool isListed = !units.empty();
        // Decoding makes new units, which InsertUnit below has to add to the row; units found in
        // the list are there already.
        if (!isListed) units = Decode(first, last);
        if (units.empty()) return false;

        const bool isFound = std::any_of(units.begin(), units.end(), [this](int index) {
            const OnedUnit& unit = mDecoder.mUnits[index];
            return unit.mKind == mWanted.mKind && ShareSymbolValue(unit, mWanted);
        });
        if (!isFound) return false;
        for (int member : units) {
            mDecoder.mUnits[member].mLinkB = mRow.mRowNumber;
            if (!isListed && !mRow.InsertUnit(&mDecoder, member)) return false;
        }
        // Of a pair the member that lies in reading direction is the row's end.
        return Link(units[units.size() > 1 && mEnd.direction == 1 ? 1 : 0]);
    }

    // The element of the character's colour that begins nearest to where it should; -1 = none.
    int FindFirstElement(int reach) const {
        constexpr uint64_t kAnyColour =
            BF_GS1_DATABAR_OMNIDIRECTIONAL | BF_GS1_DATABAR_STACKED_OMNIDIRECTIONAL | kExpandedFormats;
        const int colour = mWanted.mKind & (OUK_MARKED_RUN | OUK_MIDDLE_GUARD) ? kPaper : kInk;
        // Bars and spaces alternate, so steps of 2 keep to the chosen colour. For the formats in
        // kAnyColour a character may begin with either.
        const int step = mDecoder.mBarcodeFormat & kAnyColour ? 1 : 2;
        int element = mRow.mSpanFirst;
        if (element <= mRow.mSpanLast && mRow.mElements[element].colour != colour) ++element;
        int nearest = -1, nearestDistance = reach + 1;
        for (; element < mRow.mSpanLast; element += step) {
            const int offset = mRow.mElements[element].finerStart - mWanted.mFirstElement;
            if (std::abs(offset) > reach) continue;
            // Relies on positions that grow along the row. With 100 wanted and a reach of 10,
            // elements at 93, 99 and 107 give distances of 7, 1 and 7, and the third ends the
            // loop. Of two equally near the first stays.
            if (std::abs(offset) < nearestDistance) {
                nearest = element;
                nearestDistance = std::abs(offset);
            } else if (offset >= 0) {
                break;
            }
        }
        return nearest;
    }

    // The unit that the row has read there, for ITF both of the pair.
    std::vector<int> FindListed(int first, int last) const {
        const std::vector<int>& list = mRow.mUnitList;
        if (list.size() < 2) return {};
        const auto place = std::find_if(list.begin(), list.end(), [&](int index) {
            const OnedUnit& unit = mDecoder.mUnits[index];
            return unit.mKind == mWanted.mKind && unit.mFirstElement == first && unit.mLastElement == last &&
                   unit.mCandidates[0].mSymbolValue == mWanted.mCandidates[0].mSymbolValue;
        });
        if (place == list.end()) return {};
        if (mDecoder.mBarcodeFormat != BF_ITF) return {*place};
        // The pair is returned in the order of the row, which FindCharacter relies on when it
        // picks index 0 or 1. Without the partner the result is empty, and the place is decoded
        // anew.
        if (mWanted.mKind & OUK_PAIR_FIRST) {
            return place + 1 == list.end() ? std::vector<int>() : std::vector<int>{*place, *(place + 1)};
        }
        return place == list.begin() ? std::vector<int>() : std::vector<int>{*(place - 1), *place};
    }

    std::vector<int> Decode(int first, int last) {
        const uint64_t format = mDecoder.mBarcodeFormat;
        // EAN and UPC digits that are not marked runs begin with a bar, as in FindFirstElement,
        // and use the second set of parameters.
        const bool isSecondHalf = (format & kEanUpcAFormats) && !(mWanted.mKind & OUK_MARKED_RUN);
        OnedFragmentParams params = mDecoder.mFragmentParams[isSecondHalf ? 1 : 0];
        if (format & (BF_GS1_DATABAR | BF_MSI_CODE)) {
            params.elementsPerPattern = CountUnitElements(format, format & kExpandedFormats ? mEnd.cycle : -1);
        }
        OnedMatchOptions options = MakeCharacterOptions(mRow);
        OnedFragmentContext context = MakeFragmentContext(mRow, params, options);
        ContinousOnedUnit run;
        mDecoder.mFragmentDecoder->BuildPatternList(context, false, first, last, run, mEnd.direction == 1 ? 1 : -1, -1,
                                                    false);
        return run.mUnitIndices;
    }

    LVXOnedDecoderBase& mDecoder;
    OnedPositionRecord mEnd;
    LVXOnedRowDecoder& mRow;
    int mRowIndex;
    const OnedUnit& mWanted;  // in fine units
    // Must be declared after mWanted: members are initialised in the order of declaration, and
    // GetSpan reads mWanted.
    int mTolerance;
};

}  // namespace

// Fits the row's elements under a member unit to the fine span of the confirmed one, by their
// share of the member's pixels. Link passes the end's direction as the mode, which decides what
// elements change. For Telepen nothing happens, not even to the flags.
void LVXOnedDecoderBase::LinkMemberUnit(int confirmedUnit, std::pair<int, int> rowAndUnit, int mode) {
    if (mBarcodeFormat & kTelepenFormats) return;
    LVXOnedRowDecoder& row = *mRows[rowAndUnit.first];
    const OnedUnit &confirmed = mUnits[confirmedUnit], &member = mUnits[rowAndUnit.second];
    if (confirmed.mKind == OUK_START) row.mStartConfirmed = true;
    if (confirmed.mKind == OUK_STOP) row.mStopConfirmed = true;
    // Set before the range check, so a row counts as supporting even when its unit has no usable
    // range of elements.
    row.mSupporting = true;

    const int first = member.mFirstElement, last = member.mLastElement;
    if (first < 0 || first > last || last >= static_cast<int>(row.mElements.size())) return;
    const int fineFirst = confirmed.mFirstElement, fineSpan = confirmed.mLastElement - fineFirst;
    SegmentInfo &firstElement = row.mElements[first], &lastElement = row.mElements[last];
    const int firstPixel = firstElement.startOffset;
    const int pixels = lastElement.startOffset + lastElement.length - firstPixel;
    switch (mode) {
        // Backward, all elements of the unit are placed anew. The other two modes move a single
        // one; mode 1 moves the last, beside which forward reading goes on.
        case -1:
            for (int i = first; i <= last; ++i) {
                SegmentInfo& element = row.mElements[i];
                element.finerStart = fineFirst + ScaleRounded(element.startOffset - firstPixel, fineSpan, pixels - 1);
                element.finerLength = ScaleRounded(element.length, fineSpan, pixels - 1);
            }
            break;
        case 0:
            firstElement.finerStart = fineFirst;
            firstElement.finerLength = ScaleRounded(firstElement.length, fineSpan, pixels);
            break;
        case 1:
            lastElement.finerStart = fineFirst + ScaleRounded(lastElement.startOffset - firstPixel, fineSpan, pixels);
            lastElement.finerLength = ScaleRounded(lastElement.length, fineSpan, pixels);
            break;
        default:
            break;
    }
}

// EndFinder uses end.unit and end.tag as indices, and FindStart and FindStop take the first and
// last listed unit, so all three conditions are tested up front.
bool LVXOnedDecoderBase::RedecodeRowAtEnd(OnedPositionRecord& end, LVXOnedRowDecoder& row, int rowIndex) {
    if (end.unit < 0 || end.tag < 0 || row.mUnitList.empty()) return false;
    return EndFinder(*this, end, row, rowIndex).Find();
}

bool LVXOnedDecoderBase::ResolvePatternConflicts(bool restrict, bool skipStartSide, bool skipStopSide) {
    constexpr int kForward = 1, kBackward = 2;
    if (mRows.empty()) return false;
    const int newest = static_cast<int>(mRows.size()) - 1;
    bool isChanged = false;
    for (int tag = 0; tag < 4; ++tag) {
        OnedPositionRecord& end = mEnds[tag].position;
        // An end without a unit gives nothing to look for. The outer ends, 0 and 3, try to pair
        // start and stop patterns instead, whatever restrict says.
        if (end.unit < 0) {
            if (tag == 0 && PairStartStopPatterns(kForward).first != -1) isChanged = true;
            if (tag == 3 && PairStartStopPatterns(kBackward).second != -1) isChanged = true;
            continue;
        }
        // Ends 0 and 1 belong to the start side, 2 and 3 to the stop side.
        if (restrict && (tag < 2 ? skipStartSide : skipStopSide)) continue;
        if (!RedecodeRowAtEnd(end, *mRows[newest], newest)) continue;
        mRows[newest]->mEndStates[tag] = kUnreadEnd;
        isChanged = true;
    }
    return isChanged;
}

// Collects units of one kind that stand at the same place on two or more rows. The first row that
// a later one agrees with becomes the reference, and all later ones that agree with it join. An
// empty list stays empty when no two rows agree, and a list that already holds two entries is left
// alone.
void LVXOnedDecoderBase::BuildRowUnitCandidates(std::vector<std::pair<int, int>>& rowsAndUnits,
                                                const std::vector<int>& rowIndices, int kind) {
    struct Member {
        int row, unit, fineStart, fineEnd;
    };
    std::vector<Member> members;
    for (int index : rowIndices) {
        const LVXOnedRowDecoder& row = *mRows[index];
        const int unit = kind == OUK_START ? row.mStartUnit : kind == OUK_STOP ? row.mStopUnit : row.mMiddleGuardUnit;
        if (unit < 0) continue;
        members.push_back({index, unit, row.mElements[mUnits[unit].mFirstElement].finerStart,
                           FineEnd(row.mElements[mUnits[unit].mLastElement])});
    }
    for (size_t i = 0; i < members.size() && rowsAndUnits.size() < 2; ++i) {
        const Member& reference = members[i];
        // A reference from 100 to 200 has a tolerance of 20: a start at 119 agrees, one at 120
        // does not.
        const long tolerance = std::lround(0.2 * (reference.fineEnd - reference.fineStart));
        for (size_t k = i + 1; k < members.size(); ++k) {
            const Member& other = members[k];
            if (std::abs(other.fineStart - reference.fineStart) >= tolerance ||
                std::abs(other.fineEnd - reference.fineEnd) >= tolerance) {
                continue;
            }
            if (rowsAndUnits.empty()) rowsAndUnits.emplace_back(reference.row, reference.unit);
            rowsAndUnits.emplace_back(other.row, other.unit);
        }
    }
}

namespace {

// Reads the next character beyond an end of the sequence on one row.
class CharacterBeyondEnd {
public:
    CharacterBeyondEnd(LVXOnedDecoderBase& decoder, const OnedPositionRecord& end, LVXOnedRowDecoder& row,
                       int elementCount)
        : mDecoder(decoder),
          mFormat(decoder.mBarcodeFormat),
          mEnd(end),
          mRow(row),
          mElementCount(elementCount),
          mUnits(mFormat == BF_ITF ? 2 : 1),
          mIsForward(end.direction == 1) {}

    // The units in reading order of the row, or nothing.
    std::vector<int> Read() {
        std::vector<int> units = FindListed();
        if (!units.empty()) return units;
        const int first = mDecoder.NextElementBeyondEnd(mEnd, mRow);
        if (first < 0 || (first == mElementCount && mEnd.tag == 3)) return {};
        int last = -1;
        // ComputeElementWindow returns true when the window does not fit. Otherwise last is its
        // far end, which lies before first in backward reading.
        if (first >= static_cast<int>(mRow.mElements.size()) ||
            mDecoder.ComputeElementWindow(mEnd, mRow, first, last, mElementCount)) {
            return {};
        }
        const bool isReverseBlock = IsInSecondHalf();
        // Digits right of the middle guard begin with a bar and end with a space, so forward
        // reading must meet a bar first and backward reading a space.
        if (isReverseBlock && mRow.mElements[first].colour == (mIsForward ? kPaper : kInk)) return {};

        OnedFragmentParams params = mDecoder.GetFragmentParams(isReverseBlock, mEnd.cycle, mEnd.direction);
        if (mFormat & kTelepenFormats) params.elementsPerPattern = mElementCount;
        OnedMatchOptions options = MakeCharacterOptions(mRow);
        options.heavyWeight = mDecoder.mSource.area && mDecoder.mSource.area->deblurredArea;
        OnedFragmentContext context = MakeFragmentContext(mRow, params, options);
        ContinousOnedUnit run;
        run.mSegmentCase = GetSegmentCase();
        if (!mDecoder.mFragmentDecoder->BuildPatternList(context, false, std::min(first, last), std::max(first, last),
                                                         run, mIsForward ? 1 : -1, -1, false)) {
            return {};
        }
        for (int unit : run.mUnitIndices) {
            mDecoder.mUnits[unit].mLinkB = mRow.mRowNumber;
            // If the row refuses a unit, nothing is returned, so the caller does not get half of a
            // pair.
            if (!mRow.InsertUnit(&mDecoder, unit)) return {};
        }
        return run.mUnitIndices;
    }

private:
    // The row may have read on already.
    std::vector<int> FindListed() const {
        const std::vector<int>& list = mRow.mUnitList;
        const auto place = std::find(list.begin(), list.end(), mRow.mEndUnits[mEnd.tag]);
        if (place == list.end()) return {};
        const int own = static_cast<int>(place - list.begin());
        // For ITF with the end's unit at place 3, forward reading takes places 4 and 5, backward
        // reading 1 and 2. With fewer units left the result is empty, and Read decodes the
        // elements instead.
        const int farthest = mIsForward ? own + mUnits : own - mUnits, next = mIsForward ? own + 1 : own - 1;
        if (farthest < 0 || farthest >= static_cast<int>(list.size())) return {};
        if (mDecoder.mUnits[list[next]].mKind == OUK_GAP) return {};
        return {list.begin() + std::min(next, farthest), list.begin() + std::max(next, farthest) + 1};
    }

    // Digits right of the middle guard are all of one set.
    bool IsInSecondHalf() const {
        if (!(mFormat & kEanUpcAFormats)) return false;
        const int halfDigits = mFormat == BF_EAN_8 ? 4 : 6;
        // End 0 enters the second half once it has 4 or 6 digits, and end 3 leaves it after as
        // many. For EAN-13, end 3 is still inside with 5 digits read and outside with 6.
        return mEnd.tag == 2 || (mEnd.tag == 0 && mDecoder.mEnds[0].characterCount >= halfDigits) ||
               (mEnd.tag == 3 && mDecoder.mEnds[3].characterCount < halfDigits);
    }

    // Which of a GS1 DataBar symbol's segments comes next.
    int GetSegmentCase() const {
        if (mFormat & kExpandedFormats) {
            // The cycle has three steps: forward it runs 0, 1, 2, 0 and backward 0, 2, 1, 0.
            if (mIsForward) return mEnd.cycle == 2 ? 0 : mEnd.cycle + 1;
            return mEnd.cycle == 0 ? 2 : mEnd.cycle - 1;
        }
        const bool isStacked = mFormat == BF_GS1_DATABAR_STACKED_OMNIDIRECTIONAL;
        if (mEnd.unit < 0 || (!isStacked && mFormat != BF_GS1_DATABAR_OMNIDIRECTIONAL)) return -1;
        const OnedPattern& pattern = mDecoder.mUnits[mEnd.unit].mCandidates[0];
        const int elements = static_cast<int>(mRow.mElements.size());
        // Stacked rows are told apart by the colour that the pattern begins with, the others by
        // where it ends: of 46 elements, a pattern ending at 20 lies in the first half, as 40 <
        // 46.
        const bool isFirstHalf =
            isStacked ? pattern.mFirstElement < elements && mRow.mElements[pattern.mFirstElement].colour == kPaper
                      : 2 * pattern.mLastElement < elements;
        return (isFirstHalf ? 0 : 3) + (mIsForward ? 2 : 0);
    }

    LVXOnedDecoderBase& mDecoder;
    uint64_t mFormat;
    OnedPositionRecord mEnd;
    LVXOnedRowDecoder& mRow;
    int mElementCount;
    // ITF interleaves two digits, one in the bars and one in the spaces, so they are read
    // together. The value comes from mFormat, which must stay declared before it.
    int mUnits;  // read at once
    bool mIsForward;
};

}  // namespace

// Writes at most two units and leaves the rest of the array as it was, so the caller must preset
// it to tell what was read. CharacterBeyondEnd takes expectedElement as the number of elements to
// read.
void LVXOnedDecoderBase::DecodeContinuousUnit(const OnedPositionRecord& end, LVXOnedRowDecoder& row,
                                              int expectedElement, int units[2]) {
    if (!units || end.tag < 0 || !mFragmentDecoder) return;
    const std::vector<int> read = CharacterBeyondEnd(*this, end, row, expectedElement).Read();
    std::copy_n(read.begin(), std::min<size_t>(read.size(), 2), units);
}

// The result is -1 without an end unit, and also for a backward step from element 0. Forward it
// may lie one past the last element, which Read checks for.
int LVXOnedDecoderBase::NextElementBeyondEnd(const OnedPositionRecord& end, const LVXOnedRowDecoder& row) {
    const int unit = end.tag >= 0 ? row.mEndUnits[end.tag] : -1;
    if (unit < 0) return -1;
    return end.direction == 1 ? mUnits[unit].mLastElement + 1 : mUnits[unit].mFirstElement - 1;
}

// Returns true when there is no usable window: it leaves the row's span, or the count is below 2.
// windowStart receives the far end in either direction: from element 20 with a count of 10 it is
// 29 forward and 11 backward.
bool LVXOnedDecoderBase::ComputeElementWindow(const OnedPositionRecord& end, const LVXOnedRowDecoder& row,
                                              int startElement, int& windowStart, int elementCount) {
    if (end.direction == 1) {
        windowStart = startElement + elementCount - 1;
        return startElement >= windowStart || windowStart > row.mSpanLast;
    }
    windowStart = startElement - elementCount + 1;
    return startElement <= windowStart || windowStart < row.mSpanFirst;
}

}  // namespace orvane::lvx
