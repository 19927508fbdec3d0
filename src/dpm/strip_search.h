#pragma once

#include <vector>

#include "dpm/dpm_records.h"

namespace orvane::lvx {

// Finds the columns (axis 0) or rows (axis 1) of modules from the code's grey projection, with `image` to place their
// borders by. `isFiltered`: the image is the binary one, possibly thinned.
std::vector<ModuleStrip> SearchModuleStripCandidates(const DPMDecodeContext& context,
                                                     const std::vector<double>& profile, int axis,
                                                     const OVMatrix& image, bool isFiltered);

}  // namespace orvane::lvx
