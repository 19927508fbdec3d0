#pragma once

#include <vector>

#include "localization/steps/barcode_locater_base.h"
#include "pipeline/code_area.h"
#include "pipeline/localization_section_records.h"
#include "platform/base/ovquad.h"
#include "platform/base/ovref.h"
#include "platform/imaging/ov_matrix.h"
#include "settings/model_wrappers.h"

namespace orvane::lvx {

using CodeAreaUnits = std::vector<OVRef<LVXCodeAreaUnit>>;

// A code whose boundary is known, with a little ground around it.
struct BoundedArea {
    OV_Quad quad;
    BarcodeFormatContainer formats;
};

struct BoundarySearchImages {
    OVRef<OVMatrix> boundImage;  // binary, its ink bounds the codes
    OVRef<OVMatrix> grayImage;
    const OVMatrix* sectionTransform = nullptr;               // region to the zones' image; null = the same
    std::vector<OVRef<LVX_LocalizationModelWrapper>> models;  // of the localization mode, judge doubtful zones
};

// Fits suspected zones to the codes they lie on. Zones in the list that are accepted stay there, one unit each in
// `accepted`; doubtful ones go to `lowConfidence`. Zones inside a code found before are judged last, or handed out in
// `nested` when that isn't null. Calls that share `bounded` and `lowConfidence` know of each other's codes.
void FindBoundaryBySuspectedArea(DP_BarcodeLocaterBase& locater, std::vector<OVRef<LVX_CodeArea>>& suspected,
                                 const BoundarySearchImages& images, CodeAreaUnits& accepted,
                                 CodeAreaUnits& lowConfidence, std::vector<OVRef<LVX_CodeArea>>* nested = nullptr,
                                 std::vector<BoundedArea>* bounded = nullptr);

enum class ZoneVerdict { kRejected = 0, kAccepted = 1, kLowConfidence = 2 };
ZoneVerdict PartitionBarcodeZone(DP_BarcodeLocaterBase& locater, const OVRef<LVXCodeAreaUnit>& unit,
                                 CodeAreaUnits& lowConfidence, const OVRef<OVMatrix>& boundImage);

bool IsQuadInsideQuad(const OV_Quad& inner, const OV_Quad& outer);

}  // namespace orvane::lvx
