#pragma once

#include "oned/characters/fragment_decoder.h"

// The one instance of each plain linear code; SelectFragmentDecoder picks by format.
namespace orvane::lvx {

const LVXIFragmentDecoder& GetEanUpcFragment();
const LVXIFragmentDecoder& GetAddOnFragment();
const LVXIFragmentDecoder& GetCode128Fragment();
const LVXIFragmentDecoder& GetCode39Fragment();
const LVXIFragmentDecoder& GetCode93Fragment();
const LVXIFragmentDecoder& GetCodabarFragment();
const LVXIFragmentDecoder& GetTwoOfFiveFragment();
const LVXIFragmentDecoder& GetCode11Fragment();
const LVXIFragmentDecoder& GetMsiFragment();
const LVXIFragmentDecoder& GetTelepenFragment();

}  // namespace orvane::lvx
