#pragma once

#include <array>

#include "platform/base/ovpoint.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

// Draws cells of an image from another one, nearest pixel by nearest pixel. Pixels whose place lies outside the source
// keep their value.
class CellWarp {
public:
    CellWarp(const OVMatrix& source, OVMatrix& target, const OVMatrix& sourceToTarget);
    bool IsRegular() const { return mIsRegular; }     // else nothing is drawn
    void FillRow(int y, int firstX, int endX) const;  // inside the target

private:
    const OVMatrix& mSource;
    OVMatrix& mTarget;
    std::array<double, 9> mToSource{};
    bool mIsRegular;
};

// Fills x0 <= x < x1 and y0 <= y < y1 as far as they lie in the target; false for a degenerate transform.
bool WarpCellByPerspective(const OVMatrix& source, OVMatrix& target, const OVMatrix& sourceToTarget, int x0, int y0,
                           int x1, int y1);

// A cell's place among the cells that tile an image: cells at a border are drawn up to it.
struct CellBorders {
    bool left = false, top = false, right = false, bottom = false;
};
// Fills a quad, its vertices clockwise from the top left in the target; false as above.
bool WarpQuadCellByPerspective(const OVMatrix& source, OVMatrix& target, const OVMatrix& sourceToTarget,
                               const OVQuadPoints& cell, const CellBorders& borders);

}  // namespace orvane::lvx
