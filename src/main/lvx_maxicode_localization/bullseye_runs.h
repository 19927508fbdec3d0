#pragma once

#include <vector>

#include "platform/base/ovpoint.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

// Widths of what a line from the middle of a bull's-eye crosses: light runs positive, dark ones negative.
struct BullseyeRuns {
    std::vector<int> runs;
    int length = 1;  // pixels walked
};

// To the outer side of the third dark ring. `direction` is one pixel along a row or a column; dark runs of up to
// `specks` pixels don't count as rings.
BullseyeRuns WalkFromBullseye(const OVMatrix& binary, const OVPoint_<int>& centre, const OVPoint_<int>& direction,
                              float specks = 0);

// How much the point looks like the middle of a bull's-eye, 0 to 100. `radius` stays when it looks like none.
int ScoreBullseyeCandidate(const OVMatrix& binary, const OVPoint_<int>& centre, float& radius);

}  // namespace orvane::lvx
