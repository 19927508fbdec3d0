/*
 * Decodes a patch code straight from the zone's binary image and publishes it as a barcode result,
 * without touching the list of zones. Before decoding it checks that the format is wanted, that
 * the records needed for publishing exist and that the page's cache holds no decoded patch code
 * yet, which keeps the same page from being read again.
 */
#include "localization/modes/patch_code_mode.h"

#include <algorithm>
#include <vector>

#include "localization/steps/candidate_zones_processor.h"
#include "localization/steps/mode_helpers.h"
#include "oned/codes/patch_code_decoder.h"
#include "pipeline/decoded_barcode.h"
#include "settings/format_specification.h"
#include "settings/task_setting.h"

namespace orvane::lvx {
namespace {

bool IsPatchCodeKnown(SourceImagePhaseCache& cache) {
    std::vector<OVRef<OVRegionObject>> barcodes;
    GetRegionObjects(cache.GetRegionObjectManager(), ORT_DECODED_BARCODE, barcodes, nullptr, nullptr, nullptr);
    return std::any_of(barcodes.begin(), barcodes.end(), [](const OVRef<OVRegionObject>& region) {
        const auto* barcode = dynamic_cast<const DecodeBarcodeObject*>(region.get());
        return barcode && barcode->payload.format == BF_PATCHCODE;
    });
}

void Publish(DP_CandidateBarcodeZones& zones, const OVRef<OVMatrix>& page, OVRef<matrixcore::Result> result) {
    LVX_CodeAreaDecoder& decoder = *zones.decoderRecord;
    auto pageInfo = MakeOVRefOfObject<OVRegionImageInfo>(page, zones.GetValueOfTransMatFromOriginalImage());
    // Serves as the source for the published barcode, which is derived from it with the inverted
    // section transform.
    const DecodeBarcodeObject onPage(pageInfo, result, false);
    OVMatrix toRegion(*zones.GetTransformMatFromSection());
    // A transform that can't be inverted leaves no way to place the result in the region, so
    // nothing is published.
    if (!toRegion.Invert()) return;
    OVRef<OVRegionImageInfo> regionInfo = decoder.regionObject->GetRegionImageInfo();
    const auto barcode =
        MakeOVRefOfObject<DecodeBarcodeObject>(decoder.sourceImageObject, &onPage, &toRegion, regionInfo);
    barcode->SetTargetROIDefName(decoder.sectionOutput->GetTargetROIDefName());
    decoder.sectionOutput->PushBackSectionResult(OST_DECODING, barcode);
    PublishRegion(decoder, barcode);
}

}  // namespace

void LocalizePatchCode(DP_CandidateBarcodeZones& zones) {
    const LVX_CodeAreaDecoder* decoder = zones.decoderRecord.get();
    // Publish dereferences the decoder, its section output and its region object without testing
    // them again.
    if (!(zones.formats & BF_PATCHCODE) || !decoder || !decoder->sectionOutput || !decoder->regionObject) return;
    const OVRef<SourceImagePhaseCache> cache = GetPhaseCache(*decoder);
    if (!cache || IsPatchCodeKnown(*cache)) return;
    const OVRef<OVMatrix> page = GetZoneBinaryImage(zones);
    if (!page) return;

    const LVX_BarcodeFormatSpecification* specification =
        zones.taskSetting ? zones.taskSetting->FindFormatSpecification(BF_PATCHCODE) : nullptr;
    // A negative setting counts as 0, as does a missing specification. With a setting of 30, a
    // result of 29 is discarded and one of 30 is published.
    const int leastConfidence = specification ? std::max(specification->GetMinResultConfidence(), 0) : 0;
    const OVRef<matrixcore::Result> result =
        LVXPatchCodeDecoder(page, specification ? &specification->patchCodeSearchingMargins : nullptr).Decode();
    if (result && result->getConfidence() >= leastConfidence) Publish(zones, page, result);
}

}  // namespace orvane::lvx
