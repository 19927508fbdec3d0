#include "localization/modes/statistics_mode.h"

#include <climits>

#include "localization/search/code_range_judge.h"
#include "localization/steps/mode_helpers.h"
#include "pipeline/geometry_helpers.h"
#include "platform/base/ovlog.h"
#include "platform/imaging/sections/region_predetection.h"
#include "platform/imaging/sections/section_processor.h"
#include "settings/mode_values.h"

namespace orvane::lvx {

bool ShouldStopAtCheckPoint(const DP_CandidateBarcodeZones& zones) {
    const LVX_CodeAreaDecoder* decoder = zones.decoderRecord.get();
    const OVSectionProcessorBase* section = decoder ? decoder->nextSectionProcessor : nullptr;
    return section && section->GetStopTest() &&
           section->GetStopTest()(decoder->sectionOutput, section->GetTaskSetting(), INT_MAX);
}

void LocateByStatistics(DP_CandidateBarcodeZones& zones) {
    constexpr uint32_t kEveryGroup = 0x3FF;  // but DotCode
    constexpr int kZonesBetweenChecks = 20;
    const OVRef<OVMatrix> binary = GetZoneBinaryImage(zones);
    if (!binary) return;
    EnsureZoneTransform(zones);
    RegionOutParameterStruct parameters;
    const auto levels = PredetectRegionsOfInterest::GetPredetectRegionsOfInterest(
        binary, parameters, OV_RegionPredetectionModeSetting(RPM_DENSE_BLOCKS));
    const auto regions = levels.empty() ? std::vector<OVRef<OV_RegionOfInterest>>() : levels.front();
    OVLog::m_instance.WriteTextLog(9, "Statistic Suspected CodeRegion Count %d", static_cast<int>(regions.size()));

    for (int i = 0; i < static_cast<int>(regions.size()); ++i) {
        if (i % kZonesBetweenChecks == 0 && zones.IsNeedExiting()) return;
        OVRect_<int> box;
        GetBoundingRectOfPoints(box, regions[i]->data(), 4);
        const CodeRange range = JudgeCodeRangeOfBlock(*binary, box, false);
        const OVRect_<int>& rect = range.rect;
        OVLog::m_instance.WriteTextLog(9,
                                       "blackblock_idx %d judge code range x:%d, y:%d, w:%d, h:%d, moreScaleLevel:%d",
                                       i, rect.x, rect.y, rect.width, rect.height, range.moreScaleLevel);
        if (!range.isCode) continue;

        const int right = rect.x + rect.width - 1, bottom = rect.y + rect.height - 1;
        const auto area = MakeOVRefOfObject<LVX_CodeArea>(binary->GetCols(), binary->GetRows());
        area->SetVertices({{{rect.x, rect.y}, {right, rect.y}, {right, bottom}, {rect.x, bottom}}});
        area->formats = BarcodeFormatContainer(kEveryGroup);
        area->localizationMode = LM_STATISTICS;
        area->sourceImage = binary;
        zones.GetEntityData(false)->push_back(area);
    }
}

}  // namespace orvane::lvx
