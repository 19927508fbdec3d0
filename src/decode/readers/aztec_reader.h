/*
 * Declares the Reader for Aztec symbols: decode hands back its result and the module samples
 * through references, and a const helper turns one sampled symbol into a result.
 */
#pragma once

#include "decode/readers/reader.h"
#include "matrix/aztec/aztec_sampler.h"

namespace orvane::lvx {

class AztecReader : public Reader {
public:
    void decode(OVRef<matrixcore::Result>& out, OVRef<OVMatrix> binaryImage, OVRef<OVMatrix> grayImage,
                OVRef<OVMatrix>& moduleSamples) override;

private:
    OVRef<matrixcore::Result> ReadSymbol(const OVRef<AztecSampler>& sampler, OVRef<AztecSamplerResult> symbol,
                                         OVRef<OVMatrix>& moduleSamples) const;
};

}  // namespace orvane::lvx
