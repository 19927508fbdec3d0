#pragma once

#include <cstdint>

#include "oned/characters/fragment_decoder.h"

namespace orvane::lvx {

// The instance that reads a GS1 DataBar format; null for every other one.
const LVXIFragmentDecoder* SelectDataBarFragmentDecoder(uint64_t format);

const LVXDatabarFragmentDecoder& GetDataBarOmnidirectionalFragment();
const LVXDatabarFragmentDecoder& GetDataBarLimitedFragment();
const LVXDatabarFragmentDecoder& GetDataBarExpandedFragment();

// Application identifier of a trade item number before the text, where the settings want it.
void AddImpliedIdentifier(const LVXOnedDecoderBase& decoder, std::string& text);

// Makes the unit a character that can be read in one way only.
void SetCharacter(OnedUnit& unit, const int* modules, int elements, int value, int auxValue, int score);

// Takes over a match whose element range is set as a unit of its own; returns its index.
int AddDataBarUnit(LVXOnedDecoderBase& decoder, const OnedPattern& pattern, int kind, int segment);

}  // namespace orvane::lvx
