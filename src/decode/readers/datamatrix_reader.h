#pragma once

#include <vector>

#include "decode/readers/reader.h"
#include "main/lvx_img_readbarcode/records/decoder_result.h"
#include "main/lvx_img_readbarcode/sampler_result.h"
#include "matrix/datamatrix/dm_sampler.h"
#include "matrix/datamatrix/dm_sizes.h"

namespace orvane::lvx {

class DataMatrixReader : public Reader {
public:
    void decode(OVRef<matrixcore::Result>& out, OVRef<OVMatrix> binaryImage, OVRef<OVMatrix> grayImage,
                OVRef<OVMatrix>& moduleSamples) override;

private:
    // What one pass has found; both come from the same symbol.
    struct Reading {
        OVRef<LVXSamplerResult> sampled;
        OVRef<matrixcore::DecoderResult> decoded;
    };
    struct Images {
        OVRef<OVMatrix> binary, grey;
        OVRef<OVMatrix>& moduleSamples;
    };

    // A pass reads either ECC 200 or the older symbols.
    bool ReadOnePass(const Images& images, Reading& reading);
    OVRef<matrixcore::DecoderResult> DecodeModules(const LVXSamplerResult& sampled) const;
    bool SampleAndDecode(const DMSampler& sampler, const Images& images, Reading& reading);
    bool ReadByRegions(DMSampler& sampler, Reading& reading);
    OVRef<matrixcore::Result> MakeResult(const Reading& reading) const;

    // The other ways to sample the symbol, one after the other, until one decodes.
    bool RetryDataMatrixSampling(const Images& images, Reading& reading);
    bool SampleAgain(DMSampler& sampler, const Images& images, Reading& reading);
    bool SampleAlongTracedLines(const DMSampler& sampler, Reading& reading);

    bool IsStopped() const { return hints && hints->skip; }
    void NoteTriedSize(const LVXSamplerResult& sampled);

    bool readsEcc000To140 = false;
    std::vector<DataMatrixGridSize> triedSizes;  // that were sampled and didn't decode
};

}  // namespace orvane::lvx
