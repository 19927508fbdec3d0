#pragma once

#include <vector>

#include "pipeline/code_area.h"
#include "pipeline/localization_section_records.h"
#include "platform/base/ovref.h"
#include "platform/imaging/ov_matrix.h"
#include "settings/model_wrappers.h"

namespace orvane::lvx {

// Appends the zones that a localization network finds in an image.
void LVX_DnnModel_LocatedBarcode(const LVX_DnnModel& models, const OVMatrix& image,
                                 const LVX_LocalizationModelWrapper& wrapper, std::vector<OVRef<LVX_CodeArea>>& found);

// Looks for codes around a zone with a localization network. False when none of them holds the zone's centre; true
// without a network for its formats. `found` (may be null) receives all of them. Without a wrapper the model follows
// from the formats.
bool DnnFilterCodeArea(const LVX_DnnModel& models, const OVRef<OVMatrix>& image, const LVX_CodeArea& area,
                       std::vector<OVRef<LVX_CodeArea>>* found = nullptr,
                       const LVX_LocalizationModelWrapper* wrapper = nullptr);

}  // namespace orvane::lvx
