#pragma once

#include <algorithm>

#include "platform/base/ovpoint.h"

namespace orvane {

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

}  // namespace orvane
