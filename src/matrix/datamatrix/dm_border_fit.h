#pragma once

#include "platform/base/ovref.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

// The module grid of a DataMatrix symbol in the image, and the share of its border modules that look as they should:
// about a half for a grid of the wrong size.
struct DataMatrixGridFit {
    OVRef<OVMatrix> transform;
    float score = 0;
};

// Starts from a rough transform and follows the outer border of the dark modules along each side, in parts of a pixel.
// The image is grey, or binary with ink as 255.
DataMatrixGridFit FitGridToBorders(const OVMatrix& image, bool isInkBright, int columns, int rows,
                                   OVRef<OVMatrix> transform);

}  // namespace orvane::lvx
