#pragma once

#include "pipeline/code_area.h"
#include "platform/base/ovref.h"
#include "platform/imaging/ov_matrix.h"

// The pictures that single deblur modes read a zone from. A step that changes the geometry moves the zone along and is
// appended to the operate matrix. An empty answer: the mode has no picture of this zone.
namespace orvane::lvx {

OVRef<OVMatrix> PrepareDeblurGrayImg(LVX_CodeArea& area, const OVRef<OVMatrix>& image, OVMatrix& operateMatrix);
OVRef<OVMatrix> MorphDeblurImage(const LVX_CodeArea& area, const OVRef<OVMatrix>& image);
OVRef<OVMatrix> SmoothDeblurImage(LVX_CodeArea& area, const OVRef<OVMatrix>& image);
OVRef<OVMatrix> EqualizeDeblurImage(LVX_CodeArea& area, const OVRef<OVMatrix>& image, double& scale,
                                    OVMatrix& operateMatrix);

}  // namespace orvane::lvx
