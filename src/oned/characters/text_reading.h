#pragma once

#include <vector>

#include "oned/oned_records.h"

namespace orvane::lvx {

class LVXOnedDecoderBase;

struct TextReading : SequenceText {
    int meanScore = 0;
    float confidenceFactor = 1;

    // Deblurred lines are certain of their widths, so the weakest character doesn't decide alone.
    int GetBalancedScore() const { return static_cast<int>(0.5f * score + 0.5f * meanScore); }
};

// The text of the decoder's unit sequence with the candidates that the choices name. Others may be tried after it: the
// decoder still reads the format that it did.
bool ReadText(LVXOnedDecoderBase& decoder, const std::vector<int>& choices, int givenScore, TextReading& reading);

// Of the texts tried this one holds, and with it the format that it tells and what its checks are worth.
void AcceptText(LVXOnedDecoderBase& decoder, const TextReading& reading);

}  // namespace orvane::lvx
