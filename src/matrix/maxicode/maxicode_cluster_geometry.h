#pragma once

#include "matrix/maxicode/maxicode_clusters.h"
#include "platform/base/ovref.h"

namespace orvane::lvx {

// Whether the symbol can be sampled without taking out a perspective.
bool IsRegularClusterHexagon(const MaxiCodeOrientation& orientation);

// Image to a square of that side, in which the clusters lie as they should.
OVRef<OVMatrix> GetClusterRectifyingTransform(const MaxiCodeOrientation& orientation, int side);

// Pixels from module column to column (x) and from row to row (y), in an upright symbol.
OVPoint_<float> EstimateModulePitch(const MaxiCodeOrientation& orientation);

}  // namespace orvane::lvx
