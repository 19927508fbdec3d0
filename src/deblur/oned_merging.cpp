#include "deblur/oned_debluring.h"

namespace orvane::lvx {

float OneD_Debluring::EstimateModuleWidth(const std::vector<OneDDeblurElement>& /*elements*/, float /*low*/,
                                          float /*high*/) {
    return -1;
}

}  // namespace orvane::lvx
