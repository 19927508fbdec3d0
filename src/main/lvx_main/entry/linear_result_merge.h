#pragma once

#include "platform/base/ovref.h"
#include "platform/imaging/ov_matrix.h"
#include "platform/imaging/sections/section_processor.h"

namespace orvane::lvx {

// Joins pieces of one linear code, and article numbers with their add-ons. The transform maps the results' coordinates
// into the binary image.
void MergeLinearResults(const OVRef<OVMatrix>& binaryImage, const OVRef<OVMatrix>& transform,
                        SectionOutputStruct* output);

}  // namespace orvane::lvx
