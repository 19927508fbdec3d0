/*
 * Estimates the x position where a codeword starts from the edges of codewords already read.
 * StartPredictor gathers edges near the wanted row, from the previous column in reading direction
 * and from the wanted column itself, and StartCandidates gives their median, so that one misplaced
 * edge hardly matters. Without such edges it extends the nearest column that has a valid codeword,
 * and failing that it takes the edge of the box. The detection result is only read.
 */
#include "pdf417/start_prediction.h"

#include <algorithm>
#include <array>

namespace matrixcore::pdf417 {
namespace {

// Where codewords next to the wanted one begin or end; a few are enough for a median.
class StartCandidates {
public:
    bool IsFull() const { return mCount == int(mColumns.size()); }
    bool IsEmpty() const { return mCount == 0; }
    // Insertion keeps the columns in order, so Median needs no sorting. Once five are held,
    // further ones are dropped, which favours those added first, the nearest rows.
    void Add(int column) {
        if (IsFull()) return;
        int place = mCount++;
        for (; place > 0 && mColumns[place - 1] > column; --place) mColumns[place] = mColumns[place - 1];
        mColumns[place] = column;
    }
    // Of an even count the upper middle is taken: 10, 12, 13, 40 give 13. Needs at least one
    // candidate, which Predict checks.
    int Median() const { return mColumns[mCount / 2]; }

private:
    std::array<int, 5> mColumns{};  // ascending
    int mCount = 0;
};

// Predicts where a codeword begins from those that were read around it.
class StartPredictor {
public:
    StartPredictor(const DetectionResult& result, int columnIndex)
        : mResult(result), mColumnIndex(columnIndex), mStep(result.leftToRight ? 1 : -1) {}

    int Predict(int row) const {
        const DetectionResultColumn* previous = ColumnAt(mColumnIndex - mStep);
        if (previous) {
            StartCandidates candidates;
            CollectCandidates(*previous, row, true, candidates);
            // The second pass also accepts codewords whose width is out of tolerance, since a
            // rough edge near the row is better than a guess from farther away.
            if (candidates.IsEmpty()) CollectCandidates(*previous, row, false, candidates);
            if (!candidates.IsEmpty()) return candidates.Median();
        }
        return PredictFromFartherColumns();
    }

private:
    const DetectionResultColumn* ColumnAt(int index) const {
        return index >= 0 && index < static_cast<int>(mResult.columns.size()) ? mResult.columns[index].get() : nullptr;
    }
    // Read from the right, a codeword begins at its endX and finishes at its startX, so the far
    // edge of the previous column is where the wanted codeword should begin.
    int Near(const Codeword& codeword) const { return mResult.leftToRight ? codeword.startX : codeword.endX; }
    int Far(const Codeword& codeword) const { return mResult.leftToRight ? codeword.endX : codeword.startX; }

    void CollectCandidates(const DetectionResultColumn& previous, int row, bool wantsGoodWidth,
                           StartCandidates& candidates) const {
        constexpr int kFarthestRow = 10;
        const DetectionResultColumn* own = ColumnAt(mColumnIndex);
        const int index = row - previous.box->BaseRow();
        const int range = std::min(static_cast<int>(previous.codewords.size()), kFarthestRow);
        const auto isUsable = [wantsGoodWidth](const Codeword* codeword) {
            return codeword && codeword->IsValid() && (!wantsGoodWidth || codeword->widthInTolerance);
        };
        const Codeword* beside = previous.GetCodeword(index);
        // The codeword on the same row counts in both passes, whatever its width.
        if (beside && beside->IsValid()) candidates.Add(Far(*beside));
        for (int distance = 1; distance <= range && !candidates.IsFull(); ++distance) {
            for (const int neighbour : {index - distance, index + distance}) {
                const Codeword* codeword = previous.GetCodeword(neighbour);
                if (isUsable(codeword)) candidates.Add(Far(*codeword));
            }
            // In the wanted column only rows above are looked at, and not beyond the top of the
            // box. Their near edges count, as they begin where this codeword should.
            if (!own || row - distance < mResult.box->minY) continue;
            const Codeword* above = own->GetCodeword(row - distance - own->box->BaseRow());
            if (isUsable(above)) candidates.Add(Near(*above));
        }
    }

    int PredictFromFartherColumns() const {
        int skipped = 0;
        for (int index = mColumnIndex - mStep; index >= 0 && index < int(mResult.columns.size()); index -= mStep) {
            const DetectionResultColumn* column = ColumnAt(index);
            for (size_t i = 0; column && i < column->codewords.size(); ++i) {
                const Codeword* codeword = column->codewords[i].get();
                if (!codeword || !codeword->IsValid()) continue;
                // Columns without a valid codeword are assumed to be as wide as the one found:
                // with two skipped, a codeword from 100 to 134 read from the left gives 134 + 2 *
                // 34 = 202. The row plays no part.
                return Far(*codeword) + mStep * skipped * (codeword->endX - codeword->startX);
            }
            ++skipped;
        }
        return mResult.leftToRight ? mResult.box->minX : mResult.box->maxX;
    }

    const DetectionResult& mResult;
    const int mColumnIndex, mStep;
};

}  // namespace

int PredictCodewordStart(const DetectionResult& result, int columnIndex, int row) {
    return StartPredictor(result, columnIndex).Predict(row);
}

}  // namespace matrixcore::pdf417
