#include "oned/oned_decoder.h"

namespace orvane::lvx {

void CreateOnedDecoderAndDecode(OVRef<matrixcore::Result>& out, const std::vector<LVX_BarcodeFormatSpecification*>*,
                                LVX_CodeArea*, OVMatrix*, bool, CodeAreaGroupInfo&, LinearRelay&, int, int, unsigned,
                                const unsigned[2], DecodeHints*) {
    out.Reset();
}

}  // namespace orvane::lvx
