/*
 * Gives codewords the number of the symbol row they lie in, working in place on the detection
 * result. AdjustRowNumbers repeats a pass over the data columns that first trusts the indicators,
 * then nearby codewords of the same cluster, then the change of clusters down a column.
 * FillIndicatorRowGaps does a separate job: it walks down both indicator columns together and
 * gives a row to entries that have none. Throughout, a negative row number means that the row is
 * unknown, and the cluster, which repeats after three rows, is the check on a number.
 */
#include "pdf417/row_numbers.h"

#include <algorithm>
#include <bitset>
#include <cstdlib>

#include "pdf417/pdf417_types.h"
#include "pipeline/decode_hints.h"

namespace matrixcore::pdf417 {
namespace {

// Image rows are counted from the first row of the data columns.
class RowAdjuster {
public:
    explicit RowAdjuster(DetectionResult& result) : mResult(result) {}

    void Run() {
        DetectionResult& r = mResult;
        // Entry 0 of the columns is the left indicator, so the data runs from 1 to columnCount.
        // The first data column sets the offsets and the height, hence nothing can be done without
        // it.
        if (r.columnCount < 1 || !r.columns[1]) return;
        if (!r.micro) {
            for (const OVRef<DetectionResultColumn>& column : {r.leftIndicator, r.rightIndicator}) {
                if (column) column->AssignIndicatorRowNumbers(&r.metadata);
                if (IsStopped()) return;
            }
            SetOffsets();
        }
        // Must be set before the first pass, as the loops over image rows end at it.
        r.codewordsPerColumn = static_cast<int>(r.columns[1]->codewords.size());
        int previous = kMostCodewords;
        // Repeats only while the count falls, so it ends: counts of 40, 25 and 25 stop after the
        // third pass.
        for (int unadjusted = AdjustOnce(); !IsStopped() && unadjusted > 0 && unadjusted < previous;) {
            previous = unadjusted;
            unadjusted = AdjustOnce();
        }
    }

private:
    bool IsStopped() const { return mResult.hints && mResult.hints->skip; }

    // The cluster is that of the row. MicroPDF417 counts the clusters from the left row address.
    bool HasSoundRow(const Codeword& codeword) const {
        // Row 4 needs cluster 4 % 3 * 3 = 3. In the micro case the upper 16 bits of rapStarts
        // shift this: with 3 there, row 0 needs cluster 6.
        const int shift = mResult.micro ? (mResult.rapStarts >> 16) - 1 : 0;
        return codeword.rowNumber != -1 && codeword.cluster == (codeword.rowNumber + shift) % 3 * 3;
    }

    void SetOffsets() {
        DetectionResult& r = mResult;
        const int firstRow = r.columns[1]->box->minY;
        // Added to a data index, the offset gives the indicator index of the same image row. Data
        // from image row 120 beside an indicator from 110 gives 10.
        r.leftOffset = r.leftIndicator ? firstRow - r.leftIndicator->box->BaseRow() : 0;
        r.rightOffset = r.rightIndicator ? firstRow - r.rightIndicator->box->BaseRow() : 0;
    }

    const Codeword* LeftIndicator(int row) const {
        return mResult.leftIndicator ? mResult.leftIndicator->GetCodeword(mResult.leftOffset + row) : nullptr;
    }
    const Codeword* RightIndicator(int row) const {
        return mResult.rightIndicator ? mResult.rightIndicator->GetCodeword(mResult.rightOffset + row) : nullptr;
    }
    Codeword* Data(int column, int row) const {
        return mResult.columns[column] ? mResult.columns[column]->GetCodeword(row) : nullptr;
    }

    void AdjustFromBothIndicators() {
        for (int row = 0; row < mResult.codewordsPerColumn; ++row) {
            const Codeword *left = LeftIndicator(row), *right = RightIndicator(row);
            // Acts only where both sides name the same row, since that overrules whatever row the
            // codewords between them had.
            if (!left || !right || left->rowNumber < 0 || left->rowNumber != right->rowNumber) continue;
            for (int column = 1; column <= mResult.columnCount; ++column) {
                Codeword* codeword = Data(column, row);
                if (!codeword) continue;
                codeword->rowNumber = left->rowNumber;
                if (column == mResult.clusterColumn) codeword->cluster = left->cluster;
                // With the row settled by both sides, a cluster that contradicts it marks the
                // codeword as misread. The cluster column is given the left cluster first, so that
                // this test judges it by that one.
                if (codeword->IsValid() && !HasSoundRow(*codeword)) codeword->Invalidate();
            }
        }
    }

