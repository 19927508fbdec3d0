#pragma once

#include <vector>

#include "deblur/bars/oned_debluring.h"
#include "main/lvx_img_readbarcode/records/result.h"
#include "pipeline/decode_hints.h"
#include "platform/base/ovref.h"
#include "settings/format_families.h"

namespace orvane::lvx {

constexpr uint64_t kDeblurredTwoWidthFormats = kCode39Formats | BF_CODABAR | BF_ITF | BF_INDUSTRIAL_25;

struct DeblurredReading {
    OVRef<matrixcore::Result> result;
    std::vector<int> elementOfWidth;  // element of the band that each decoded width came from
};

// Reads the widths with the linear decoders, in the likeliest of their readings that gives a good result. Without a
// format the number of widths chooses some, without a direction both are tried.
DeblurredReading DecodeDeblurredWidths(const DeblurredWidths& widths, std::vector<FormatDecodeStat>& statistics,
                                       const DecodeHints& hints);

}  // namespace orvane::lvx
