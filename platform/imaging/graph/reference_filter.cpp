#include "platform/imaging/graph/reference_filter.h"

#include "platform/imaging/regions/region_object.h"

namespace orvane {

bool OVReferenceFilter::Check(OVRegionObject* region) const {
    const auto condition = mConditions.find(region->GetRegionType());
    return condition == mConditions.end() || !condition->second || condition->second->Check(region);
}

}  // namespace orvane
