#include "pipeline/region_comparison.h"

namespace orvane::lvx {

int CompareRegionsOfOnePlace(const OVRegionObject& first, const OVRegionObject& second) {
    const bool isFirstSmaller = first.GetArea() <= second.GetArea();
    const OVRegionObject& smaller = isFirstSmaller ? first : second;
    const OVRegionObject& larger = isFirstSmaller ? second : first;
    if (larger.CalcPointPositionRelation(smaller.GetCentralPoint(), 1) != QPR_INSIDE) return 0;
    return first.GetRegionConfidence() > second.GetRegionConfidence() ? 1 : 2;
}

}  // namespace orvane::lvx
