#include "matrix/datamatrix/ecc000_140.h"

namespace matrixcore::datamatrix {

OVRef<DecoderResult> DecodeDataMatrixEcc000To140(Ecc000To140State&, const OVRef<BitMatrix>&) { return {}; }

}  // namespace matrixcore::datamatrix
