#pragma once

namespace orvane::lvx {

// 1 plus the values on both sides of `position`, without a break, that lie above the level (`above`) or below it.
int RunLengthAround(int position, bool above, float level, const double* values, int count);

}  // namespace orvane::lvx
