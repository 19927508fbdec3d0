/*
 * Finds the settings for a format by its bits: the first entry in list order that shares one wins,
 * and null entries are passed over.
 */
#include "decode/units/decode_unit.h"

#include "settings/format_specification.h"

namespace orvane::lvx {

const LVX_BarcodeFormatSpecification* FindUnitFormatSpecification(
    uint64_t format, const std::vector<LVX_BarcodeFormatSpecification*>& specifications) {
    for (const LVX_BarcodeFormatSpecification* specification : specifications) {
        if (specification && (specification->GetBarcodeFormatIds() & format)) return specification;
    }
    return nullptr;
}

}  // namespace orvane::lvx
