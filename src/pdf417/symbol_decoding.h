#pragma once

#include <array>
#include <cstdint>
#include <vector>

// Symbol characters: four bars and four spaces over 17 modules that stand for one of 929 codewords, in one of three
// clusters that take turns from row to row. A symbol is its 17-module pattern, first module in bit 16, 1 for a bar.
namespace matrixcore::pdf417 {

struct CodewordPair {
    int value = -1;   // without a symbol: the pattern that is none
    int symbol = -1;  // -1 = no codeword
};

CodewordPair LookupCodewordBySymbol(int symbol);
int SymbolOfCodeword(int value, int cluster);           // 0 when there is none
std::array<int, 8> ElementsOfSymbol(int symbol);        // widths in modules, first a bar
int ClusterOfCounts(const std::array<int, 8>& counts);  // 0, 3 or 6 for a symbol's own counts
int PatternOfModuleCounts(const std::vector<int>& moduleCounts);

// How many modules each element covers: 8 elements over 17 modules, or with `isRowAddress` 6 elements over 10.
// Empty when the widths (in pixels) are.
std::vector<int> SampleModuleCounts(const std::vector<int>& widths, bool isRowAddress, int* quality);

// How well the widths fit the counts, about 0 to 100.
int ScoreSymbolFit(const std::vector<int>& widths, const std::vector<int>& moduleCounts, float moduleWidth);

int FindClosestSymbol(const std::vector<int>& widths, int* quality, int* cluster);
int DecodeSymbolValue(const std::vector<int>& widths, int* quality);
void DecodeCodewordFromWidths(CodewordPair& pair, const std::vector<int>& widths, int* cluster, int* quality,
                              bool allowClosest);

}  // namespace matrixcore::pdf417
