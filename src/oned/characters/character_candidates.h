#pragma once

#include <cstddef>
#include <vector>

#include "oned/oned_records.h"

namespace orvane::lvx {

// A unit's candidates are its filled slots, first those of mCandidates, then those of mAltCandidates.
int CountCandidates(const OnedUnit& unit);
const OnedPattern* GetCandidate(const OnedUnit& unit, int choice);  // the first for a choice there is none for

// Hands out one choice of the list to each unit that has several candidates; the first candidate once it is used up.
class CandidateChooser {
public:
    explicit CandidateChooser(const std::vector<int>& choices) : mChoices(choices) {}
    int NextChoice(const OnedUnit& unit);
    const OnedPattern* Next(const OnedUnit& unit) {
        return GetCandidate(unit, NextChoice(unit));
    }  // null = no candidate

private:
    const std::vector<int>& mChoices;
    size_t mTaken = 0;
};

// Adds a character that the window holds from its first element on.
void AddCandidate(std::vector<OnedPattern>& candidates, const int* modules, int elements, int value, int score);
// Keeps the best candidates in the unit, at most three and none with half the best score or less. False without any.
bool KeepBestCandidates(std::vector<OnedPattern>& candidates, OnedUnit& unit);

// Positions by width, widest first; equal widths keep their order.
void SortElementWidths(const int* widths, int count, int* order);
// The same for bars (even positions) and spaces (odd ones) apart, bars first.
void ClusterElementWidths(const int* widths, int evenCount, int oddCount, int* order);

// Which elements of a six-element character can be its widest bar, narrowest bar, widest space and narrowest space:
// four groups of -1 (any), 0 (two elements tie) or 1, and the two elements. Tells whether the measured order
// contradicts that. With small modules an order of nearly equal widths isn't held against the character.
bool CheckStopPosition(const int* rankRow, const int* order, const int* modules, bool isSmallModule);

}  // namespace orvane::lvx
