/*
 * Copies PDF417 decode information and moves its points, codeword width and read positions through
 * a perspective transform, leaving the original as it was.
 */
#include "decode/readers/decode_info_mapping.h"

#include "pipeline/decode_stage_helpers.h"
#include "pipeline/geometry_helpers.h"

namespace orvane::lvx {

OVRef<matrixcore::PDF417DecodeInfo> MapDecodeInfo(const matrixcore::PDF417DecodeInfo& info, const OVMatrix& transform) {
    const auto mapped = MakeOVRefOfObject<matrixcore::PDF417DecodeInfo>(info);
    for (OVPoint_<int>& point : mapped->points) {
        const OVPoint_<int> source = point;
        // A point with a negative x is kept unchanged.
        if (source.x >= 0) PerspectiveTransformPoint(source, point, &transform);
    }
    if (mapped->codewordWidth > 0) mapped->codewordWidth *= GetTransformScale(&transform);
    if (!info.readPositions) return mapped;

    // The copy above still shares this object with the original, so it needs a copy of its own
    // before its cells change.
    mapped->readPositions = MakeOVRefOfObject<matrixcore::ReadPositions>(*info.readPositions);
    for (auto& positionsByValue : mapped->readPositions->cells) {
        for (auto& positions : positionsByValue) {
            for (auto& [x, row] : positions) {
                // A separate target keeps x and row intact until both are mapped.
                OVPoint_<int> target;
                PerspectiveTransformPoint({x, row}, target, &transform);
                x = target.x;
                row = target.y;
            }
        }
    }
    return mapped;
}

}  // namespace orvane::lvx
