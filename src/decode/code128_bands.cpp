/*
 * Gives an empty result for every input and touches none of its arguments.
 */
#include "decode/code128_bands.h"

namespace orvane::lvx {

OVRef<matrixcore::Result> DeblurOnedAcrossRows(const std::vector<OVRef<OneD_Debluring>>&, OneD_Debluring&, int,
                                               DecodeHints&, int) {
    return {};
}

}  // namespace orvane::lvx
