/*
 * Reads a MaxiCode symbol from the binary and the gray picture, and keeps apart the step that
 * turns decoded data and sampled geometry into a result with a confidence.
 */
#pragma once

#include "decode/readers/reader.h"
#include "main/lvx_img_readbarcode/records/decoder_result.h"
#include "main/lvx_img_readbarcode/sampler_result.h"

namespace orvane::lvx {

class MaxiCodeReader : public Reader {
public:
    void decode(OVRef<matrixcore::Result>& out, OVRef<OVMatrix> binaryImage, OVRef<OVMatrix> grayImage,
                OVRef<OVMatrix>& moduleSamples) override;

private:
    OVRef<matrixcore::Result> MakeResult(const matrixcore::DecoderResult& decoded, const LVXSamplerResult& symbol,
                                         bool isMirrored) const;
};

}  // namespace orvane::lvx
