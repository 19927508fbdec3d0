/*
 * Reports zero hypotheses whatever extrema come in, and leaves both vectors untouched.
 */
#include "deblur/oned_debluring.h"

namespace orvane::lvx {

int OneD_Debluring::FindEanUpcHypotheses(std::vector<OneDDeblurElement>& /*extrema*/,
                                         std::vector<EanUpcHypothesis>& /*hypotheses*/) {
    return 0;
}

}  // namespace orvane::lvx
