#include "main/lvx_main/entry/quad_overlap.h"

#include <cstdint>

namespace orvane::lvx {
namespace {

int64_t CalcSize(const OV_Quad& quad) {
    const OVQuadPoints& p = quad.GetVertices();
    return static_cast<int64_t>(p[1].DistanceTo(p[2]) * p[0].DistanceTo(p[1]));
}

}  // namespace

OVPoint_<int> CalcMeanVertex(const OV_Quad& quad) {
    int64_t x = 0, y = 0;
    for (const OVPoint_<int>& vertex : quad.GetVertices()) {
        x += vertex.x;
        y += vertex.y;
    }
    return {static_cast<int>(x / 4), static_cast<int>(y / 4)};
}

bool DoQuadsOverlap(const OV_Quad& first, const OV_Quad& second) {
    const bool isFirstSmaller = CalcSize(first) < CalcSize(second);
    const OV_Quad& smaller = isFirstSmaller ? first : second;
    const OV_Quad& larger = isFirstSmaller ? second : first;
    for (const OVPoint_<int>& vertex : smaller.GetVertices()) {
        if (larger.CalcPointPositionRelation(vertex, 1) != QPR_OUTSIDE) continue;
        return larger.CalcPointPositionRelation(CalcMeanVertex(smaller), 1) == QPR_INSIDE;
    }
    return true;
}

}  // namespace orvane::lvx
