/*
 * Maps an integer point through a transform in floating point and cuts the result back to
 * integers.
 */
#include "decode/decode_stage_helpers.h"

#include "pipeline/geometry_helpers.h"
#include "platform/base/mathutils.h"

namespace orvane::lvx {

void PerspectiveTransformPoint(const OVPoint_<int>& source, OVPoint_<int>& target, const OVMatrix* transform) {
    // Starting from the target's own value keeps it when nothing is mapped.
    OVPoint_<float> mapped(static_cast<float>(target.x), static_cast<float>(target.y));
    TransformPointF({static_cast<float>(source.x), static_cast<float>(source.y)}, mapped, transform);
    target = {MathUtils::truncate(mapped.x), MathUtils::truncate(mapped.y)};
}

}  // namespace orvane::lvx
