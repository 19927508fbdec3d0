/*
 * Answers each deblur request with an empty result, whatever the modes.
 */
#include "decode/linear_deblur_unit.h"

namespace orvane::lvx {

OVRef<matrixcore::Result> DeblurDecode(MultiThreadUnit&, LVX_CodeArea&, const DeblurModeSetting&, DW_DeblurModes&) {
    return {};
}

}  // namespace orvane::lvx
