#pragma once

#include <functional>
#include <vector>

#include "pdf417/deblur/symbol_measures.h"

namespace matrixcore::pdf417 {

using Points = std::vector<OVPoint_<float>>;  // top and bottom ends by turns

// Where the patterns end and begin, from the points of earlier attempts.
void ComputePatternMedians(SymbolMeasures& symbol, const Points& startPoints, const Points& stopPoints);

// By the distance between the patterns, when earlier attempts have seen both row indicators. `countIntervals`: from
// that distance in codewords.
void RefineColumnCount(SymbolMeasures& symbol, const orvane::lvx::PDF417PatternInfo& patterns,
                       const std::function<int(float)>& countIntervals);

// The places at which intervals begin, and where the last one ends, from left to right; empty when they can't be found.
std::vector<int> ScanColumnBoundaries(SymbolMeasures& symbol, const SymbolPicture& picture);
std::vector<int> ScanMicroColumnBoundaries(SymbolMeasures& symbol, const SymbolPicture& picture);

int EstimateMicroIntervals(float codewords, bool isComponentA);  // from the symbol's width in codewords

// Index of the largest rise to a value from the one before it; -1 without any.
int ArgMaxRise(const std::vector<float>& values, float* largest);

}  // namespace matrixcore::pdf417
