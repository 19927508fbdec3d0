/*
 * Sorts the scan rows of a stacked expanded symbol into its printed rows, then plans how many
 * finders each one holds and which ones run the other way. GroupSymbolRows comes first:
 * RowGrouping collects neighbours with like finders, RowChain keeps the groups whose finder values
 * may follow each other, and MergeAlike joins what is still double. The outcome is mSymbolRows
 * together with the first left, first right and final finder values in the decoder. PlanSymbolRows
 * builds on these, so it needs a grouping that succeeded before it.
 */
#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <iterator>
#include <utility>

#include "oned/databar/databar_finders.h"
#include "oned/oned_decoder.h"
#include "platform/imaging/ink.h"

namespace orvane::lvx {
namespace {

using Rows = LVXOnedDecoderBase::Rows;

// What tells a printed row: its outermost finders and the colours that they begin with, left and right.
struct Signature {
    int values[2] = {-1, -1};
    int colours[2] = {-1, -1};
    // Both sides must agree in value and colour. RowChain uses this strict test to find a twin,
    // while RowGrouping::Matches is content with one side.
    bool operator==(const Signature&) const = default;
};

// What a single scan row shows. The signature passes on to its group; widths and distance only
// serve as the reference for the rows that follow.
struct RowFinders {
    Signature signature;
    int modules[2] = {0, 0};  // widths
    int distance = -1;        // pixels, -1 = not known
};

struct PrintedRow {
    Rows rows;
    Signature signature;
};

// Both unit indices must be 0 or more, because they are used on mUnits unchecked.
// RowGrouping::IsUsable sees to that before a row gets here or into a group.
RowFinders MeasureFinders(const LVXOnedDecoderBase& decoder, const LVXOnedRowDecoder& row) {
    RowFinders finders;
    int x[2];
    for (int side = 0; side < 2; ++side) {
        const OnedUnit& unit = decoder.mUnits[side == 0 ? row.mStartUnit : row.mStopUnit];
        const SegmentInfo& first = row.mElements[unit.mFirstElement];
        finders.signature.values[side] = unit.mCandidates[0].mAuxValue;
        finders.signature.colours[side] = first.colour;
        finders.modules[side] = unit.mCandidates[0].mAuxFlags;
        x[side] = first.startX;
    }
    // A start at 0 or below leaves the distance unknown, and Matches then skips its distance test.
    // A row whose two ends are the same finder gives 0, which counts as unknown too.
    if (x[0] > 0 && x[1] > 0) finders.distance = std::abs(x[1] - x[0]);
    return finders;
}

// Whether the printed rows hold one finder each.
bool HaveOneFinder(const LVXOnedDecoderBase& decoder, const Rows& rows) {
    // Compares the first elements, not the unit indices, since two different units can begin at
    // the same element.
    const auto hasOne = [&decoder](const OVRef<LVXOnedRowDecoder>& row) {
        return row->mStartUnit >= 0 && row->mStopUnit >= 0 &&
               decoder.mUnits[row->mStartUnit].mFirstElement == decoder.mUnits[row->mStopUnit].mFirstElement;
    };
    // More than half of the rows must agree: 31 of 60 are enough, 30 are not. An empty list gives
    // false.
    return 2 * std::count_if(rows.begin(), rows.end(), hasOne) > std::ssize(rows);
}

// Neighbouring scan rows with the same finders make a printed row.
class RowGrouping {
public:
    explicit RowGrouping(const LVXOnedDecoderBase& decoder) : mDecoder(decoder) {}

    // One pass in the order given. Each usable row is held against the latest group only, so a
    // printed row that is interrupted by a stray one comes out as two groups with one signature,
    // which RowChain joins again.
    std::vector<PrintedRow> Group(const Rows& rows) {
        std::vector<PrintedRow> groups;
        int disagreements = 0;
        for (const OVRef<LVXOnedRowDecoder>& row : rows) {
            if (!IsUsable(*row)) continue;
            const RowFinders finders = MeasureFinders(mDecoder, *row);
            if (!groups.empty() && Matches(groups.back().signature, finders)) {
                UpdateSignature(groups.back().signature, finders.signature, disagreements);
            } else {
                // The group before is complete now. If it has a single row, it goes: in A A A B A
                // A, the group of B is dropped when the next A arrives.
                DropIfThin(groups);
                groups.push_back({{}, finders.signature});
                disagreements = 0;
                SetReference(finders);
                // Unlike the widths, the distance keeps its older value when the row that opens
                // the group has none.
                if (finders.distance > 0) mDistance = finders.distance;
            }
            groups.back().rows.push_back(row);
        }
        DropIfThin(groups);
        return groups;
    }

