#include "oned/characters/element_structure.h"

#include "oned/characters/linear_formats.h"
#include "oned/oned_decoder_base.h"
#include "settings/format_families.h"

namespace orvane::lvx {
namespace {

RowStructure StructureOf(uint64_t format) {
    return EntryOf(format == BF_CODE_39_EXTENDED ? uint64_t(BF_CODE_39) : format).wholeRow;
}

}  // namespace

bool HasFixedStructure(uint64_t format) { return StructureOf(format).period != 0; }

bool HoldsWholeCharacters(const LVXOnedRowDecoder& row) {
    const RowStructure structure = StructureOf(row.mDecoder->mBarcodeFormat);
    if (!HasFixedStructure(row.mDecoder->mBarcodeFormat) || row.mStartUnit < 0 || row.mStopUnit < 0) return false;
    const OnedUnits& units = row.mDecoder->mUnits;
    const int span = units[row.mStopUnit].mLastElement - units[row.mStartUnit].mFirstElement;
    return (span + structure.offset) % structure.period == 0;
}

int CountCharacterElements(uint64_t format) {
    return EntryOf(format & kEanUpcFormats ? uint64_t(BF_EAN_13) : format).characterElements;
}

int CountCharacters(const LVXOnedRowDecoder& row) {
    const int elements = CountCharacterElements(row.mDecoder->mBarcodeFormat);
    if (elements <= 0 || row.mStartUnit < 0 || row.mStopUnit < 0) return 0;
    const OnedUnits& units = row.mDecoder->mUnits;
    const int between = units[row.mStopUnit].mFirstElement - units[row.mStartUnit].mLastElement - 1;
    return between > 0 && between % elements == 0 ? between / elements : 0;
}

}  // namespace orvane::lvx
