#pragma once

#include <cstdint>
#include <cstdlib>
#include <type_traits>

#include "platform/base/ovpoint.h"

namespace orvane::lvx {

// Pixels of a straight line, one for each step of its longer axis. `visit` gets their coordinates and may answer false
// to end the walk. The last pixel is left out unless it is asked for.
template <class Visit>
void WalkPixels(OVPoint_<int> from, const OVPoint_<int>& to, bool withEnd, Visit visit) {
    const int axis = std::abs(int64_t{to.y} - from.y) > std::abs(int64_t{to.x} - from.x) ? 1 : 0, other = 1 - axis;
    const int64_t length = std::abs(int64_t{to[axis]} - from[axis]);
    const int64_t sideways = std::abs(int64_t{to[other]} - from[other]);
    const int forward = to[axis] > from[axis] ? 1 : -1, aside = to[other] > from[other] ? 1 : -1;
    int64_t error = -(length + 1) / 2;
    for (int64_t i = 0; i < length + withEnd; ++i) {
        if constexpr (std::is_same_v<decltype(visit(0, 0)), bool>) {
            if (!visit(from.x, from.y)) return;
        } else {
            visit(from.x, from.y);
        }
        error += sideways;
        if (error > 0) {
            from[other] += aside;
            error -= length;
        }
        from[axis] += forward;
    }
}

}  // namespace orvane::lvx