    // Rows between the groups that the first look left out.
    void AddStrayRows(const Rows& rows, std::vector<PrintedRow>& groups) {
        for (size_t i = 0; i < groups.size(); ++i) {
            // The widths still belong to the last group that Group opened, so they are set anew
            // from this group's first row before anything is compared.
            SetReference(MeasureFinders(mDecoder, *groups[i].rows.front()));
            // Both limits are exclusive. Between neighbours they are the last row of the group
            // before and the first row of the group after; at the ends of the list the outermost
            // scan rows stand in.
            const int above = i == 0 ? rows.front()->mRowNumber : groups[i - 1].rows.back()->mRowNumber;
            const int below = i + 1 == groups.size() ? rows.back()->mRowNumber : groups[i + 1].rows.front()->mRowNumber;
            for (const OVRef<LVXOnedRowDecoder>& row : rows) {
                if (row->mRowNumber <= above || row->mRowNumber >= below || !IsUsable(*row)) continue;
                // Looks through all groups, not just this one, so that no scan row is entered
                // twice.
                const bool isGrouped = std::any_of(groups.begin(), groups.end(), [&row](const PrintedRow& group) {
                    return std::find(group.rows.begin(), group.rows.end(), row) != group.rows.end();
                });
                if (!isGrouped && Matches(groups[i].signature, MeasureFinders(mDecoder, *row))) {
                    // Appended out of order; GroupSymbolRows sorts each group by row number
                    // afterwards.
                    groups[i].rows.push_back(row);
                }
            }
        }
    }

private:
    // Has to come before MeasureFinders, which indexes with both units.
    static bool IsUsable(const LVXOnedRowDecoder& row) {
        constexpr size_t kMostElements = 215;
        return row.mElements.size() <= kMostElements && row.mStartUnit >= 0 && row.mStopUnit >= 0;
    }

    static void DropIfThin(std::vector<PrintedRow>& groups) {
        if (!groups.empty() && groups.back().rows.size() < 2) groups.pop_back();
    }

    void SetReference(const RowFinders& finders) { std::copy_n(finders.modules, 2, mModules); }

    // One of the two finders is enough.
    bool Matches(const Signature& signature, const RowFinders& finders) const {
        constexpr double kLeastRatio = 0.8, kLargestRatio = 1.25;
        // Tested only when both distances are known. With a reference of 200 pixels, 160 to 250
        // pass, and anything else is refused whatever the finders say.
        if (mDistance > 0 && finders.distance > 0) {
            const double ratio = static_cast<double>(finders.distance) / mDistance;
            if (ratio < kLeastRatio || ratio > kLargestRatio) return false;
        }
        // Value and colour must be equal and the width more than half and less than twice the
        // reference: for 10 that is 6 to 19. A reference of 0 matches nothing.
        const auto isAlike = [&](int side) {
            return finders.signature.values[side] == signature.values[side] &&
                   finders.signature.colours[side] == signature.colours[side] &&
                   2 * finders.modules[side] > mModules[side] && finders.modules[side] < 2 * mModules[side];
        };
        return isAlike(0) || isAlike(1);
    }

    // A finder misread on some rows gives way to the one that the others show.
    static void UpdateSignature(Signature& signature, const Signature& row, int& disagreements) {
        constexpr int kMostDisagreements = 3;
        for (int side = 0; side < 2; ++side) {
            // The count runs over both sides together and agreeing rows don't lower it. Three
            // disagreements are put up with; the fourth puts its own value in and starts the count
            // again. If a group began with left value 3 and four rows then say 5, the fourth makes
            // it 5. Colours stay as they were.
            if (row.values[side] == signature.values[side] || ++disagreements <= kMostDisagreements) continue;
            signature.values[side] = row.values[side];
            disagreements = 0;
        }
    }

