#include "decode/datamatrix_reader.h"

namespace orvane::lvx {

void DataMatrixReader::decode(OVRef<matrixcore::Result>& out, OVRef<OVMatrix>, OVRef<OVMatrix>, OVRef<OVMatrix>&) {
    out.Reset();
}

}  // namespace orvane::lvx
