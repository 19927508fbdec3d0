/*
 * Reads the codewords of a symbol whose rows and columns are already located, collecting votes for
 * each cell and passing them to the decoder. A shared base class widens a coarse picture, runs a
 * pass over the grid and, if nothing decodes, derives an ink correction from the narrow widths
 * gathered and runs a second pass with it. Two derived readers supply the pass: the PDF417 one can
 * also reread columns on a module grid, and the MicroPDF417 one first settles on a size that
 * exists. The symbol's measures belong to the caller and are updated on the way.
 */
#include "pdf417/deblur/grid_reading.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <numeric>
#include <optional>

#include "pdf417/deblur/indicator_reading.h"
#include "pdf417/deblur/module_grid_column.h"
#include "pdf417/deblur/module_timing.h"
#include "pdf417/micro_decoding.h"
#include "pdf417/micro_structure.h"
#include "platform/imaging/ov_transform.h"

namespace matrixcore::pdf417 {
namespace {

using orvane::MakeOVRefOfObject;

// Takes a copy because it sorts. The larger half is dropped so that wide elements don't distort
// the mean: 3, 5, 9 and 4 give 3.5. A single width leaves an empty half and yields the huge value,
// which loses every comparison for the narrower kind.
float MeanOfSmallerHalf(std::vector<float> widths) {
    constexpr float kNothing = 99999;
    std::sort(widths.begin(), widths.end());
    widths.resize(widths.size() / 2);
    return widths.empty() ? kNothing : std::accumulate(widths.begin(), widths.end(), 0.0f) / widths.size();
}

// By how much spread ink moves the edges of bars; nothing when narrow elements are as wide as a module.
std::optional<float> MeasureInkSpread(const WidthLists& widths, float moduleWidth) {
    constexpr float kTolerance = 0.2f;
    if (widths.bars.size() < 2) return {};
    const float bars = MeanOfSmallerHalf(widths.bars), spaces = MeanOfSmallerHalf(widths.spaces);
    // With a module of 5, narrow elements between 4 and 6 pixels count as normal.
    if (std::abs(moduleWidth - std::min(bars, spaces)) <= kTolerance * moduleWidth || spaces <= 0) return {};
    // The narrower kind decides. For a module of 5, spaces of 3.5 beside bars of 6.5 give -1.5,
    // and bars of 3.5 beside spaces of 6.5 give 1.5, so the sign tells which kind has lost width.
    return spaces <= bars ? spaces - moduleWidth : moduleWidth - bars;
}

// Reads the codewords of a grid cell by cell, twice when the ink has spread.
class GridReader {
public:
    // Picture and boundaries are copied, since enlarging changes them; the measures and the
    // request are references and must outlive the reader.
    GridReader(SymbolMeasures& symbol, const SymbolPicture& picture, const GridReadingRequest& request)
        : mSymbol(symbol), mPicture(picture), mRequest(request), mBoundaries(request.boundaries) {}
    virtual ~GridReader() = default;

    GridReadingResult Read() {
        GridReadingResult result;
        if (!EnlargeSmallModules()) return result;
        float correction = 0;
        for (bool isSecondPass : {false, true}) {
            result = ReadPass(correction);
            // A pass that was broken off leaves the grid marked unreadable, and a correction for
            // ink can't help there.
            if (result.decoded || isSecondPass || mPicture.IsStopped() || !mIsReadable) break;
            const std::optional<float> spread = MeasureInkSpread(mNarrowWidths, mSymbol.moduleWidth);
            if (!spread) break;
            correction = *spread;
        }
        return result;
    }

protected:
    // Reads the whole grid once and tries to decode it. Must set mIsReadable to true only after
    // all cells were visited, because Read decides by it whether a second pass is worthwhile.
    virtual GridReadingResult ReadPass(float correction) = 0;

