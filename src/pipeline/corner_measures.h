#pragma once

#include <algorithm>

#include "main/lvx_img_readbarcode/records/result_point.h"
#include "platform/base/mathutils.h"
#include "platform/base/ovpoint.h"
#include "platform/base/ovquad.h"

// What many steps ask of the corners of a zone or a symbol.
namespace orvane::lvx {

// From the smallest to the largest coordinate of some points, at least one.
template <class T>
struct PointBounds {
    template <class Points>
    explicit PointBounds(const Points& points)
        : left(points[0].x), top(points[0].y), right(points[0].x), bottom(points[0].y) {
        for (const OVPoint_<T>& point : points) {
            left = std::min(left, point.x);
            top = std::min(top, point.y);
            right = std::max(right, point.x);
            bottom = std::max(bottom, point.y);
        }
    }
    T Width() const { return right - left; }
    T Height() const { return bottom - top; }

    T left, top, right, bottom;
};

// Of an edge and the one opposite.
inline float MeanLength(const OVQuadEdges& edges, int edge) {
    return (edges[edge].GetRealLength() + edges[(edge + 2) % 4].GetRealLength()) / 2;
}

// The pixel that holds the point.
inline OVPoint_<int> ToPixel(const matrixcore::ResultPoint& point) {
    return {MathUtils::truncate(point.getX()), MathUtils::truncate(point.getY())};
}

}  // namespace orvane::lvx
