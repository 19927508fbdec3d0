#include "oned/element_structure.h"

#include "oned/oned_decoder_base.h"

namespace orvane::lvx {
namespace {

struct ElementPeriod {
    int period, offset;
};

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
    if (structure.period == 0 || row.mStartUnit < 0 || row.mStopUnit < 0) return false;
    const std::vector<OnedUnit>& units = row.mDecoder->mUnits;
    const int span = units[row.mStopUnit].mLastElement - units[row.mStartUnit].mFirstElement;
    return (span + structure.offset) % structure.period == 0;
}

}  // namespace orvane::lvx
