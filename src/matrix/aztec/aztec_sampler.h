#pragma once

#include "matrix/module_sampler.h"

namespace orvane::lvx {

class AztecSampler : public LVXBarocdeModuleSampler {
public:
    AztecSampler(OVRef<OVMatrix> binaryImage, OVRef<OVMatrix> secondImage, DecodeHints* hints);
    OVRef<OVMatrix> CreateTransform(Point topLeft, Point topRight, Point bottomLeft, Point bottomRight, int columns,
                                    int rows) override;
};

}  // namespace orvane::lvx
