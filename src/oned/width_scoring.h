#pragma once

#include "oned/fragment_decoder.h"

// How well measured widths fit module counts, 0 (refused) to 100. Widths are in fine units, or in tenths of a module
// while the options' `edgeMode` is set. `ScoreWidthPattern` and `ScoreWindowAgainstRow` stand in fragment_decoder.h.
namespace orvane::lvx {

// Element by element; the context's options choose module width, tolerances and weights, and may be null.
int NormalizeElementWidths(const OnedFragmentContext& context, const int* widths, int count, const int* pattern);

// By pairs of neighbours, from edge to similar edge, which ink spread doesn't change. Needs options.
int NormalizeElementWidthsEx(const OnedFragmentContext& context, const int* widths, int count, const int* pattern);

// The score of a match `distance` elements away from where it should begin, in a search over `length` elements.
int DecayScoreByDistance(const OnedFragmentContext& context, int score, int distance, int length);

}  // namespace orvane::lvx
