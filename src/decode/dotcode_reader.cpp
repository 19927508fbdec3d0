/*
 * Clears the result whatever the images hold, so callers get none.
 */
#include "decode/dotcode_reader.h"

namespace orvane::lvx {

void DotCodeReader::decode(OVRef<matrixcore::Result>& out, OVRef<OVMatrix>, OVRef<OVMatrix>, OVRef<OVMatrix>&) {
    out.Reset();
}

}  // namespace orvane::lvx
