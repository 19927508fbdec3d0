#pragma once

#include "oned/characters/fragment_decoder.h"
#include "oned/rows/oned_row_decoder.h"

namespace orvane::lvx {

// What the fragment operations need of a row; the parameter block and the options stay the caller's. No edges.
OnedFragmentContext MakeFragmentContext(LVXOnedRowDecoder& row, const OnedFragmentParams& params,
                                        OnedMatchOptions& options);

// Options for reading the characters of a row by its measured widths.
OnedMatchOptions MakeCharacterOptions(const LVXOnedRowDecoder& row);

}  // namespace orvane::lvx
