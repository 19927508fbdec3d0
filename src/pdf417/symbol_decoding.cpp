/*
 * Translates between element widths in pixels, module counts, 17-bit patterns and codeword values.
 * A reading is first sampled at the middle of each module, and the resulting pattern is looked up
 * in a table sorted by symbol. If it isn't there, the symbol with the closest module counts may
 * take its place. A quality score tells how well the pixels fit the counts that were chosen. The
 * tables are constant, and the one from codeword to symbol is built on first use.
 */
#include "pdf417/symbol_decoding.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>
#include <limits>
#include <numeric>

namespace matrixcore::pdf417 {
namespace {

constexpr int kCodewords = 929, kSymbols = 3 * kCodewords;
constexpr int kElements = 8, kModules = 17;
constexpr int kRowAddressModules = 10;
constexpr int kSymbolMask = 0x3FFFF;

struct SymbolEntry {
    int symbol;
    // Counted from 1: value 5 in the second cluster is 929 + 5 + 1 = 935, and (935 - 1) % 929
    // gives back 5.
    int codeword;  // cluster index * 929 + value + 1
};
// Must be sorted by symbol in ascending order, since LookupCodewordBySymbol searches it by
// halving.
constexpr std::array<SymbolEntry, kSymbols> kSymbolTable = {{
#include "pdf417/symbol_table.inc"
}};

using RunLengths = std::array<int8_t, kElements>;

constexpr RunLengths RunLengthsOf(int symbol) {
    RunLengths runs{};
    int element = 0;
    bool isBar = true;
    for (int bit = kModules - 1; bit >= 0; --bit) {
        // A bit of the other colour starts the next element: 11111111010101000 gives 8, 1, 1, 1,
        // 1, 1, 1, 3. A pattern that begins with a space leaves the first bar at 0, and runs after
        // the eighth are dropped.
        if ((symbol >> bit & 1) != (isBar ? 1 : 0)) {
            ++element;
            isBar = !isBar;
        }
        if (element < kElements) ++runs[element];
    }
    return runs;
}

// Worked out at compile time, as FindClosestSymbol goes through all the symbols for each reading.
constexpr std::array<RunLengths, kSymbols> kRunLengths = [] {
    std::array<RunLengths, kSymbols> all{};
    for (int i = 0; i < kSymbols; ++i) all[i] = RunLengthsOf(kSymbolTable[i].symbol);
    return all;
}();

template <class Widths>
int ClusterOf(const Widths& widths) {
    // Only the four bars count. Adding 9 keeps a negative sum in range: bars of 1, 1, 1, 4 give -3
    // + 9 = 6.
    return (widths[0] - widths[2] + widths[4] - widths[6] + 9) % 9;
}

// Distance in modules, and no more than `limit`: an element that differs by two modules rules the symbol out.
int DistanceTo(const RunLengths& runs, const std::array<int, kElements>& moduleCounts, int limit) {
    // Stops as soon as the limit is reached, because the caller only wants a distance below its
    // best so far.
    int distance = 0;
    for (int k = 0; k < kElements && distance < limit; ++k) {
        const int difference = std::abs(runs[k] - moduleCounts[k]);
        if (difference >= 2) return limit;
        distance += difference;
    }
    return distance;
}

}  // namespace

int SymbolOfCodeword(int value, int cluster) {
    if (value < 0 || value >= kCodewords || cluster < 0 || cluster > 6) return 0;
    // The reverse of the symbol table, indexed by cluster and value, so that no search is needed.
    static const std::array<int, kSymbols> symbols = [] {
        std::array<int, kSymbols> all{};
        for (const SymbolEntry& entry : kSymbolTable) all[entry.codeword - 1] = entry.symbol;
        return all;
    }();
    // Clusters 0, 3 and 6 become the indexes 0, 1 and 2.
    return symbols[cluster / 3 * kCodewords + value];
}

std::array<int, kElements> ElementsOfSymbol(int symbol) {
    const RunLengths runs = RunLengthsOf(symbol);
    std::array<int, kElements> elements{};
    std::copy(runs.begin(), runs.end(), elements.begin());
    return elements;
}

int ClusterOfCounts(const std::array<int, kElements>& counts) { return ClusterOf(counts); }

CodewordPair LookupCodewordBySymbol(int symbol) {
    const int pattern = symbol & kSymbolMask;
    const auto entry = std::lower_bound(kSymbolTable.begin(), kSymbolTable.end(), pattern,
                                        [](const SymbolEntry& entry, int wanted) { return entry.symbol < wanted; });
    // The search gives the first symbol that isn't smaller, so it has to be compared again;
    // without a match both fields stay -1.
    if (entry == kSymbolTable.end() || entry->symbol != pattern) return {};
    return {(entry->codeword - 1) % kCodewords, pattern};
}

int PatternOfModuleCounts(const std::vector<int>& moduleCounts) {
    unsigned pattern = 0;
    for (size_t k = 0; k < moduleCounts.size(); ++k) {
        // Even elements are bars and add ones, odd ones add zeros: 2, 1, 1 give 1101. Counts that
        // add up to 17 put the first module in bit 16.
        for (int i = 0; i < moduleCounts[k]; ++i) pattern = pattern << 1 | (k % 2 == 0 ? 1 : 0);
    }
    return static_cast<int>(pattern);
}

// The counts add up to exactly 17, or 10 for a row address, because each module is given to one
// element. When the widths add up to nothing, the quality isn't written.
std::vector<int> SampleModuleCounts(const std::vector<int>& widths, bool isRowAddress, int* quality) {
    const int total = std::accumulate(widths.begin(), widths.end(), 0);
    if (total <= 0) return {};
    const int modules = isRowAddress ? kRowAddressModules : kModules;
    const float moduleWidth = static_cast<float>(total) / modules;

    std::vector<int> counts(widths.size());
    size_t element = 0;
    int passedPixels = 0;
    for (int i = 0; i < modules; ++i) {
        const float sample = i * moduleWidth + moduleWidth / 2;
        // At 2 pixels a module the samples lie at 1, 3, 5 and so on: with widths 4 and 2 first, 1
        // and 3 fall in the bar and 5 in the space. At most one element is passed per sample, so
        // even a very narrow one that is entered gets a module.
        if (element + 1 < widths.size() && sample >= static_cast<float>(passedPixels + widths[element])) {
            passedPixels += widths[element++];
        }
        ++counts[element];
    }
    if (quality) *quality = ScoreSymbolFit(widths, counts, moduleWidth);
    return counts;
}

int ScoreSymbolFit(const std::vector<int>& widths, const std::vector<int>& moduleCounts, float moduleWidth) {
    // A pixel more or less is a larger share of a narrow element, but a smaller fault.
    const auto weightOf = [](int modules) { return modules == 1 ? 6 : modules == 2 ? 7 : 8; };
    const size_t elements = std::min(widths.size(), moduleCounts.size());
    if (elements == 0 || !(moduleWidth > 0)) return 0;

    float totalError = 0;
    int totalScore = 0, worstScore = std::numeric_limits<int>::max();
    for (size_t k = 0; k < elements; ++k) {
        const float expected = moduleCounts[k] * moduleWidth;
        const float error = std::fabs(widths[k] - expected) * weightOf(moduleCounts[k]) / 8;
        const float rounded = std::floor(expected + 0.5f);
        if (!(rounded > 0)) return 0;  // an element too narrow for a single module
        // Squared below, so large errors cost more: one module of 2 pixels measured as 3 has an
        // error of 1 * 6 / 8 = 0.75, a share of 0.625 and a score of 39.
        const float share = std::max(0.0f, (rounded - error) / rounded);
        const int score = static_cast<int>(100 * share * share);
        totalError += error;
        totalScore += score;
        worstScore = std::min(worstScore, score);
    }
    // The worst element counts as much as the mean of all, so one bad element can't hide among
    // good ones.
    const int score = (totalScore / static_cast<int>(elements) + worstScore) / 2;
    // The total error takes off up to half, reached at three modules: a score of 80 with 3 pixels
    // of error at 2 pixels a module loses 20.
    return static_cast<int>(score - std::min(score * 0.5f * totalError / (3 * moduleWidth), score * 0.5f));
}

int FindClosestSymbol(const std::vector<int>& widths, int* quality, int* cluster) {
    const double moduleWidth = std::accumulate(widths.begin(), widths.end(), 0) / double(kModules);
    std::array<int, kElements> moduleCounts{};
    for (size_t k = 0; k < std::min<size_t>(kElements, widths.size()) && moduleWidth > 0; ++k) {
        // Each element is rounded by itself, so these counts need not add up to 17.
        moduleCounts[k] = static_cast<int>(widths[k] / moduleWidth + 0.5);
    }

    // The limit starts above the largest possible distance of 8, one module for each element. Of
    // equally close symbols the first in the table wins, and if none qualifies, entry 0 is used.
    int closest = 0, closestDistance = kElements * 2;
    for (int i = 0; i < kSymbols; ++i) {
        const int distance = DistanceTo(kRunLengths[i], moduleCounts, closestDistance);
        if (distance < closestDistance) {
            closest = i;
            closestDistance = distance;
        }
    }
    const RunLengths& runs = kRunLengths[closest];
    if (quality) *quality = ScoreSymbolFit(widths, {runs.begin(), runs.end()}, static_cast<float>(moduleWidth));
    if (cluster) *cluster = ClusterOf(runs);
    return kSymbolTable[closest].symbol;
}

// Returns the symbol's pattern, not its codeword value. The quality is that of the sampled counts,
// unless the closest symbol has to be used and replaces it.
int DecodeSymbolValue(const std::vector<int>& widths, int* quality) {
    const CodewordPair sampled =
        LookupCodewordBySymbol(PatternOfModuleCounts(SampleModuleCounts(widths, false, quality)));
    return sampled.symbol >= 0 ? sampled.symbol : FindClosestSymbol(widths, quality, nullptr);
}

void DecodeCodewordFromWidths(CodewordPair& pair, const std::vector<int>& widths, int* cluster, int* quality,
                              bool allowClosest) {
    const std::vector<int> counts = SampleModuleCounts(widths, false, quality);
    pair = {};
    // ClusterOf reads eight counts, so other sizes must leave here; the pair then has no codeword
    // and the cluster isn't written. Otherwise the cluster pointer must be valid, while the
    // quality may be null.
    if (counts.size() != kElements) return;

    const int pattern = PatternOfModuleCounts(counts);
    *cluster = ClusterOf(counts);
    pair = LookupCodewordBySymbol(pattern);
    if (pair.symbol >= 0) return;
    // The closest symbol also replaces cluster and quality, so that they match the codeword given
    // back. If it isn't allowed, the unknown pattern is kept as the value, with -1 as its symbol.
    pair =
        allowClosest ? LookupCodewordBySymbol(FindClosestSymbol(widths, quality, cluster)) : CodewordPair{pattern, -1};
}

}  // namespace matrixcore::pdf417
