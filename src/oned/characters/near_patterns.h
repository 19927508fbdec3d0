#pragma once

#include <vector>

#include "oned/characters/fragment_decoder.h"

namespace orvane::lvx {

struct NearPatternRule {
    OnedFragmentParams table;
    int moduleWidth;                 // in the units of the widths
    bool refusesDoubleStep = false;  // an edge can't have moved between elements that differ by two modules
};

// Adds the characters within one module of the widths, in all their elements together. An edge that lies one module off
// counts once, not for both its elements. The new patterns take score and place of the first one in the list, or the
// given score; all patterns lose a little where a module seems to have gone to the neighbour.
void AppendNearPatterns(const NearPatternRule& rule, const int* widths, int score, const int excludedValues[3],
                        std::vector<OnedPattern>& patterns);

}  // namespace orvane::lvx
