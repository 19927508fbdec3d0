#pragma once

#include <vector>

namespace orvane::lvx {

class LVXOnedDecoderBase;

// Lowers the score of a symbol whose modules are a few pixels small, where a wrong character passes most easily. The
// decoder's confidence factor sinks with it.
void AdjustPatternScore(LVXOnedDecoderBase& decoder, int& score, const std::vector<int>& moduleCounts);

}  // namespace orvane::lvx
