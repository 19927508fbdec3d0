/*
 * Declares the Reader for QR codes, whose decode hands sampled candidates to DecodeCandidate until
 * one gives a result.
 */
#pragma once

#include "decode/readers/reader.h"
#include "main/lvx_img_readbarcode/sampler_result.h"

namespace orvane::lvx {

class QRCodeReader : public Reader {
public:
    void decode(OVRef<matrixcore::Result>& out, OVRef<OVMatrix> binaryImage, OVRef<OVMatrix> grayImage,
                OVRef<OVMatrix>& moduleSamples) override;

private:
    // Returns false and leaves out untouched when the candidate doesn't decode.
    bool DecodeCandidate(OVRef<matrixcore::Result>& out, const LVXSamplerResult& candidate) const;
};

}  // namespace orvane::lvx
