#pragma once

#include <vector>

#include "decode/readers/reader.h"

namespace orvane::lvx {

// Owns a reader for each matrix format of the hints and answers with the first result.
class MultiFormatReader : public Reader {
public:
    MultiFormatReader(LVX_CodeArea* codeArea, OVContourImg* decodeContext, DecodeHints* hints);
    void decode(OVRef<matrixcore::Result>& out, OVRef<OVMatrix> binaryImage, OVRef<OVMatrix> grayImage,
                OVRef<OVMatrix>& moduleSamples) override;

private:
    std::vector<OVRef<Reader>> readers;
};

// Debug picture of a sampled symbol, when the log wants pictures. The name may hold a %d for the index.
void LogSampledModules(const OVRef<matrixcore::BitMatrix>& modules, const char* nameFormat, int index = 0);

}  // namespace orvane::lvx
