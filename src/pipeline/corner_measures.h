#pragma once

#include "main/lvx_img_readbarcode/records/result_point.h"
#include "platform/base/mathutils.h"
#include "platform/base/ovpoint.h"
#include "platform/base/ovquad.h"
#include "platform/base/point_bounds.h"

// What many steps ask of the corners of a zone or a symbol.
namespace orvane::lvx {

// Of an edge and the one opposite.
inline float MeanLength(const OVQuadEdges& edges, int edge) {
    return (edges[edge].GetRealLength() + edges[(edge + 2) % 4].GetRealLength()) / 2;
}

// The pixel that holds the point.
inline OVPoint_<int> ToPixel(const matrixcore::ResultPoint& point) {
    return {MathUtils::truncate(point.getX()), MathUtils::truncate(point.getY())};
}

}  // namespace orvane::lvx