    // Modules of a few pixels get twice as many along the rows.
    bool EnlargeSmallModules() {
        constexpr float kSmallModule = 4;
        if (mSymbol.moduleWidth >= kSmallModule) return true;
        const auto enlarged = MakeOVRefOfObject<OVMatrix>();
        // Only the width is doubled, so the heights in the row grid stay valid without conversion.
        if (!orvane::OVTransform::Scale(*mPicture.image, *enlarged, 2, 1, orvane::OVTransform::kLinear)) return false;
        mPicture.image = enlarged;
        for (int& boundary : mBoundaries) boundary *= 2;
        // Boundaries and widths must grow together with the picture. The caller's measures stay in
        // enlarged pixels after the reading: a module of 3 becomes 6.
        mSymbol.moduleWidth *= 2;
        mSymbol.codewordWidth *= 2;
        return !mPicture.IsStopped();
    }

    // False when two lines coincide: the grid can't be right.
    bool ReadCell(int line, int interval, int row, float correction, BarcodeValue& votes) {
        // Cleared first, so that a cell that can't be measured doesn't pass on the elements or
        // timing of the one before.
        mCell = {};
        mCellTiming.reset();
        const int top = mRequest.grid.At(line, interval).y, bottom = mRequest.grid.At(line + 1, interval).y;
        // No line was found here: the cell stays without votes, but the pass goes on.
        if (top < 0) return true;
        if (top == bottom) return false;
        const int module = static_cast<int>(mSymbol.moduleWidth);
        // One module more on both sides leaves room for boundaries that are slightly off.
        // Boundaries 100 and 185 with a module of 5.4 give 95 to 190.
        const CellRange range{top, bottom, mBoundaries[interval] - module, mBoundaries[interval + 1] + module};
        if (!MeasureCellElements(*mPicture.image, range, mSymbol.moduleWidth, mCell)) return true;
        mCellTiming.emplace(mCell, mSymbol.moduleWidth, correction, mNarrowWidths, row);
        mCellTiming->Vote(votes);
        return true;
    }
    // Earlier attempts decide where the cell gives no clear value.
    void AddKnownVotes(BarcodeValue& votes, int row, int column) const {
        const ValueVotes* known = mRequest.known;
        // A single value counts as clear and is left alone; no value or several values get the
        // known votes. The earlier attempt may have had fewer rows or columns, hence the range
        // checks.
        if (!known || votes.votes.size() == 1 || row >= known->rows || column >= known->columns) return;
        votes.BoostVotes(known->Row(row)[column]);
    }
    int RowOfLine(int line, int lines) const { return mSymbol.isUpsideDown ? lines - 1 - line : line; }

    SymbolMeasures& mSymbol;
    SymbolPicture mPicture;
    const GridReadingRequest& mRequest;
    std::vector<int> mBoundaries;
    WidthLists mNarrowWidths;
    bool mIsReadable = true;
    CellElements mCell;                     // read last
    std::optional<CellTiming> mCellTiming;  // empty when it couldn't be
};

// Data column c is found at c + 1 in the votes, since column 0 is the left indicator, but at c in
// the widths and records.
class PDF417GridReader : public GridReader {
public:
    using GridReader::GridReader;

private:
    struct EdgeRecord {
        int row;
        std::vector<int> edges;
    };

