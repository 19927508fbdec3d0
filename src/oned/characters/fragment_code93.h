#pragma once

namespace orvane::lvx {

// The Code 93 character, 0 to 46, with exactly these six module counts; -1 for none.
int Code93PatternIndex(const int* modules);

}  // namespace orvane::lvx