    // A codeword takes the indicator's row when its cluster is that of the row; `misses` counts those in between that
    // don't fit. True when it still has no sound row.
    bool TakeRowOf(const Codeword& indicator, Codeword& codeword, int& misses) const {
        // An indicator for row 7 expects 7 % 3 * 3 = 3, so only symbols of cluster 3 take row 7
        // from it.
        const int expected = mResult.micro ? indicator.cluster : indicator.rowNumber % 3 * 3;
        if (HasSoundRow(codeword)) return false;
        if (codeword.symbol >= 1) {
            if (codeword.cluster == expected) {
                codeword.rowNumber = indicator.rowNumber;
                misses = 0;
            } else {
                ++misses;
            }
            return !HasSoundRow(codeword);
        }
        // Codewords without a symbol above 0 never count as unadjusted. A negative symbol takes
        // the row if it has none yet; a symbol of 0 takes it only when the cluster fits.
        const bool hasRow = codeword.symbol < 0 && codeword.rowNumber != -1;
        if (!hasRow && (codeword.symbol < 0 || codeword.cluster == expected)) codeword.rowNumber = indicator.rowNumber;
        return false;
    }

    int AdjustFromIndicator(bool isLeft) {
        constexpr int kMostMisses = 2;
        const int count = mResult.columnCount;
        int unadjusted = 0;
        for (int row = 0; row < mResult.codewordsPerColumn; ++row) {
            const Codeword* indicator = isLeft ? LeftIndicator(row) : RightIndicator(row);
            if (!indicator || indicator->rowNumber < 0) continue;
            int misses = 0;
            // Walks inwards from the indicator and gives up after two misses with no fit in
            // between, because on a slanted symbol the image row has by then probably entered
            // another symbol row.
            for (int i = 0; i < count && misses < kMostMisses; ++i) {
                Codeword* codeword = Data(isLeft ? 1 + i : count - i, row);
                if (codeword && TakeRowOf(*indicator, *codeword, misses)) ++unadjusted;
            }
        }
        return unadjusted;
    }

    bool TakeRowOfNeighbour(int column, int row) const {
        // The caller has checked that this codeword exists and is valid.
        Codeword& codeword = *Data(column, row);
        // Only the outermost data columns border on an indicator, whose indices are shifted;
        // between data columns the same index means the same image row.
        const int before = column == 1 ? mResult.leftOffset : 0;
        const int after = column == mResult.columnCount ? mResult.rightOffset : 0;
        // Equal clusters recur only every third row, so a close neighbour of the same cluster most
        // likely lies in the same row.
        const auto take = [&codeword](const Codeword* neighbour) {
            if (!neighbour || !neighbour->IsValid() || neighbour->rowNumber == -1 ||
                neighbour->cluster != codeword.cluster) {
                return false;
            }
            codeword.rowNumber = neighbour->rowNumber;
            return true;
        };
        const auto isInside = [this](int index) { return index >= 0 && index < mResult.codewordsPerColumn; };
        const auto takeBeside = [&](int index) {
            return take(Data(column - 1, before + index)) || take(Data(column + 1, after + index));
        };
        // Nearest first: the same column above and below, then the same image row beside, then the
        // diagonals. At distance 2 the image row itself isn't tried again.
        for (int distance : {1, 2}) {
            const int above = row - distance, below = row + distance;
            if ((isInside(above) && take(Data(column, above))) || (isInside(below) && take(Data(column, below)))) {
                return true;
            }
            if (distance == 1 && takeBeside(row)) return true;
            if ((isInside(above) && takeBeside(above)) || (isInside(below) && takeBeside(below))) return true;
        }
        return false;
    }

    // How many rows the cluster lies beyond the anchor's: 0 to 2, or -1 when that needs more or less distance.
    int CountRowsBetween(int clusterChange, int distance) const {
        const int height = std::max(mResult.rowHeight, 1);
        // Adding 9 keeps the remainder positive: from cluster 6 to 0 the change is -6, which gives
        // 3 / 3 = 1 row. Counted in reverse, 1 and 2 change places.
        const int rows = (clusterChange + 9) % 9 / 3;
        const int forward = mResult.reversed && rows > 0 ? 3 - rows : rows;
        // With a height of 10, a step of 0 or 1 row is believed up to a distance of 9 and a step
        // of 2 from 11 to 19. At height 1 no distance passes.
        if (forward < 2) return distance < height ? forward : -1;
        return distance > height && distance < 2 * height ? forward : -1;
    }

