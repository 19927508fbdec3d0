/*
 * Redraws a decoded symbol as a grid of modules, one matrix line for each symbol row. A line is
 * written from left to right through one ModuleWriter: start pattern, left indicator, data, right
 * indicator, stop pattern. Indicator values are worked out from the symbol's size and level and
 * then looked up among the detected codewords, while data symbols come with the codewords or from
 * the votes. SymbolOfCodeword fills in where no seen symbol is found.
 */
#include "pdf417/pdf417_module_matrix.h"

#include <algorithm>

#include "pdf417/module_writer.h"
#include "pdf417/symbol_decoding.h"

namespace matrixcore::pdf417 {

int FindDataSymbol(const std::pair<int, int>& codeword, const std::vector<RankedValue>* votes, int cluster) {
    // A symbol above 0 that came with the codeword wins; the votes count only when there is none.
    if (codeword.second > 0) return codeword.second;
    if (votes) {
        const auto seen = std::find_if(votes->begin(), votes->end(),
                                       [&codeword](const RankedValue& vote) { return vote.value == codeword.first; });
        if (seen != votes->end() && seen->symbol > 0) return seen->symbol;
    }
    return SymbolOfCodeword(codeword.first, cluster);
}

namespace {

constexpr int kSymbolModules = 17, kStopModules = 18;
constexpr int kStartPattern = 0x1FEA8, kStopPattern = 0x3FA29;

struct IndicatorValues {
    int left, right;
};

// With 10 rows, 3 columns and level 2, row 4 has base 30, high 3, level 6 and width 2, so its left
// value is 36 and its right value 33.
IndicatorValues CalcIndicatorValues(int row, int rows, int columns, int ecLevel) {
    const int base = row / 3 * 30;
    const int high = (rows - 1) / 3, level = 3 * ecLevel + (rows - 1) % 3, width = columns - 1;
    switch (row % 3) {
        case 0:
            return {base + high, base + width};
        case 1:
            return {base + level, base + high};
        default:
            return {base + width, base + level};
    }
}

int FindIndicatorSymbol(const DetectionResultColumn* column, int from, int value, int cluster) {
    // Value and cluster together fix the row, so a match found far down still belongs to it. A
    // null column goes straight to the fallback.
    for (size_t i = static_cast<size_t>(from); column && i < column->codewords.size(); ++i) {
        const Codeword* codeword = column->codewords[i].get();
        if (codeword && codeword->symbol >= 1 && codeword->value == value && codeword->cluster == cluster) {
            return codeword->symbol;
        }
    }
    return SymbolOfCodeword(value, cluster);
}

}  // namespace

OVRef<BitMatrix> BuildPDF417ModuleMatrix(const DetectionResult* detection, const ValueVotes* votes,
                                         const CodewordVector& codewords, int columns, int rows, int ecLevel) {
    // The loop indexes up to rows * columns - 1, so a shorter list yields an empty reference.
    if (rows < 1 || columns < 1 || codewords.size() < static_cast<size_t>(rows) * columns) return {};
    const int guardModules = 3 * kSymbolModules + kStopModules;
    auto matrix = orvane::MakeOVRefOfObject<BitMatrix>(uint64_t(columns) * kSymbolModules + guardModules, rows);
    const DetectionResultColumn* left = detection ? detection->columns.front().get() : nullptr;
    const DetectionResultColumn* right = detection ? detection->columns.back().get() : nullptr;
    const int rowHeight = left ? static_cast<int>(left->codewords.size()) / rows : 0;
    for (int row = 0; row < rows; ++row) {
        const int cluster = row % 3 * 3;
        const IndicatorValues values = CalcIndicatorValues(row, rows, columns, ecLevel);
        ModuleWriter writer(*matrix, row);
        writer.Write(kStartPattern, kSymbolModules);
        writer.Write(FindIndicatorSymbol(left, row * rowHeight, values.left, cluster), kSymbolModules);
        for (int column = 0; column < columns; ++column) {
            // Entry 0 of a vote row lies before the data, so data column 0 reads entry 1.
            const bool hasVotes = votes && row < votes->rows && column + 1 < votes->columns;
            writer.Write(FindDataSymbol(codewords[static_cast<size_t>(row) * columns + column],
                                        hasVotes ? &votes->Row(row)[column + 1] : nullptr, cluster),
                         kSymbolModules);
        }
        writer.Write(FindIndicatorSymbol(right, 0, values.right, cluster), kSymbolModules);
        writer.Write(kStopPattern, kStopModules);
    }
    return matrix;
}

}  // namespace matrixcore::pdf417