    const LVXOnedDecoderBase& mDecoder;
    int mModules[2] = {0, 0};  // of the present group
    // Last known distance between the finders in pixels; -1 until a row gives one.
    int mDistance = -1;
};

// Chains the printed rows as the finders of a symbol follow each other.
class RowChain {
public:
    explicit RowChain(LVXDataBarExpandedStackedDecoder& decoder) : mDecoder(decoder) {}

    // Tries each group as the top of the symbol. A chain of one printed row is thrown away and the
    // next start is tried. An empty chain ends the search, because it means that no group from
    // there on has the left value 0 that a first row needs.
    std::vector<PrintedRow> Build(const std::vector<PrintedRow>& groups) {
        for (size_t start = 0; start < groups.size(); ++start) {
            mAccepted.clear();
            // Take returns an index beyond i each time, so the loop ends.
            for (size_t i = start; i < groups.size();) i = Take(groups, i);
            if (mAccepted.size() != 1) return mAccepted;
        }
        return {};
    }

private:
    // Returns the group to go on with.
    size_t Take(const std::vector<PrintedRow>& groups, size_t i) {
        // The last group with an equal signature is the twin. Its rows are joined to this one, and
        // the groups between the two are passed over.
        size_t twin = i;
        for (size_t k = i + 1; k < groups.size(); ++k) {
            if (groups[k].signature == groups[i].signature) twin = k;
        }
        PrintedRow group = groups[i];
        const auto [left, right] = std::pair(group.signature.values[0], group.signature.values[1]);
        if (twin != i) group.rows.insert(group.rows.end(), groups[twin].rows.begin(), groups[twin].rows.end());
        if (mAccepted.empty()) {
            // A symbol begins with finder 0, so nothing else can open the chain.
            if (left != 0) return i + 1;
            mDecoder.mFirstLeftValue = left;
            mDecoder.mFirstRightValue = mDecoder.mFinalValue = right;
        } else if (twin != i) {
            // Something was accepted earlier, so i is at least 1 here. The finder before is taken
            // from the neighbouring group in the list, not from mFinalValue.
            if (!mDecoder.IsValidSegmentLayout(groups[i - 1].signature.values[1], left)) return i + 1;
            mDecoder.mFinalValue = right;
        } else if (left == mAccepted.back().signature.values[0]) {
            // The same left finder as in the row accepted last: a repetition of that row, not a
            // new one.
            return i + 1;
        } else if (mDecoder.IsValidSegmentLayout(mDecoder.mFinalValue, left)) {
            mDecoder.mFinalValue = right;
        } else if (mDecoder.IsValidSegmentLayout(mDecoder.mFinalValue, right)) {
            // The left finder is then the last one in reading order, so the next row has to follow
            // it.
            mDecoder.mFinalValue = left;  // printed from right to left
        } else {
            return i + 1;
        }
        mAccepted.push_back(std::move(group));
        return twin + 1;
    }