    void FollowClusters(int column) {
        const int direction = mResult.reversed ? -1 : 1;
        const int count = mResult.codewordsPerColumn;
        int first = 0;
        const auto isAnchor = [this, column](int row) {
            const Codeword* codeword = Data(column, row);
            return codeword && codeword->IsValid() && HasSoundRow(*codeword);
        };
        while (first < count && !isAnchor(first)) ++first;
        if (first == count) return;
        // Everything above the first anchor lacks a sound row, so unlike the downward loop this
        // one needs no test for new anchors. Cluster difference and row step are both taken
        // backwards.
        for (int anchor = first, row = first - 1; row >= 0; --row) {
            Codeword* codeword = Data(column, row);
            if (!codeword || !codeword->IsValid()) continue;
            const Codeword& from = *Data(column, anchor);
            const int rows = CountRowsBetween(from.cluster - codeword->cluster, anchor - row);
            if (rows < 0) continue;
            codeword->rowNumber = from.rowNumber - direction * rows;
            // The anchor stays while the row stays, so the distance is measured from where the
            // current row was entered.
            if (rows > 0) anchor = row;
        }
        for (int anchor = first, row = first + 1; row < count; ++row) {
            Codeword* codeword = Data(column, row);
            if (!codeword || !codeword->IsValid()) continue;
            if (HasSoundRow(*codeword)) {
                anchor = row;
                continue;
            }
            const Codeword& from = *Data(column, anchor);
            const int rows = CountRowsBetween(codeword->cluster - from.cluster, row - anchor);
            if (rows < 0) continue;
            // From row 4 in cluster 3, a codeword of cluster 6 three image rows below gives one
            // step and thus row 5, whose cluster is indeed 6.
            codeword->rowNumber = from.rowNumber + direction * rows;
            if (rows > 0) anchor = row;
        }
    }

    // How many codewords are left without a sound row.
    int AdjustOnce() {
        AdjustFromBothIndicators();
        // The left side goes first, and what it makes sound the right side leaves alone. A
        // codeword that fails from both sides is counted twice, so the sum serves to compare
        // passes.
        int unadjusted = AdjustFromIndicator(true) + AdjustFromIndicator(false);
        if (unadjusted == 0) return 0;
        for (int column = 1; column <= mResult.columnCount; ++column) {
            if (IsStopped()) return 0;
            for (int row = 0; row < mResult.codewordsPerColumn; ++row) {
                const Codeword* codeword = Data(column, row);
                if (codeword && codeword->IsValid() && !HasSoundRow(*codeword) && TakeRowOfNeighbour(column, row)) {
                    --unadjusted;
                }
            }
        }
        // Rows gained here don't lower the returned count; they show in the next pass.
        for (int column = 1; column <= mResult.columnCount && !IsStopped(); ++column) FollowClusters(column);
        return unadjusted;
    }

    DetectionResult& mResult;
};

// The nearest indicators with a row above and below a gap.
class IndicatorGap {
public:
    IndicatorGap(const DetectionResultColumn& column, int index) : mColumn(column), mIndex(index) {
        const int count = static_cast<int>(column.codewords.size());
        // The scan reads the live row numbers, so entries filled in earlier count as neighbours.
        for (above = index - 1; above >= 0 && RowOf(above) < 0;) --above;
        for (below = index + 1; below < count && RowOf(below) < 0;) ++below;
        if (below == count) below = -1;
    }
    int RowOf(int index) const {
        const Codeword* codeword = mColumn.GetCodeword(index);
        return codeword ? codeword->rowNumber : -1;
    }
    // From the far end of the neighbour's run of equal rows to the gap.
    int DistanceAbove() const { return mIndex - above + CountRun(above, -1); }
    // Both distances need their neighbour to exist. For a gap at 20 with equal rows at 21 to 23,
    // this gives 1 + 2 = 3.
    int DistanceBelow() const { return below - mIndex + CountRun(below, 1); }
    int CountDifferentBits(int neighbour) const {
        const Codeword *own = mColumn.GetCodeword(mIndex), *other = mColumn.GetCodeword(neighbour);
        // Zero for both neighbours makes a tie, which GuessRow settles for the one above.
        if (!own || own->value <= 0) return 0;
        const int pattern = other->symbol < 1 ? other->value : other->symbol;
        return static_cast<int>(std::bitset<17>(static_cast<unsigned>(own->value ^ pattern)).count());
    }

