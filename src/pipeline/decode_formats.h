#pragma once

#include <cstdint>
#include <vector>

#include "pipeline/code_area.h"
#include "pipeline/format_groups.h"
#include "platform/base/ovref.h"
#include "platform/imaging/ov_matrix.h"
#include "settings/settings_forward.h"

namespace orvane::lvx {

// The formats that the zone may be decoded as, of those requested: by its format groups, less the formats whose
// specification rules out its angle or size. False when none is left.
bool SelectDecodeFormats(const OVRef<LVX_CodeArea>& codeArea,
                         const std::vector<LVX_BarcodeFormatSpecification*>& specifications, uint64_t* formats,
                         uint64_t requested);

// Public formats of the one group that stands for the container; 0 when there is none.
uint64_t ContainerToPublicFormat(const BarcodeFormatContainer& container);

// 1 when every sampled pixel of the zone's bounding box is 0 or 255.
int IsCodeAreaImageBinary(const OVRef<OVMatrix>& image, const OVRef<LVX_CodeArea>& codeArea);

}  // namespace orvane::lvx