    LVXDataBarExpandedStackedDecoder& mDecoder;
    std::vector<PrintedRow> mAccepted;
};

// Groups whose middle rows share a finder are one printed row.
void MergeAlike(const LVXOnedDecoderBase& decoder, std::vector<PrintedRow>& groups) {
    // Measures the middle row afresh instead of using the group's signature, in which values may
    // have been replaced since.
    const auto middleOf = [&decoder](const PrintedRow& group) {
        return MeasureFinders(decoder, *group.rows[group.rows.size() / 2]).signature;
    };
    for (size_t i = 0; i < groups.size(); ++i) {
        for (size_t k = i + 1; k < groups.size();) {
            // Taken again in every round, since a join makes the group longer and moves its
            // middle.
            const Signature first = middleOf(groups[i]), second = middleOf(groups[k]);
            if (first.values[0] != second.values[0] && first.values[1] != second.values[1]) {
                ++k;
                continue;
            }
            groups[i].rows.insert(groups[i].rows.end(), groups[k].rows.begin(), groups[k].rows.end());
            // k stays where it is, as the next group has moved into its place.
            groups.erase(groups.begin() + static_cast<std::ptrdiff_t>(k));
        }
    }
}

}  // namespace

// Leaves mSymbolRows empty when there are fewer than two groups or no chain of them holds.
void LVXDataBarExpandedStackedDecoder::GroupSymbolRows(bool reverse) {
    constexpr size_t kManyRows = 51, kUncertainAbove = 5, kUncertainBelow = 4;
    mSymbolRows.clear();
    Rows rows = mRowsByPosition;
    if (rows.size() >= kManyRows && !HaveOneFinder(*this, rows)) {  // such rows are many and low
        // Nine rows near the two ends are taken out, so 51 leave 42. The lower limit on the number
        // of rows keeps these ranges inside the list.
        rows.erase(rows.end() - 1 - kUncertainBelow, rows.end() - 1);
        rows.erase(rows.begin(), rows.begin() + kUncertainAbove);
    }
    RowGrouping grouping(*this);
    std::vector<PrintedRow> groups = grouping.Group(rows);
    if (groups.size() < 2) return;
    if (reverse) std::reverse(groups.begin(), groups.end());
    // Whatever was read there, the left finder of the first group counts as 0. RowChain can then
    // start with it even if that finder was misread.
    groups.front().signature.values[0] = 0;
    groups = RowChain(*this).Build(groups);
    MergeAlike(*this, groups);
    // Uses the same RowGrouping, because the distance it learnt in Group still takes part in the
    // comparison.
    if (groups.size() >= 2) grouping.AddStrayRows(rows, groups);
    for (PrintedRow& group : groups) {
        // Twins, merged groups and stray rows were all appended at the end, so the order has to be
        // restored.
        std::sort(group.rows.begin(), group.rows.end(),
                  [](const OVRef<LVXOnedRowDecoder>& a, const OVRef<LVXOnedRowDecoder>& b) {
                      return a->mRowNumber < b->mRowNumber;
                  });
        mSymbolRows.push_back(std::move(group.rows));
    }
}

namespace {

// How many finders a symbol has that ends with the given one; -1 when none does. Where two numbers are possible, the
// elements between the outermost finders decide, summed over the rows.
int CountFinders(int finalValue, int elements, size_t rows) {
    switch (finalValue) {
        case 1:
            return 2;
        case 2:
            return 3;
        case 4:
            return 5;
        case 7:
            return elements < 100 ? 4 : 8;
        case 8:
            return 9;
        case 10:
            // 120 elements mean 7 finders over three rows but 11 over four. Below 100 it is 7
            // whatever the number of rows, from 153 on it is 11.
            return (elements < 153 && rows < 4) || elements < 100 ? 7 : 11;
        case 11:
            return elements >= 130 || rows > 3 ? 10 : 6;
        default:
            return -1;
    }
}

// The pointer leads into the row's own elements and is good only as long as they stay unchanged.
// Null when the row has no bar.
const SegmentInfo* FindFirstBar(const LVXOnedRowDecoder& row) {
    const auto bar = std::find_if(row.mElements.begin(), row.mElements.end(),
                                  [](const SegmentInfo& element) { return element.colour == kInk; });
    return bar == row.mElements.end() ? nullptr : &*bar;
}

}  // namespace

// The row plan counts only when the result is true, since some of its fields are set before the
// last check.
bool LVXDataBarExpandedStackedDecoder::PlanSymbolRows(bool reverse) {
    int elements = 0;
    for (const Rows& rows : mSymbolRows) {
        // One scan row stands for each printed row: the last one with both finders. A printed row
        // without such a one adds nothing to the sum.
        const auto last = std::find_if(rows.rbegin(), rows.rend(), [](const OVRef<LVXOnedRowDecoder>& row) {
            return row->mStartUnit >= 0 && row->mStopUnit >= 0;
        });
        if (last == rows.rend()) continue;
        elements += mUnits[(*last)->mStopUnit].mLastElement - mUnits[(*last)->mStartUnit].mFirstElement;
    }
    const int rows = static_cast<int>(mSymbolRows.size());
    // Equal values at both ends of the first row mean that it holds a single finder. Each printed
    // row then counts as one finder.
    const bool isOneARow = mFirstRightValue == mFirstLeftValue;
    const int finders = isOneARow ? rows : CountFinders(mFinalValue, elements, mSymbolRows.size());
    // Also keeps the index into the sequences, finders - 2, in range.
    if (rows < 2 || finders < 2 || finders > kMostDataBarFinders) return false;

    const int* const sequence = kDataBarExpandedSequences[finders - 2];
    // The place of the first row's right finder in the sequence tells how many finders that row
    // has: at index 1 it has 2.
    const int* const lastOfRow = std::find(sequence, sequence + finders, mFirstRightValue);
    if (lastOfRow == sequence + finders) return false;
    mPairsPerRow = mFirstRowFinders = static_cast<int>(lastOfRow - sequence) + 1;
    // What the full rows leave over. 5 finders in 3 rows of 2 leave 1; 4 finders would leave 0,
    // which contradicts the number of rows and is refused below.
    mLastRowPairs = finders - (rows - 1) * mPairsPerRow;
    if (mLastRowPairs < 1) return false;

    mIsRowTurned.assign(rows, false);
    // With an even number of finders per row, every second row is turned; with an odd number none
    // is, apart from what the next line decides for the last row.
    for (int row = 1; row < rows; row += 2) mIsRowTurned[row] = mPairsPerRow % 2 == 0;
    // Replaces what the loop set for the last row, which may be shorter. 4 finders in 2 rows of 2
    // turn it; 6 finders in 3 rows of 2 turn it only if it is aligned with the row before. The
    // alignment is checked before any row is scanned again, while both rows still come from the
    // same direction.
    mIsRowTurned.back() = mLastRowPairs % 2 == 0 && (IsLastRowAligned() || (mPairsPerRow % 2 == 0 && rows % 2 == 0));
    for (int row = 0; row < rows; ++row) {
        if (!mIsRowTurned[row]) continue;
        ScanAgain(mSymbolRows[row], !reverse);  // from the other end
        mSymbolRows[row] = mRowsByPosition;
    }
    return true;
}

// Whether the last row begins as the one before it does.
bool LVXDataBarExpandedStackedDecoder::IsLastRowAligned() const {
    const auto findRow = [](const Rows& rows) -> const LVXOnedRowDecoder* {
        const auto row = std::find_if(rows.begin(), rows.end(), [](const OVRef<LVXOnedRowDecoder>& candidate) {
            return candidate->mStartUnit >= 0;
        });
        return row == rows.end() ? nullptr : row->get();
    };
    const LVXOnedRowDecoder* last = findRow(mSymbolRows.back());
    const LVXOnedRowDecoder* before = findRow(mSymbolRows[mSymbolRows.size() - 2]);
    if (!last || !before || mUnits[last->mStartUnit].mFirstElement != mUnits[before->mStartUnit].mFirstElement) {
        return false;
    }
    const SegmentInfo *lastBar = FindFirstBar(*last), *barBefore = FindFirstBar(*before);
    // The first bars may be apart by less than half the width of the last row's bar: for a bar of
    // 10 pixels, 4 pass and 5 do not.
    return lastBar && barBefore && 2 * std::abs(lastBar->startX - barBefore->startX) < lastBar->length;
}

// Bit n of entry p is set when finder n may follow finder p. After 4 come 5 or 7, so (4, 7) holds
// and (4, 6) does not. The order matters: 2 may follow 1, but 1 may not follow 2. Values outside
// the table, such as -1 for unknown, give false before they are used as index or shift.
bool LVXDataBarExpandedStackedDecoder::IsValidSegmentLayout(int previousFinder, int nextFinder) {
    static constexpr unsigned kNext[] = {
        // bit by bit
        1u << 1 | 1u << 3 | 1u << 5 | 1u << 9,
        1u << 2,
        1u << 3 | 1u << 7,
        1u << 2 | 1u << 4,
        1u << 5 | 1u << 7,
        1u << 2 | 1u << 6,
        1u << 7 | 1u << 9 | 1u << 11,
        1u << 4 | 1u << 6 | 1u << 8,
        1u << 11,
        1u << 2 | 1u << 8 | 1u << 10,
        1u << 11,
        1u << 10,
    };
    return previousFinder >= 0 && previousFinder < static_cast<int>(std::size(kNext)) && nextFinder >= 0 &&
           nextFinder < static_cast<int>(std::size(kNext)) && (kNext[previousFinder] >> nextFinder & 1);
}

}  // namespace orvane::lvx
