/*
 * Maps one exact format to its fragment decoder; both add-on lengths share the add-on family's,
 * and Code 32 and Telepen get null.
 */
#include "oned/scans/scan_decoder.h"

#include "settings/format_families.h"

namespace orvane::lvx {

const LVXIFragmentDecoder* SelectScanFragmentDecoder(uint64_t format) {
    if (format & (BF_CODE_32 | kTelepenFormats)) return nullptr;
    const bool isAddOn = format == BF_TWO_DIGIT_ADD_ON || format == BF_FIVE_DIGIT_ADD_ON;
    return SelectFragmentDecoder(isAddOn ? kAddOnFormats : format);
}

}  // namespace orvane::lvx
