/*
 * Finds a format's result name by comparing the whole value with table entries, not bit by bit.
 */
#include "settings/barcode_format.h"

#include "platform/base/barcode_format_names.h"

namespace orvane {

const char* GetBarcodeFormatName(BarcodeFormat value) {
    for (const BarcodeFormatNames& names : kBarcodeFormatNames) {
        if (names.formats == value && names.inResults) return names.inResults;
    }
    return "Unknown";
}

}  // namespace orvane
