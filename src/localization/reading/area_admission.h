#pragma once

#include "pipeline/localization_section_records.h"
#include "pipeline/localized_barcode_object.h"
#include "platform/base/ovref.h"
#include "platform/imaging/regions/phase_cache.h"
#include "platform/imaging/sections/section_result_unit.h"

namespace orvane::lvx {

// Hands a located zone to the decode section if its place, shape and bars deserve that. The unit stays as it is for a
// zone that is dropped.
void HandOverLocatedArea(LVX_CodeAreaDecoder& decoder, const OVRef<LocalizedBarcodeObject>& object,
                         const OVRef<SourceImagePhaseCache>& phaseCache, OVRef<SectionResultUnitBase>* unit);

// Whether a zone's own picture shows the rows of a MicroPDF417 code.
bool RejudgeMicroPdf417Area(const LVX_CodeAreaDecoder& decoder, const LocalizedBarcodeObject& object);

}  // namespace orvane::lvx
