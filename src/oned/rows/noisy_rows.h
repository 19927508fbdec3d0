#pragma once

namespace orvane::lvx {

// Weighted sums over windows of 2 * radius + 1 values: weight 1 in the centre, `edgeWeight` at the ends (negative =
// 0.5). Positions outside are mirrored; the sums aren't divided by the weights.
void SmoothCountProfile(const int* input, int* output, int count, int radius, float edgeWeight);

}  // namespace orvane::lvx
