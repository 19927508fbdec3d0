#pragma once

#include <vector>

#include "deblur/bars/oned_debluring.h"
#include "deblur/bars/profile_fit.h"
#include "platform/base/ovref.h"

namespace orvane::lvx {

using DeblurBands = std::vector<OVRef<OneD_Debluring>>;

constexpr int kLeastElementsOfBand = 26;  // the sentinel included
constexpr int kModulesOfCode128Character = 11;

// Start B, start A, start C.
extern const int kCode128Starts[3][6];

struct Code128Width {
    float module = -1;  // samples; -1 = neither start nor stop was found
    int startRow = -1;
    bool isStopFound = false;
};

// From the start character and the stop pattern of all bands. Direction -1: the elements run from stop to start.
Code128Width EstimateCode128ModuleWidth(const DeblurBands& bands, int direction);

// Eleven modules, of them an even number in bars.
bool HasCode128Sums(const std::vector<OneDDeblurElement>& elements, int first);
bool IsValidCode128Character(const std::vector<OneDDeblurElement>& elements, int first, int direction);

// Whether no other characters would look clearly more like the bars than those of this text.
bool ExplainsCode128(ProfileFit& fit, bool isMirrored);

// The value that a share of the bars or spaces stays below; 0 without any.
float LevelAt(const std::vector<ExtremumEntry>& sorted, float share);

}  // namespace orvane::lvx
