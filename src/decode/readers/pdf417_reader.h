/*
 * Puts PDF417 decoding behind the Reader interface; callers set codeArea and hints before decode.
 */
#pragma once

#include "decode/readers/reader.h"

namespace orvane::lvx {

class PDF417Reader : public Reader {
public:
    void decode(OVRef<matrixcore::Result>& out, OVRef<OVMatrix> binaryImage, OVRef<OVMatrix> grayImage,
                OVRef<OVMatrix>& moduleSamples) override;
};

}  // namespace orvane::lvx
