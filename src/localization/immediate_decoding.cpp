#include "localization/immediate_decoding.h"

#include "platform/imaging/sections/section_processor.h"

namespace orvane::lvx {

void DecodeLocatedBarcode(LVX_CodeAreaDecoder& decoder, OVRef<LocalizedBarcodeObject> object,
                          OVRef<SectionResultUnitBase>* unit) {
    if (!decoder.nextSectionProcessor || !object->IsConvex()) return;
    decoder.nextSectionProcessor->ExecuteSection(object, *unit, decoder.sectionOutput, true);
}

}  // namespace orvane::lvx
