/*
 * Clears the result and leaves the module samples as they were.
 */
#include "decode/pdf417_reader.h"

namespace orvane::lvx {

void PDF417Reader::decode(OVRef<matrixcore::Result>& out, OVRef<OVMatrix>, OVRef<OVMatrix>, OVRef<OVMatrix>&) {
    out.Reset();
}

}  // namespace orvane::lvx
