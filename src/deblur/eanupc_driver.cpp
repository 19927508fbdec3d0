/*
 * Leaves the modules, elements, extrema and hypothesis as the caller passed them, since the method
 * body is empty.
 */
#include "deblur/oned_debluring.h"

namespace orvane::lvx {

void OneD_Debluring::DeblurEanUpc(std::vector<EanUpcModule>& /*modules*/,
                                  std::vector<OneDDeblurElement>& /*refinedElements*/,
                                  std::vector<OneDDeblurElement>& /*extrema*/, EanUpcHypothesis& /*hypothesis*/) {}

}  // namespace orvane::lvx
