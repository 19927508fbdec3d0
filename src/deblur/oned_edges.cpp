#include "deblur/oned_debluring.h"

namespace orvane::lvx {

int OneD_Debluring::BuildElementsFromEdges(double& /*moduleWidth*/) { return 2; }

void OneD_Debluring::FindElementExtremum(OneDDeblurElement& /*element*/, bool /*isBar*/) const {}

void OneD_Debluring::FindAllElementExtrema(std::vector<OneDDeblurElement>& /*elements*/) const {}

}  // namespace orvane::lvx
