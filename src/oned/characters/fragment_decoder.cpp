/*
 * Holds the start and stop patterns of the linear formats as element widths in modules, together
 * with defaults that a format's decoder overrides where its rules differ. The defaults accept a
 * sequence by the kinds of its two end units, split a value into a digit and a number set, and let
 * any check characters pass.
 */
#include "oned/characters/fragment_decoder.h"

#include "oned/oned_decoder_base.h"

namespace orvane::lvx {

const int StartPatternTable[14][16] = {
    {1, 1, 1},                             // EAN/UPC guard
    {1, 1, 1},                             // UPC-E
    {1, 1, 1, 1, 4, 1},                    // Code 93
    {2, 1, 1, 4, 1, 2},                    // Code 128 start A
    {2, 1, 1, 2, 1, 4},                    // Code 128 start B
    {2, 1, 1, 2, 3, 2},                    // Code 128 start C
    {1, 1, 1, 1},                          // ITF
    {1, 3, 1, 1, 3, 1, 3, 1, 1},           // Code 39
    {3, 3, 1},                             // Industrial 2 of 5
    {2, 1},                                // MSI
    {1, 1, 3, 3, 1},                       // Code 11
    {3, 1, 1, 1, 1},                       // Matrix 2 of 5
    {1, 1, 2},                             // add-on
    {1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 3, 3},  // Telepen
};
// Elements used in the table row of the same index; the remaining places of that row are zero
// padding, not widths.
const int StartPatternLengths[14] = {3, 3, 6, 6, 6, 6, 4, 9, 3, 2, 5, 5, 3, 12};

// Rows are numbered apart from the start table: Code 128 has three starts but one stop, so ITF is
// row 6 there and row 4 here.
const int StopPatternTable[11][16] = {
    {1, 1, 1},                          // EAN/UPC guard
    {1, 1, 1, 1, 1, 1},                 // UPC-E end guard
    {1, 1, 1, 1, 4, 1, 1},              // Code 93
    {2, 3, 3, 1, 1, 1, 2},              // Code 128
    {3, 1, 1},                          // ITF
    {1, 3, 1, 1, 3, 1, 3, 1, 1},        // Code 39
    {3, 1, 3},                          // Industrial 2 of 5
    {1, 2, 1},                          // MSI
    {1, 1, 3, 3, 1},                    // Code 11
    {3, 1, 1, 1, 1},                    // Matrix 2 of 5
    {3, 3, 1, 1, 1, 1, 1, 1, 1, 1, 1},  // Telepen
};
const int StopPatternLengths[11] = {3, 6, 7, 7, 3, 9, 3, 3, 5, 5, 11};

bool LVXIFragmentDecoder::HasStartAndStop(const LVXOnedDecoderBase* decoder) const {
    const std::vector<int>& sequence = decoder->mUnitSequence;
    // The test for an empty sequence comes first because front and back need an element.
    return !sequence.empty() && (decoder->mUnits[sequence.front()].mKind & OUK_START) != 0 &&
           (decoder->mUnits[sequence.back()].mKind & OUK_STOP) != 0;
}

int LVXIFragmentDecoder::SetCharacterOfValue(OnedPattern& pattern, int, bool, char) const {
    // Value 3 gives '3' and returns 0, value 13 gives '3' and returns 4, so the result keeps the
    // tens that the digit loses.
    pattern.mText[0] = static_cast<uint8_t>('0' + pattern.mSymbolValue % 10);
    return static_cast<uint8_t>(pattern.mSymbolValue / 10 * 4);
}

bool LVXIFragmentDecoder::VerifyCheckCharacters(LVXOnedDecoderBase*, const std::string&, int) const { return true; }

}  // namespace orvane::lvx
