/*
 * Declares the section step that reads localized zones behind the ZoneReader interface. Its public
 * overrides tell whether a zone still needs reading, read it and clear its cached data, while
 * DecodeZone, MakeBarcode and Publish are the stages of a single read and pass a Call along
 * instead of keeping zone data in members.
 */
#pragma once

#include <vector>

#include "pipeline/code_area_info.h"
#include "pipeline/decoded_barcode.h"
#include "pipeline/localized_barcode_object.h"
#include "pipeline/zone_reader.h"
#include "platform/imaging/regions/phase_cache.h"
#include "settings/task_setting.h"

namespace orvane::lvx {

// Reads one localized zone and publishes what it holds.
class BarcodeDecodeSectionProcesser : public ZoneReader {
public:
    using ZoneReader::ZoneReader;
    int ExecuteSection(OVRef<OVRegionObject> region, OVRef<SectionResultUnitBase>& unit, SectionOutputStruct* output,
                       bool clearCache) override;

    // The output may be null: the answer stays the same, but no barcode is taken over.
    bool NeedDecodeZone(OVRef<SourceImagePhaseCache> phaseCache, const LVX_CodeArea& zone,
                        const OVRef<OVRegionImageInfo>& regionImage, SectionOutputStruct* output) override;
    void ClearDecodeSectionCache(const OVRef<OVRegionObject>& region,
                                 const std::vector<OVRef<OVRegionObject>>& elements) override;
    // The cast is unchecked, so the processor must have been given a task setting, and one for
    // barcode reading.
    LVX_BarcodeReaderTaskSetting& GetBarcodeTask() const {
        return static_cast<LVX_BarcodeReaderTaskSetting&>(*GetTaskSetting());
    }

private:
    struct Call;
    OVRef<DecodeBarcodeObject> DecodeZone(const Call& call, bool clearCache);
    OVRef<DecodeBarcodeObject> MakeBarcode(const Call& call, const OVRef<LVXDecodeResultAndTransformMat>& record);
    void Publish(const Call& call, const OVRef<DecodeBarcodeObject>& barcode);
    void TakeOver(const DecodeBarcodeObject& barcode, OVRef<OVRegionImageInfo> regionImage,
                  SectionOutputStruct& output);
};

}  // namespace orvane::lvx
