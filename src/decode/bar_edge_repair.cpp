#include "decode/bar_edge_repair.h"

namespace orvane::lvx {

void RepairBarEdges(const OVMatrix&, OVRef<OVMatrix>&, const OVMatrix&, const OVMatrix&, const LVX_CodeArea&,
                    const ThresholdStatistics&) {}

}  // namespace orvane::lvx