    GridReadingResult ReadPass(float correction) override {
        GridReadingResult result;
        // Stays false on each early return below, which also rules out a second pass.
        mIsReadable = false;
        if (!ChooseColumns(correction)) return result;
        // Lines bound the rows, so there is one row less than lines.
        const int columns = mSymbol.dataColumns, lines = std::min(mRequest.grid.GetLineCount() - 1, mSymbol.rows);
        VoteMatrix votes(mSymbol.rows, columns + kIndicatorColumns);
        MeasuredWidths widths(size_t(mSymbol.rows) * columns);
        // Marks cells that were not measured.
        for (auto& cell : widths) cell.fill(-1);
        // Records of an earlier pass were made with another correction and must not mix with the
        // new ones.
        mRecords.assign(columns, {});
        int bottomSum = 0;
        for (int line = 0; line < lines; ++line) {
            if (mPicture.IsStopped()) return result;
            const int row = RowOfLine(line, lines);
            for (int column = 0; column < columns; ++column) {
                BarcodeValue& cellVotes = votes.Row(row)[column + 1];
                if (!ReadCell(line, mFirstInterval + column, row, correction, cellVotes)) return result;
                if (mCellTiming) {
                    auto& measured = widths[size_t(row) * columns + column];
                    for (int k = 0; k < kSymbolElements; ++k) {
                        measured[k] = mCell.transitions[k + 1] - mCell.transitions[k];
                    }
                    for (std::vector<int>& edges : mCellTiming->CollectEdges()) {
                        mRecords[column].push_back({row, std::move(edges)});
                    }
                }
                AddKnownVotes(cellVotes, row, column + 1);
                if (line == lines - 1) bottomSum += mRequest.grid.At(lines, mFirstInterval + column).y;
            }
        }
        mIsReadable = true;

        std::vector<int> emptyCounts(columns + kIndicatorColumns);
        result = Decode(votes, widths, &emptyCounts);
        if (!result.decoded && mSymbol.hasStrongEdges) RereadColumns(votes, widths, emptyCounts, lines, result);
        // Set last, because decoding and rereading replace the whole result. Dividing is possible
        // because ChooseColumns demands at least one data column.
        if (lines > 0) result.bottomY = bottomSum / columns;
        return result;
    }

    // The intervals that hold data, by what was counted before or by the symbol's own indicators.
    bool ChooseColumns(float correction) {
        constexpr int kMostIntervals = 62, kMostRows = 90, kLeastRows = 3;
        // A negative level means that the indicators haven't been read yet. What they tell is
        // stored in the measures, so a second pass doesn't read them again.
        if (mSymbol.ecLevel < 0) {
            const int lines = mRequest.grid.GetLineCount() - 1;
            const IndicatorReading reading =
                ReadRowIndicators(mSymbol, mPicture, mBoundaries, mRequest.grid, lines, correction, mNarrowWidths);
            if (reading.ecLevel < 0 || reading.dataColumns < 1 || reading.rows < kLeastRows) return false;
            mSymbol.dataColumns = reading.dataColumns;
            mSymbol.rows = reading.rows;
            mSymbol.ecLevel = reading.ecLevel;
            mSymbol.isUpsideDown |= reading.isUpsideDown;
        }
        // Intervals without data, such as indicators and patterns.
        const int others = static_cast<int>(mBoundaries.size()) - 1 - mSymbol.dataColumns;
        const bool beginsBehindStart = mPicture.patterns.startFound || mSymbol.startX >= 0;
        const bool hasLeftIndicator = beginsBehindStart || (mSymbol.indicatorSides & 2) != 0;
        // Behind a known start, interval 0 is the left indicator and data begins at 1. Otherwise
        // 13 intervals with 10 data columns leave 3 others, and data begins at min(2, 2) = 2.
        mFirstInterval = beginsBehindStart || others < 2 ? int(hasLeftIndicator) : std::min(others - 1, 2);
        // The last condition makes sure that the right boundary of the last data column exists,
        // which ReadCell looks up.
        return mSymbol.dataColumns >= 1 && mSymbol.dataColumns <= kMostIntervals && mSymbol.rows >= kLeastRows &&
               mSymbol.rows <= kMostRows && mFirstInterval + mSymbol.dataColumns < static_cast<int>(mBoundaries.size());
    }

    // Fills the score and dimensions only after success; after a failure the result still carries
    // the readings.
    GridReadingResult Decode(VoteMatrix& votes, const MeasuredWidths& widths, std::vector<int>* emptyCounts) const {
        CandidateRequest request;
        request.rows = mSymbol.rows;
        request.dataColumns = mSymbol.dataColumns;
        request.ecLevel = mSymbol.ecLevel;
        request.hints = mRequest.hints;
        request.candidateHint = mRequest.candidateHint;
        request.votes = &votes;
        request.measuredWidths = &widths;
        request.emptyCounts = emptyCounts;
        GridReadingResult result;
        result.decoded = DecodeCodewordCandidates(request, result.readings, result.codewords);
        if (!result.decoded) return result;
        result.decoded->setDeblurScore(static_cast<float>(result.decoded->getDeblurRawScoreRounded()));
        result.decoded->setDeblurIntA(mSymbol.rows);
        result.decoded->setDeblurIntB(mSymbol.dataColumns + kIndicatorColumns);
        return result;
    }

