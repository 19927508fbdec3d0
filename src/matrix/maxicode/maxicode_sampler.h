#pragma once

#include "matrix/module_sampler.h"

namespace orvane::lvx {

class MXSampler : public LVXBarocdeModuleSampler {
public:
    using LVXBarocdeModuleSampler::LVXBarocdeModuleSampler;
    // MaxiCode modules lie on no square grid: always empty.
    OVRef<OVMatrix> CreateTransform(Point, Point, Point, Point, int, int) override { return {}; }
};

}  // namespace orvane::lvx
