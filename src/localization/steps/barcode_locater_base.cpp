#include "localization/steps/barcode_locater_base.h"

#include <algorithm>

#include "main/lvx_barcodezoneformatdetection/code_area_bound_detector.h"
#include "main/lvx_barcodezoneformatdetection/edges/bound_judge.h"
#include "main/lvx_barcodezoneformatdetection/edges/code_area_edge_set.h"
#include "platform/base/ovlog.h"
#include "settings/mode_values.h"

namespace orvane::lvx {

DP_BarcodeLocaterBase::DP_BarcodeLocaterBase(const DP_BarcodeLocaterBase& other)
    : formatIds(other.formatIds), taskSetting(other.taskSetting), zoneTransform(other.zoneTransform) {}

bool DP_BarcodeLocaterBase::IsOutsideDecodedBarcodes(LVX_CodeArea*) { return true; }

bool DP_BarcodeLocaterBase::DetectCodeBound(OVRef<LVXCodeAreaUnit> unit, uint32_t* status, OVRef<OVMatrix> image) {
    LVX_CodeArea& area = *unit->codeArea;
    *status = 0;
    // The direct scan has fitted such zones already.
    bool isCode = area.formats.IsFormat(BFG_DATAMATRIX) && area.localizationMode == LM_SCAN_DIRECTLY;
    if (!isCode && area.sourceImage) {
        CodeAreaEdgeSet edgeSet(&area);
        isCode = CodeAreaBoundDetector(&edgeSet, area.sourceImage.get(), image.get(), zoneTransform.get(), formatIds,
                                       taskSetting, contourImage)
                     .DetectBound(*status);
    }
    OVLog::m_instance.WriteTextLog(9, "DetectedCodeBound %s", area.ToText().c_str());
    return isCode;
}

void CheckQrOrMicroQr(LVX_CodeArea& area, int scoreThreshold) {
    constexpr uint32_t kAnyQr = BFG_QR | BFG_MICRO_QR;
    constexpr float kMostUnequalEdges = 1.5f;
    if (!area.formats.HasAnyFormat(kAnyQr)) return;
    for (int i = 0; i < 4; ++i) {
        const auto [shorter, longer] =
            std::minmax({area.GetEdges()[i].GetRealLength(), area.GetEdges()[(i + 1) % 4].GetRealLength()});
        if (shorter == 0 || longer > kMostUnequalEdges * shorter) return area.formats.RemoveFormats(kAnyQr);
    }

    const FinderPatternRecord* best = nullptr;
    bool hasPattern = false;
    for (const FinderPatternRecord& pattern : area.finderPatterns) {
        if (pattern.score < 0) continue;
        hasPattern = hasPattern || pattern.score > scoreThreshold;
        if (pattern.score > (best ? best->score : 0)) best = &pattern;
    }
    if (!hasPattern) return area.formats.RemoveFormats(kAnyQr);

    if (IsNoMicroQR(area, MeasureLargestFinderPattern(area, 0))) {
        return area.formats.RemoveFormats(BFG_MICRO_QR);
    }
    area.formats.RemoveFormats(BFG_QR);
    if (!area.formats.HasAnyFormat(BFG_MICRO_QR) || !best) return;

    const OVQuadPoints& vertices = area.GetVertices();
    const OVPoint_<int> centre(static_cast<int>(best->centreX), static_cast<int>(best->centreY));
    const auto nearest = std::min_element(vertices.begin(), vertices.end(), [&centre](const auto& a, const auto& b) {
        return a.DistanceTo(centre) < b.DistanceTo(centre);
    });
    area.ReorderVertices(static_cast<int>(nearest - vertices.begin()));
    area.SetAngle(area.GetOrientationAngle(360));
}

}  // namespace orvane::lvx
