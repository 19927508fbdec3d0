/*
 * Resets the result on each call and reads none of the images.
 */
#include "decode/maxicode_reader.h"

namespace orvane::lvx {

void MaxiCodeReader::decode(OVRef<matrixcore::Result>& out, OVRef<OVMatrix>, OVRef<OVMatrix>, OVRef<OVMatrix>&) {
    out.Reset();
}

}  // namespace orvane::lvx
