/*
 * Gives an empty result for any zone, without using its arguments.
 */
#include "decode/pdf417_deblur_unit.h"

namespace orvane::lvx {

OVRef<matrixcore::Result> DecodePDF417ByDeblur(MultiThreadUnit&, LVX_CodeArea&) { return {}; }

}  // namespace orvane::lvx
