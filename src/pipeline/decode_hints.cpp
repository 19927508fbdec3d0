#include "pipeline/decode_hints.h"

namespace orvane::lvx {

bool IsTimeUp(const OVContourImg* contourImage) {
    return contourImage && contourImage->GetTimeoutChecker().IsNeedExiting();
}

bool IsTimeUp(const DecodeHints* hints) { return hints && IsTimeUp(hints->contourImage.get()); }

}  // namespace orvane::lvx
