#pragma once

#include <cstdint>
#include <vector>

#include "pipeline/localization_section_records.h"
#include "pipeline/localized_barcode_object.h"
#include "platform/base/ovref.h"
#include "platform/imaging/sections/section_result_unit.h"

namespace orvane::lvx {

class DecodeBarcodeObject;

// Has a located zone read by the next section, one kind of code after another, unless it repeats an earlier one.
// Afterwards the zone links its barcode, if it holds one.
void DecodeLocatedBarcode(LVX_CodeAreaDecoder& decoder, OVRef<LocalizedBarcodeObject> object,
                          OVRef<SectionResultUnitBase>* unit);

// What was located on this page under the given names, null for any. Zones of other parts of the page have coordinates
// of their own and are left out.
std::vector<OVRef<LocalizedBarcodeObject>> GetLocatedBarcodes(const LVX_CodeAreaDecoder& decoder, const char* roi,
                                                              const char* task, const char* unit);
const DecodeBarcodeObject* GetLinkedBarcode(const LocalizedBarcodeObject& object);  // null for a zone that wasn't read

// False when a barcode that was read already covers the area.
bool IsOutsidePublishedBarcodes(const LVX_CodeAreaDecoder& decoder, const LVX_CodeArea& area);

// One attempt at a zone: a group of formats, and what earlier zones on the same place tell.
struct FormatGroupTry {
    uint32_t group = 0;
    bool isDuplicate = false;  // an earlier zone of this group lies here
    bool isOtherImage = true;  // none of them was located on the same binary image
    int cropMargin = -1;
};

// Empty when the zone needn't be read at all.
std::vector<FormatGroupTry> ListFormatGroupTries(const LVX_CodeAreaDecoder& decoder, LocalizedBarcodeObject& object);

// Which groups of a zone earlier zones repeat.
struct ZoneScreening {
    bool isDone = false;  // the zone must not be read again
    uint32_t duplicateGroups = 0, sameImageGroups = 0;
    int cropMargin = -1;
};
ZoneScreening ScreenAgainstLocatedBarcodes(const LVX_CodeAreaDecoder& decoder, const LocalizedBarcodeObject& object);

}  // namespace orvane::lvx
