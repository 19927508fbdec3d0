#pragma once

#include "oned/oned_records.h"

namespace orvane::lvx {

class LVXOnedDecoderBase;

// States of a row's end; others are the unit found there.
constexpr int kUnreadEnd = -2;    // the next character is still to be read from it
constexpr int kFinishedEnd = -1;  // nothing more to read there

constexpr int kConfirmedScore = 115;  // of a unit that enough rows agree on

// The record for an end of the sequence where `unit` stands now.
OnedPositionRecord MakeEndRecord(const LVXOnedDecoderBase& decoder, int unit, int direction, int tag, int cycle = -1);

}  // namespace orvane::lvx
