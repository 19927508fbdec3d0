#pragma once

#include "pipeline/localization_section_records.h"
#include "platform/imaging/sections/section_processor.h"

namespace orvane::lvx {

// Tries the task's deblur models on zones that nothing has read; without models there is nothing to try.
void DecodeLocatedZonesByNetwork(OVSectionProcessorBase& processor, LVX_CodeAreaDecoder& decoder,
                                 SectionOutputStruct* output);

}  // namespace orvane::lvx
