#pragma once

#include "deformation/gridfit/grid_point_positions.h"
#include "pipeline/code_area.h"
#include "platform/base/ovref.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

// Draws every cell of a bent code's grid as an upright square, `largestModule` pixels wide at most, in an image without
// the source's enlargement of `scale`. The outer ring of cells is the margin around the code. The zone then lies in the
// new image. False, and nothing changed, for a grid that is too small. A doubtful grid is drawn cell by cell, one whose
// corners are known in blocks where it has many cells.
bool DrawGridUpright(const OVMatrix& source, const GridPointPositionInfo& grid, bool hasCorners, int scale,
                     int largestModule, LVX_CodeArea& codeArea, OVRef<OVMatrix>& outImage);

}  // namespace orvane::lvx
