#pragma once

#include <vector>

#include "dpm/standardizer_helpers.h"
#include "platform/imaging/ov_matrix.h"

// Moves lines between modules to where they belong. Axis 0 means lines of constant x, axis 1 of constant y; they cross
// the code from side to side.
namespace orvane::lvx {

// The most even line with the least difference between its sides, up to `radius` pixels away.
int RefineLinePosition(const OVMatrix& image, int position, int axis, const PointsExtent& code, int radius,
                       float sideWeight);

// Moves lines with little contrast between their sides, or all, where a better place fits the others' distances. False
// when every line was good as it stood. `comparesMiddles`: the lines may lie in the middle of the modules.
bool RefineLineSet(const OVMatrix& image, std::vector<int>& positions, int axis, const PointsExtent& code, int dotSize,
                   bool comparesMiddles);

// Two lines of constant position around a column or row of modules.
struct StripCandidate {
    int leading, trailing;
    bool isTwoEdged;
    int Middle() const { return (leading + trailing) / 2; }
};

// Where the strips' middles are the true borders, strips between these take their place.
void RefineStripCandidateList(const OVMatrix& image, std::vector<StripCandidate>& strips, int axis,
                              const PointsExtent& code, int dotSize);

}  // namespace orvane::lvx
