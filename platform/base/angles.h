/*
 * Turns degrees into radians, also in constant expressions: 180 gives pi.
 */
#pragma once

#include <numbers>

namespace orvane {

constexpr double ToRadians(double degrees) { return degrees * std::numbers::pi / 180; }

}  // namespace orvane
