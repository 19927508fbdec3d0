#pragma once

#include <cstdint>
#include <vector>

#include "deblur/bars/oned_debluring.h"
#include "main/lvx_img_readbarcode/records/result.h"
#include "pipeline/decode_hints.h"
#include "platform/base/ovref.h"

namespace orvane::lvx {

// What a linear deblur engine made of a band.
struct DeblurredWidths {
    std::vector<ModuleCountEntry> entries;
    std::vector<CandidateGroup> groups;
    std::vector<DeblurredElementInfo> elements;
    uint32_t isTwoWidth = 0;  // narrow and wide elements only
    int moduleSize = 0;       // pixels
};

struct DeblurredReading {
    OVRef<matrixcore::Result> result;
    std::vector<int> elementOfWidth;  // element of the band that each decoded width came from
};

// Reads the widths with the linear decoders, in the likeliest of their readings that gives a good result. A format of 0
// leaves the choice to the number of widths; the direction is 1, -1, or 0 for both.
DeblurredReading DecodeDeblurredWidths(const DeblurredWidths& widths, std::vector<FormatDecodeStat>& statistics,
                                       int direction, uint64_t format, const DecodeHints& hints);

}  // namespace orvane::lvx
