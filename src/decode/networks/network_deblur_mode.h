#pragma once

#include <cstdint>
#include <vector>

#include "decode/modes/deblur_modes_step.h"
#include "pipeline/code_area.h"
#include "platform/base/ovref.h"
#include "platform/imaging/contour_image.h"

namespace orvane::lvx {

// The sequence models that may read a zone, with the best confidences that its formats reached so far.
struct SequenceModels {
    std::vector<FormatDecodeStat> records;  // one a model, in the order of the settings
    uint64_t formats = 0;                   // of all of them
    bool hasStatistics = false;             // the records were filled by the units of another mode
};

SequenceModels CollectSequenceModels(const DW_DeblurModes& wrapper, uint64_t formats);
void RaiseModelConfidences(SequenceModels& models, const std::vector<FormatDecodeStat>& statistics);

// Reads a linear zone with the models. True when a result was handed back, which ends the loop.
bool RunNetworkDeblurMode(DW_DeblurModes& wrapper, DP_DeblurModes& processor, const OVRef<OVContourImg>& contourImage,
                          const LinearRelay& relay, uint64_t formats, SequenceModels& models);

}  // namespace orvane::lvx
