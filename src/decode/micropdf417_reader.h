/*
 * Declares a reader that is called through the common Reader interface, with decode as its entry.
 */
#pragma once

#include "decode/reader.h"

namespace orvane::lvx {

class MicroPDF417Reader : public Reader {
public:
    void decode(OVRef<matrixcore::Result>& out, OVRef<OVMatrix> binaryImage, OVRef<OVMatrix> grayImage,
                OVRef<OVMatrix>& moduleSamples) override;
};

}  // namespace orvane::lvx
