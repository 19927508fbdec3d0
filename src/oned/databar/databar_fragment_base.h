#pragma once

#include <cstdint>

#include "oned/characters/fragment_decoder.h"
#include "settings/settings_forward.h"

namespace orvane::lvx {

// The instance that reads a GS1 DataBar format; null for every other one.
const LVXIFragmentDecoder* SelectDataBarFragmentDecoder(uint64_t format);

const LVXDatabarFragmentDecoder& GetDataBarOmnidirectionalFragment();
const LVXDatabarFragmentDecoder& GetDataBarLimitedFragment();
const LVXDatabarFragmentDecoder& GetDataBarExpandedFragment();

// Application identifier before the text, a trade item number, where the settings want it, and none where they don't.
void SetImpliedIdentifier(const LVX_BarcodeFormatSpecification* specification, std::string& text);

// Only the height tells truncated and stacked codes from full ones: their text is known by then, and other settings may
// hold for them.
void TakeFlatFormat(const LVXOnedDecoderBase& decoder, uint64_t flatFormat, SequenceText& text);

// Light bars on a dark ground make a symbol again when they are read upside down, and one in 80 passes its check.
// `first` and `last` are the outermost elements of a row's characters.
bool StandsOnDarkGround(const LVXIFragmentDecoder::Elements& elements, int first, int last, double moduleWidth);

// Makes the unit a character that can be read in one way only.
void SetCharacter(OnedUnit& unit, const int* modules, int elements, int value, int auxValue, int score);

// Takes over a match whose element range is set as a unit of its own; returns its index.
int AddDataBarUnit(LVXOnedDecoderBase& decoder, const OnedPattern& pattern, int kind, int segment);

}  // namespace orvane::lvx
