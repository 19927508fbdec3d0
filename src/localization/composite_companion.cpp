#include "localization/composite_companion.h"

namespace orvane::lvx {

void SearchCompositeCompanionZone(DP_BarcodeLocaterBase&, LVXCodeAreaUnit&, std::vector<OVRef<LVXCodeAreaUnit>>&,
                                  const OVRef<OVMatrix>&) {}

}  // namespace orvane::lvx
