#include "deblur/oned_debluring.h"

namespace orvane::lvx {

void OneD_Debluring::RefineElements(std::vector<EanUpcHypothesis>& hypotheses) { hypotheses.clear(); }

}  // namespace orvane::lvx
