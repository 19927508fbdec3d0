#include <algorithm>
#include <iterator>
#include <utility>

#include "oned/characters/fragment_context.h"
#include "oned/databar/databar_finders.h"
#include "oned/databar/databar_rows.h"
#include "oned/databar/databar_values.h"
#include "oned/oned_decoder.h"

namespace orvane::lvx {
namespace {

constexpr int kCharacter = kDataBarCharacterElements;

// What follows what: a finder, the character right of it, the one left of the next finder.
enum Segment : int { FINDER = 0, RIGHT_CHARACTER = 1, LEFT_CHARACTER = 2 };

bool IsFinderPlace(int position) { return position % 3 == 1; }

// The finders that a symbol of so many characters has; null when there is no such symbol.
const int* FindSequence(int characters) {
    constexpr int kFewest = 4, kMost = 22;
    if (characters < kFewest || characters > kMost) return nullptr;
    return kDataBarExpandedSequences[(characters + 1) / 2 - 2];
}

}  // namespace

LVXDatabarExpandedDecoder::LVXDatabarExpandedDecoder(ScanSource source, const LinearRequest& request)
    : LVXOnedDecoder(std::move(source), request) {
    mScanWindowStart = 300;
    mScanWindowEnd = 9700;
}

void LVXDatabarExpandedDecoder::LocateResultCorners(OVQuadPoints& corners, int, bool reversed, bool refine) {
    LocateCornersByProbeLines(corners, reversed, refine);
}

int LVXDatabarExpandedDecoder::CollectRowEnds(std::vector<int>& startRows, std::vector<int>& stopRows, int direction) {
    return CollectFinderRows(*this, startRows, stopRows, direction);
}

// The number of characters tells which finders stand between them, also where one couldn't be read.
void LVXDatabarExpandedDecoder::RefineVotedSequence() {
    constexpr int kScoreOfInferred = 60;
    constexpr double kWidestFinder = 1.5;  // characters
    const int count = static_cast<int>(mUnitSequence.size());
    const auto unitAt = [this](int position) -> OnedUnit& { return mUnits[mUnitSequence[position]]; };
    if (count < 2 || unitAt(0).mCandidates[0].mElementCount != kCharacter ||
        unitAt(1).mCandidates[0].mElementCount != kFinderElements) {
        return;
    }
    int characters = 0;
    for (int i = 0; i < count; ++i) {
        const bool isOutermost = i < 2 || i >= count - 2;
        if ((isOutermost || !IsFinderPlace(i)) && unitAt(i).mKind == OUK_GAP) return;
        if (!IsFinderPlace(i)) ++characters;
    }
    const int* value = FindSequence(characters);
    if (!value) return;
    int agreeing = 0, others = 0;
    for (int i = 1; i < count; i += 3) {
        if (unitAt(i).mKind != OUK_GAP) ++(unitAt(i).mCandidates[0].mAuxValue == value[i / 3] ? agreeing : others);
    }
    if (others > agreeing) return;  // a row of a stacked symbol
    for (int i = 1; i < count; i += 3) {
        OnedUnit& unit = unitAt(i);
        if (unit.mKind == OUK_GAP) {
            const OnedUnit& before = unitAt(i - 1);
            const int span = unit.mLastElement - unit.mFirstElement;
            if (span > kWidestFinder * (before.mLastElement - before.mFirstElement)) continue;
            unit.mKind = OUK_CHARACTER;
            unit.mScore = kScoreOfInferred;
            unit.mCandidates[0] = OnedPattern();
            unit.mCandidates[0].mScore = kScoreOfInferred;
        }
        unit.mCandidates[0].mAuxValue = *value++;
    }
}

void LVXDatabarExpandedDecoder::FinishRowCollection(const OnedPositionRecord& first, const OnedPositionRecord& last,
                                                    bool) {
    constexpr size_t kLeastUnits = 3;
    constexpr int kLeft = 0, kRight = 3;
    const auto beside = [](OnedPositionRecord anchor, int tag, int direction) {
        anchor.tag = tag;
        anchor.direction = direction;
        anchor.cycle = 0;
        return anchor;
    };
    const OnedPositionRecord left = beside(first, 1, 0), right = beside(last, 2, 1);
    const auto readOuterCharacters = [&] {
        OnedPositionRecord openLeft = mMatchedEndUnits[kLeft] < 0 ? left : OnedPositionRecord();
        OnedPositionRecord openRight = mMatchedEndUnits[kRight] < 0 ? right : OnedPositionRecord();
        MatchExpandedRowUnits(openLeft, openRight);
    };
    const auto isGap = [this](int unit) { return mUnits[unit].mKind == OUK_GAP; };
    readOuterCharacters();

    // A symbol with an odd number of characters ends with a finder.
    const bool endsWithFinder = std::any_of(mRows.begin(), mRows.end(), [this](const OVRef<LVXOnedRowDecoder>& row) {
        return row->mStopUnit >= 0 &&
               static_cast<int>(row->mElements.size()) - 1 - mUnits[row->mStopUnit].mLastElement < kCharacter;
    });
    if (mMatchedEndUnits[kRight] < 0 && endsWithFinder) DropOuterGap(false);
    while (mUnitSequence.size() < kLeastUnits || std::any_of(mUnitSequence.begin(), mUnitSequence.end(), isGap)) {
        if (IsStopRequested() || IsTimeUp(mHints)) return;
        if (!NextRowGroup()) {
            PromotePendingEnds();
            break;
        }
        if (ResolvePatternConflicts(false, false, false)) readOuterCharacters();
    }
    if (mUnitSequence.size() < 2) return;
    DropOuterGap(true);
    DropOuterGap(false);
}

bool LVXDatabarExpandedDecoder::FillSegmentValues(LVXOnedRowDecoder& row, const OnedPositionRecord& first,
                                                  const OnedPositionRecord& last, std::pair<int, int>& units) {
    const auto read = [&](const OnedPositionRecord& end) {
        if (end.unit < 0) return -1;
        const int known = GetReadCharacter(row, end.tag);
        const int unit = known >= 0 ? known : DecodeCharacterNextToAnchor(end, row);
        if (unit >= 0) row.mEndStates[end.tag] = unit;
        return unit;
    };
    units = {read(first), read(last)};
    return units.first >= 0 || units.second >= 0;
}

int LVXDatabarExpandedDecoder::DecodeCharacterNextToAnchor(const OnedPositionRecord& end, LVXOnedRowDecoder& row) {
    if (row.mStartUnit < 0 || row.mStopUnit < 0) return -1;
    const OnedUnit& finder = mUnits[end.tag == 1 ? row.mStartUnit : row.mStopUnit];
    const bool isForward = end.direction == 1;
    const int first = isForward ? finder.mLastElement + 1 : finder.mFirstElement - kCharacter;
    const int last = first + kCharacter - 1;
    if (first < 0 || last >= static_cast<int>(row.mElements.size()) - (isForward ? 1 : 0)) return -1;

    OnedMatchOptions options = MakeCharacterOptions(row);
    const OnedFragmentParams params = GetFragmentParams(false, end.cycle, end.direction);
    OnedFragmentContext context = MakeFragmentContext(row, params, options);
    ContinousOnedUnit run;
    run.mSegmentCase = isForward ? RIGHT_CHARACTER : LEFT_CHARACTER;
    if (!mFragmentDecoder->BuildPatternList(context, false, first, last, run, isForward ? 1 : -1, -1, false)) return -1;
    const int unit = run.mUnitIndices.front();
    mUnits[unit].mLinkB = row.mRowNumber;
    return row.InsertUnit(this, unit) ? unit : -1;
}

// The first character needn't be there yet, and a symbol may end with a finder.
bool LVXDatabarExpandedDecoder::IsSequenceComplete() {
    constexpr int kNearEnd = 9000;
    const size_t count = mUnitSequence.size();
    if (count < 2) return false;
    const auto isGap = [this](int unit) { return mUnits[unit].mKind == OUK_GAP; };
    if (std::any_of(mUnitSequence.begin() + 1, mUnitSequence.end() - 1, isGap)) return false;
    if (!isGap(mUnitSequence.back())) return true;
    const OnedUnit& before = mUnits[mUnitSequence[count - 2]];
    return before.mCandidates[0].mElementCount != kCharacter && before.mLastElement >= kNearEnd;
}

// A symbol never ends with the finder that it begins with: this one was found twice.
std::pair<int, int> LVXDatabarExpandedDecoder::PairStartStopPatterns(int direction) {
    constexpr int kCertain = 91;
    const std::pair<int, int> ends = LVXOnedDecoder::PairStartStopPatterns(direction);
    if (ends.first < 0 || ends.second < 0) return ends;
    const OnedPattern& stop = mUnits[ends.second].mCandidates[0];
    if (stop.mAuxValue == 0 && stop.mScore >= kCertain) {
        mEnds[0].Leave();
        mEnds[3].Leave();
    }
    return ends;
}

void LVXDatabarExpandedDecoder::DecodeByScanLine(OVRef<matrixcore::Result>& out, const OnedScanLine& scan,
                                                 uint64_t format, OnedScanRange& range) {
    out.Reset();
    TakeUnitsOfLine({});
    ReadAs(format);
    if (scan.elements.empty() || !GetFragmentDecoder(false)) return;
    DataBarLine line(*this, scan);
    if (!line.FindFinders()) return;
    const int first = line.GetLeft().mFirstElement, last = line.GetRight().mLastElement;
    const int rightFinder = line.GetRight().mFirstElement, rightUnit = line.GetRight().mIndex;

    std::vector<int> units{line.GetLeft().mIndex};
    int segment = RIGHT_CHARACTER;
    for (int next = line.GetLeft().mLastElement + 1; next < rightFinder; segment = (segment + 1) % 3) {
        const int count = segment == FINDER ? kFinderElements : kCharacter;
        if (next + count > rightFinder) return;
        units.push_back(line.ReadSegment(next, count, true, segment));
        next += count;
    }
    if (units.size() < 3 || segment != FINDER) return;
    units.push_back(rightUnit);
    if (first >= kCharacter) {
        units.insert(units.begin(), line.ReadSegment(first - kCharacter, kCharacter, false, LEFT_CHARACTER));
    }
    if (last + kCharacter <= line.GetLastElement()) {
        units.push_back(line.ReadSegment(last + 1, kCharacter, true, RIGHT_CHARACTER));
    }
    if (TakeUnitsOfLine(units) && IsSequenceComplete() && format == BF_GS1_DATABAR_EXPANDED) out = line.ReadText(range);
}

}  // namespace orvane::lvx
