#pragma once

#include "matrix/maxicode/maxicode_clusters.h"
#include "platform/base/ovrect.h"
#include "platform/base/ovref.h"

namespace orvane::lvx {

// A MaxiCode symbol on its way to an upright, filled picture: whatever is done to the images is done to everything
// that was measured in them.
struct MaxiCodePicture {
    OVRef<OVMatrix> grey, binary;
    OVRef<OVMatrix> transform;  // of the zone's image to these, 3 x 3
    OVPoint_<int> centre;       // bull's-eye
    MaxiCodeOrientation orientation;
    OVPoint_<float> pitch;  // pixels from module column to column, from row to row

    void Crop(const OVRect_<int>& area);
    bool Warp(const OVMatrix& step, int width, int height);
    bool Rotate(int degrees);
    OVQuadPoints MapToZone(const OVQuadPoints& corners) const;
};

}  // namespace orvane::lvx