    int above, below;  // -1: none

private:
    int CountRun(int index, int step) const {
        int run = 0;
        // Downwards there is no bound check here; the loop relies on GetCodeword giving null past
        // the last entry.
        for (int i = index + step; i >= 0 && mColumn.GetCodeword(i) && RowOf(i) == RowOf(index); i += step) ++run;
        return run;
    }

    const DetectionResultColumn& mColumn;
    const int mIndex;
};

// The row that the neighbours suggest; -1 when they are too far.
int GuessRow(const IndicatorGap& gap, int rowHeight) {
    // As the distance includes the neighbour's whole run, near means that run and gap together
    // still fit into one row.
    const bool isBelowNear = gap.below >= 0 && gap.DistanceBelow() < rowHeight;
    if (gap.above < 0) return isBelowNear ? gap.RowOf(gap.below) : -1;
    if (!isBelowNear || gap.DistanceAbove() >= rowHeight) {
        // Here a distance of exactly one row height still counts, so above wins at 10 of 10 even
        // when below is near.
        if (gap.DistanceAbove() <= rowHeight) return gap.RowOf(gap.above);
        return isBelowNear ? gap.RowOf(gap.below) : -1;
    }
    return gap.RowOf(gap.CountDifferentBits(gap.below) < gap.CountDifferentBits(gap.above) ? gap.below : gap.above);
}

int EstimateRow(const IndicatorGap& gap, int index, int lastIndex, int rowHeight, int rowCount) {
    // Without a neighbour the ends of the column stand in: the top counts as row 0 and the bottom
    // as rowCount. With height 10, 12 rows and last index 99, index 90 lies 10 from the bottom, so
    // one row up gives row 11.
    const int above = std::max(gap.above, 0), below = gap.below >= 0 ? gap.below : lastIndex;
    const auto countRows = [rowHeight](int distance) {
        return static_cast<int>(static_cast<float>(distance) / static_cast<float>(rowHeight) + 0.5f);
    };
    const int rowsAbove = countRows(index - above + 1), rowsBelow = countRows(below - index + 1);
    if (rowsBelow < rowsAbove) return (gap.below >= 0 ? gap.RowOf(gap.below) : rowCount) - rowsBelow;
    return (gap.above >= 0 ? gap.RowOf(gap.above) : 0) + rowsAbove;
}

}  // namespace

void AdjustRowNumbers(DetectionResult& result) { RowAdjuster(result).Run(); }

void FillIndicatorRowGaps(DetectionResultColumn& left, DetectionResultColumn& right, int rowCount) {
    DetectionResultColumn* const columns[] = {&left, &right};
    const auto lastRowOf = [](const DetectionResultColumn& column) {
        return column.box->BaseRow() + static_cast<int>(column.codewords.size()) - 1;
    };
    const int top = std::min(left.box->BaseRow(), right.box->BaseRow());
    const int span = std::max(lastRowOf(left), lastRowOf(right)) - top;
    // At least 1, because EstimateRow divides by it. A span of 200 over 20 rows gives 10.
    const int rowHeight = std::max(span / std::max(rowCount, 1), 1);
    // Runs from top to bottom on purpose: a row filled in here lengthens the run above the next
    // gap, which limits how far one row number can spread.
    for (int row = top; row < top + span; ++row) {
        Codeword* codewords[2];
        for (int i : {0, 1}) {
            const int index = row - columns[i]->box->BaseRow();
            // Null where the column doesn't reach this image row; the steps below skip that side.
            codewords[i] = columns[i]->GetCodeword(index);
            if (codewords[i] && codewords[i]->rowNumber < 0) {
                // The column's own neighbours come first, then the other side's row, and the
                // estimate by distance only when both have failed.
                codewords[i]->rowNumber = GuessRow(IndicatorGap(*columns[i], index), rowHeight);
            }
        }
        for (int i : {0, 1}) {
            Codeword *own = codewords[i], *other = codewords[1 - i];
            if (own && own->rowNumber < 0 && other && other->rowNumber >= 0) own->rowNumber = other->rowNumber;
        }
        for (int i : {0, 1}) {
            if (!codewords[i] || codewords[i]->rowNumber >= 0) continue;
            const int index = row - columns[i]->box->BaseRow(), last = int(columns[i]->codewords.size()) - 1;
            codewords[i]->rowNumber = EstimateRow(IndicatorGap(*columns[i], index), index, last, rowHeight, rowCount);
        }
    }
}

}  // namespace matrixcore::pdf417
