#pragma once

#include <cstddef>
#include <vector>

#include "oned/characters/fragment_decoder.h"

// How well measured widths fit module counts, 0 (refused) to 100. Widths are in fine units, or in tenths of a module
// while the options' `edgeMode` is set. `ScoreWidthPattern` and `ScoreWindowAgainstRow` stand in fragment_decoder.h.
namespace orvane::lvx {

// Element by element; the context's options choose module width, tolerances and weights, and may be null.
int NormalizeElementWidths(const OnedFragmentContext& context, const int* widths, int count, const int* pattern);

// By pairs of neighbours, from edge to similar edge, which ink spread doesn't change. Needs options.
int NormalizeElementWidthsEx(const OnedFragmentContext& context, const int* widths, int count, const int* pattern);

// The score of a match `distance` elements away from where it should begin, in a search over `length` elements.
int DecayScoreByDistance(const OnedFragmentContext& context, int score, int distance, int length);
int DecayScore(int score, int distance, int length, int decayedTenths);  // that many tenths of it decay

// The first or the last widths of a scan line, in tenths of a module, against a start or stop pattern.
int ScoreEndWidths(const std::vector<int>& widths, const int* pattern, int length, bool atStart);

// How many elements of a character are wide, as its whole width tells: what ink or a threshold adds to the bars is
// missing in the spaces. Needs both widths of the options.
double EstimateWideElements(const OnedMatchOptions& options, const int* widths, int elements);

// Best first from position `from` on; equal scores keep their order.
void SortPatternsByScore(std::vector<OnedPattern>& patterns, size_t from = 0);

}  // namespace orvane::lvx
