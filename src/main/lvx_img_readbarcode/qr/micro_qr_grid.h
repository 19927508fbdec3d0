#pragma once

#include "main/lvx_img_readbarcode/qr/grid_fit.h"
#include "platform/base/ovpoint.h"

namespace orvane::lvx {

// Where the modules of a Micro QR code lie in a binary image. Its first corner has the finder pattern.
struct MicroQRGrid {
    int dimension = 0;
    GridCorners corners;
    float match = 0;  // share of the modules that are as they must be, where the known ones match least
};

// Within the corners of a located zone, in any order of rotation.
MicroQRGrid FitMicroQRGrid(const OVMatrix& binary, const OVQuadPoints& zone);

// From the finder pattern outwards; its corners run clockwise. Dimension 0 without timing patterns beside it.
MicroQRGrid GrowMicroQRGrid(const OVMatrix& binary, const OVQuadPoints& finder);

OVQuadPoints GetCornerPixels(const GridCorners& corners);  // the outermost ones of the code

}  // namespace orvane::lvx
