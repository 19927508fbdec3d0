#pragma once

#include "matrix/datamatrix/dm_sampler.h"
#include "pipeline/code_area.h"

namespace orvane::lvx {

// Finds the module grid of a DataMatrix symbol from the edges of its code area.
class DMOrthoSampler : public DMSampler {
public:
    using DMSampler::DMSampler;
    OVRef<OVMatrix> CreateTransform(Point topLeft, Point topRight, Point bottomLeft, Point bottomRight, int columns,
                                    int rows) override;  // the points are the outer corners
    // Empty when the symbol can't be found. With a known size, corners that lie half a module further in are kept for
    // the next sampler.
    OVRef<LVXSamplerResult> SupplementLocationInfo(const LVX_CodeArea& codeArea);
};

}  // namespace orvane::lvx
