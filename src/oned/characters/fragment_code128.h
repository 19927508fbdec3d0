#pragma once

namespace orvane::lvx {

// The Code 128 character, 0 to 102, with exactly these six module counts; -1 for none, as for start and stop.
int Code128PatternIndex(const int* modules);

}  // namespace orvane::lvx