    // Columns with codewords that gave no value are read once more by the borders of their modules, the worst first.
    void RereadColumns(VoteMatrix& votes, const MeasuredWidths& widths, const std::vector<int>& emptyCounts, int lines,
                       GridReadingResult& result) const {
        const int worst =
            static_cast<int>(std::max_element(emptyCounts.begin(), emptyCounts.end()) - emptyCounts.begin());
        // Goes to the right from the worst column and stops as soon as the symbol decodes. Counts
        // of 0, 2, 5, 0, 1 and 0 make it reread column 2, skip 3 and end with 4.
        for (int column = std::max(worst, 1); column <= mSymbol.dataColumns && !result.decoded; ++column) {
            if (emptyCounts[column] == 0) continue;
            if (mPicture.IsStopped()) return;
            RereadColumn(votes, column, lines);
            // Passes no counts, so that the loop keeps working with those of the first decoding.
            // Votes replaced in earlier columns stay in effect.
            result = Decode(votes, widths, nullptr);
        }
    }
    void RereadColumn(VoteMatrix& votes, int column, int lines) const {
        constexpr int kVotes = 3;
        const int interval = mFirstInterval + column - 1;
        const std::vector<int> moduleLines =
            FindModuleLines(mPicture, {mBoundaries[interval], mBoundaries[interval + 1]}, mSymbol.moduleWidth,
                            mRequest.grid.At(0, interval).y, mRequest.grid.At(lines, interval).y, lines);
        // Without module borders the votes stay as they were.
        if (moduleLines.empty()) return;
        for (const EdgeRecord& record : mRecords[column - 1]) {
            const std::vector<int> counts = SnapEdgesToModuleGrid(record.edges, moduleLines);
            // Edges snapped to the grid may form a pattern that doesn't fit the row; such a record
            // changes nothing.
            if (!IsCodewordPattern(counts, record.row)) continue;
            const CodewordPair codeword = LookupCodewordBySymbol(PatternOfModuleCounts(counts));
            if (codeword.symbol < 0) continue;
            BarcodeValue& cell = votes.Row(record.row)[column];
            // The new value replaces all earlier votes of the cell rather than competing with
            // them.
            cell.votes.clear();
            cell.positions.clear();
            cell.votes[codeword.value] = {kVotes, codeword.symbol};
        }
    }

