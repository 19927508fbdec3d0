#pragma once

#include "main/lvx_img_readbarcode/qr/finder_refinement.h"
#include "platform/imaging/ov_matrix.h"

namespace matrixcore::qrcode {

struct SearchWindow {
    int top, bottom, left, right;  // bottom and right are not searched
};

// Looks for a finder pattern in the rows of a window; the best one overwrites the slot.
// moduleSize: of the patterns found so far, below 0 when unknown.
void SearchFinderInWindow(const OVMatrix& image, FinderCornerSlot& slot, const SearchWindow& window, float moduleSize);

}  // namespace matrixcore::qrcode
