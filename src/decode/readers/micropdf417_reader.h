/*
 * Reads MicroPDF417 symbols from the binary picture: a private step collects every decoded symbol,
 * and the public one returns the first.
 */
#pragma once

#include <vector>

#include "decode/readers/reader.h"

namespace orvane::lvx {

class MicroPDF417Reader : public Reader {
public:
    void decode(OVRef<matrixcore::Result>& out, OVRef<OVMatrix> binaryImage, OVRef<OVMatrix> grayImage,
                OVRef<OVMatrix>& moduleSamples) override;

private:
    std::vector<OVRef<matrixcore::Result>> DecodeAll(const OVRef<OVMatrix>& binaryImage) const;
};

}  // namespace orvane::lvx
