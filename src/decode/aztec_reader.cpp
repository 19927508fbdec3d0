#include "decode/aztec_reader.h"

namespace orvane::lvx {

void AztecReader::decode(OVRef<matrixcore::Result>& out, OVRef<OVMatrix>, OVRef<OVMatrix>, OVRef<OVMatrix>&) {
    out.Reset();
}

}  // namespace orvane::lvx
