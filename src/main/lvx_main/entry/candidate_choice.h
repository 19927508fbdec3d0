#pragma once

#include <vector>

#include "pipeline/code_area_info.h"
#include "pipeline/format_groups.h"
#include "platform/base/ovref.h"

namespace orvane::lvx {

// The one of a zone's results that the decoding section goes on with; empty without any. An article number and its
// add-on become one result. Changes the list and its objects.
OVRef<LVXDecodeResultAndTransformMat> ChooseCandidateResult(
    std::vector<OVRef<LVXDecodeResultAndTransformMat>>& candidates, const BarcodeFormatContainer& zoneFormats);

}  // namespace orvane::lvx
