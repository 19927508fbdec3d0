/*
 * Reads a DotCode symbol from a binary picture, with one private step that samples and decodes for
 * whichever sampler it gets.
 */
#pragma once

#include "decode/readers/reader.h"

namespace orvane::lvx {

class DotCodeSmapler;

class DotCodeReader : public Reader {
public:
    void decode(OVRef<matrixcore::Result>& out, OVRef<OVMatrix> binaryImage, OVRef<OVMatrix> grayImage,
                OVRef<OVMatrix>& moduleSamples) override;

private:
    OVRef<matrixcore::Result> ReadSymbol(DotCodeSmapler& sampler, OVRef<OVMatrix>& moduleSamples) const;
};

}  // namespace orvane::lvx
