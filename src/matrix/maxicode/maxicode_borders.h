#pragma once

#include "platform/base/ovpoint.h"
#include "platform/base/ovrect.h"
#include "platform/base/ovref.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

struct MaxiCodeBorders {
    bool found = false;
    OVRect_<int> crop;          // of a straight symbol
    OVRef<OVMatrix> transform;  // of a tilted one: image to an image of the same size that the symbol fills
};

// Borders of an upright symbol with its bull's-eye at `centre`, in a grey and a binary image of the same size.
// `pitch`: pixels from module to module, along and across the rows.
MaxiCodeBorders FitMaxiCodeBorders(const OVMatrix& grey, const OVMatrix& binary, const OVPoint_<int>& centre,
                                   const OVPoint_<float>& pitch);

}  // namespace orvane::lvx
