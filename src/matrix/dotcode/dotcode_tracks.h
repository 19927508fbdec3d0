#pragma once

#include <map>
#include <vector>

namespace orvane::lvx {

// Dots of one grid column that crosses scan lines: place on each line that shows one. A line holds at most every other
// column; its neighbours hold the others. A column without dots has the place -1 on line 0.
using DotTrack = std::map<int, int>;

// Sorts the dots of neighbouring lines into columns, from left to right. `tolerance`: a module, in the unit of the
// places. Empty when they make no checkerboard.
std::vector<DotTrack> GroupDotsIntoTracks(const std::vector<std::vector<int>>& lines, float tolerance);

}  // namespace orvane::lvx
