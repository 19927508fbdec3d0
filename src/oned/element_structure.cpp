/*
 * Judges by element counts alone whether a row's start and stop unit fit together, and how many
 * characters lie between them. One table tells after how many elements the structure repeats, the
 * other how many a character takes. A row without a start or stop unit fails both checks.
 */
#include "oned/element_structure.h"

#include "oned/oned_decoder_base.h"

namespace orvane::lvx {
namespace {

struct ElementPeriod {
    int period, offset;
};

// The offset makes up for what the last character lacks to a full period. Code 39 takes nine
// elements and a gap per character: start, two characters and stop span 38, and 38 + 2 is a
// multiple of 10.
ElementPeriod PeriodOf(uint64_t format) {
    switch (format) {
        case BF_EAN_13:
        case BF_UPC_A:
            return {59, 1};
        case BF_EAN_8:
            return {43, 1};
        case BF_UPC_E:
            return {33, 1};
        case BF_CODE_39:
        case BF_CODE_39_EXTENDED:
            return {10, 2};
        case BF_CODE_128:
        case BF_CODE_93:
            return {6, 0};
        default:
            return {0, 0};
    }
}

}  // namespace

bool HasFixedStructure(uint64_t format) { return PeriodOf(format).period != 0; }

bool HoldsWholeCharacters(const LVXOnedRowDecoder& row) {
    const ElementPeriod structure = PeriodOf(row.mDecoder->mBarcodeFormat);
    // Must precede the modulo, as formats that aren't listed have period 0.
    if (!HasFixedStructure(row.mDecoder->mBarcodeFormat) || row.mStartUnit < 0 || row.mStopUnit < 0) return false;
    const OnedUnits& units = row.mDecoder->mUnits;
    const int span = units[row.mStopUnit].mLastElement - units[row.mStartUnit].mFirstElement;
    return (span + structure.offset) % structure.period == 0;
}

int CountCharacterElements(uint64_t format) {
    if (format == kAddOnFormats || (format & kEanUpcFormats)) return 4;
    switch (format) {
        case BF_CODE_39:
        case BF_ITF:
        case BF_INDUSTRIAL_25:
            return 10;
        case BF_CODE_128:
        case BF_CODE_93:
        case BF_CODE_11:
        case BF_MATRIX_25:
            return 6;
        case BF_CODABAR:
        case BF_MSI_CODE:
            return 8;
        case BF_GS1_DATABAR_LIMITED:
            return 14;
        default:
            return -1;
    }
}

int CountCharacters(const LVXOnedRowDecoder& row) {
    const int elements = CountCharacterElements(row.mDecoder->mBarcodeFormat);
    if (elements <= 0 || row.mStartUnit < 0 || row.mStopUnit < 0) return 0;
    const OnedUnits& units = row.mDecoder->mUnits;
    // Counts the elements strictly between: a start ending at 5 and a stop beginning at 24 leave
    // 18, three characters of Code 128.
    const int between = units[row.mStopUnit].mFirstElement - units[row.mStartUnit].mLastElement - 1;
    return between > 0 && between % elements == 0 ? between / elements : 0;
}

}  // namespace orvane::lvx
