#pragma once

#include "oned/oned_records.h"

namespace orvane::lvx {

class LVXOnedDecoderBase;

constexpr int kSettledEnd = -2;   // state of a row's end: the next character is to be read from it
constexpr int kFinishedEnd = -1;  // nothing more to read there

constexpr int kConfirmedScore = 115;  // of a unit that enough rows agree on

// The record for an end of the sequence where `unit` stands now.
OnedPositionRecord MakeEndRecord(const LVXOnedDecoderBase& decoder, int unit, int direction, int tag, int cycle = -1);

}  // namespace orvane::lvx