    int mFirstInterval = 0;                         // that holds data
    std::vector<std::vector<EdgeRecord>> mRecords;  // complete readings by data column
};

class MicroGridReader : public GridReader {
public:
    using GridReader::GridReader;

private:
    GridReadingResult ReadPass(float correction) override {
        GridReadingResult result;
        mIsReadable = false;
        // Six intervals give 4 inner columns from interval 1. Five in a component A give 4 as
        // well, but from interval 0, as no pattern comes before the data.
        const int first = mSymbol.isComponentA && mSymbol.intervals == 5 ? 0 : 1;
        const int columns = mSymbol.intervals - 1 - first;  // with the centre pattern
        const int lines = std::min(mRequest.grid.GetLineCount() - 1, mSymbol.rows);
        if (columns < 1 || lines < 1) return result;
        const int firstCluster = GetFirstCluster(columns);
        VoteMatrix votes(mSymbol.rows, columns + kIndicatorColumns);
        float deviations = 0;
        int count = 0;
        for (int row = 0; row < lines; ++row) {
            if (mPicture.IsStopped()) return result;
            for (int column = 1; column <= columns; ++column) {
                // The centre pattern holds no codeword, so its column stays without votes.
                if (column == GetCentreColumn(columns)) continue;
                BarcodeValue& cellVotes = votes.Row(row)[column];
                // The shift makes the row number match the cluster with which this size begins.
                if (!ReadCell(row, first + column - 1, row + firstCluster, correction, cellVotes)) return result;
                const float deviation = mCellTiming ? mCellTiming->MeasureDeviation(mSymbol.codewordWidth) : -1;
                if (deviation > 0) {
                    deviations += deviation;
                    ++count;
                }
                AddKnownVotes(cellVotes, row, column);
            }
        }
        mIsReadable = true;

        const MicroPDF417Size* size = FindSize(columns);
        if (!size) return result;
        MicroPDF417Request request;
        request.rows = size->rows;
        request.innerColumns = columns;
        request.checkWords = size->checkWords;
        request.votes = &votes;
        request.hints = mRequest.hints;
        result.decoded = DecodeMicroPDF417CodewordCandidates(request, result.readings.valueVotes, result.codewords);
        if (!result.decoded) return result;
        // Replaces the measured number of rows by that of the size that decoded.
        mSymbol.rows = size->rows;
        // Without a measured cell one module is assumed, which makes the fit in the rating about
        // 0.
        const float deviation = count > 0 ? deviations / count : mSymbol.moduleWidth;
        result.decoded->setDeblurScore(static_cast<float>(Rate(*result.decoded, size->checkWords, deviation)));
        result.decoded->setDeblurIntA(mSymbol.rows);
        result.decoded->setDeblurIntB(columns + kIndicatorColumns);
        return result;
    }

    std::span<const MicroPDF417Size> GetSizes(int columns) const {
        return GetMicroPDF417Sizes(CountDataColumns(columns), mSymbol.isComponentA);
    }
    // The paper below a symbol may count as a row. With rows that no size has, check words would pass for text.
    const MicroPDF417Size* FindSize(int columns) const {
        const MicroPDF417Size* largest = nullptr;
        for (const MicroPDF417Size& size : GetSizes(columns)) {
            // Keeps the last size that fits, so it relies on sizes ordered by rising rows. With 15
            // rows measured and sizes of 11, 14 and 17, it picks 14; below the smallest it returns
            // null.
            if (size.rows <= mSymbol.rows) largest = &size;
        }
        return largest;
    }
    // The rows of some sizes don't begin with the first cluster.
    int GetFirstCluster(int columns) const {
        const MicroPDF417Size* size = FindSize(columns);
        // A left value of 8 gives 7 % 3 = 1; the lower limit keeps a value of 0 from turning
        // negative.
        return size ? std::max(size->left - 1, 0) % 3 : 0;
    }

    // Combines a score for the share of check words with one for the fit, which shrinks with each
    // corrected error: 4 errors out of a capacity of 10 and a fit of 80 leave 48.
    int Rate(const DecoderResult& decoded, int checkWords, float deviation) const {
        const float module = mSymbol.codewordWidth / kSymbolModules,
                    words = static_cast<float>(decoded.getErrorCapacity());
        // No deviation gives 100, a quarter of a module 75, a whole module or more 0.
        const float fit = deviation <= module ? 100 * std::abs(deviation - module) / module : 0;
        // Must come before the divisions by the capacity.
        if (!(words > 0)) return 0;
        const float levelScore = 100 - (checkWords / words - 0.28f) * 55.555553f;
        return CombineConfidence(levelScore, (words - decoded.getErrorsCorrected()) / words * fit, 0.4f, 70);
    }
};

}  // namespace

GridReadingResult ReadGridCodewords(SymbolMeasures& symbol, const SymbolPicture& picture,
                                    const GridReadingRequest& request) {
    return PDF417GridReader(symbol, picture, request).Read();
}

// Unlike the PDF417 reading, this leaves bottomY at -1.
GridReadingResult ReadMicroGridCodewords(SymbolMeasures& symbol, const SymbolPicture& picture,
                                         const GridReadingRequest& request) {
    return MicroGridReader(symbol, picture, request).Read();
}

}  // namespace matrixcore::pdf417
