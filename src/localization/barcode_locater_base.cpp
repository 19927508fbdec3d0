#include "localization/barcode_locater_base.h"

#include "main/lvx_barcodezoneformatdetection/code_area_bound_detector.h"
#include "platform/base/ovlog.h"
#include "settings/mode_values.h"

namespace orvane::lvx {

DP_BarcodeLocaterBase::DP_BarcodeLocaterBase(const DP_BarcodeLocaterBase& other)
    : formatIds(other.formatIds), taskSetting(other.taskSetting), zoneTransform(other.zoneTransform) {}

bool DP_BarcodeLocaterBase::IsOutsideDecodedBarcodes(LVX_CodeArea*) { return true; }

bool DP_BarcodeLocaterBase::DetectCodeBound(OVRef<LVXCodeAreaUnit> unit, uint32_t* status, OVRef<OVMatrix> image) {
    LVX_CodeArea& area = *unit->codeArea;
    const OVRef<OVMatrix> binary = area.sourceImage ? area.sourceImage : image;
    if (!binary) return false;
    // The direct scan finds all four edges of a DataMatrix by its patterns.
    bool isFound = area.formats.IsFormat(BFG_DATAMATRIX) && area.localizationMode == LM_SCAN_DIRECTLY;
    if (!isFound) {
        CodeAreaEdgeSet edges(&area);
        CodeAreaBoundDetector detector(&edges, binary.get(), image.get(), zoneTransform.get(), formatIds, taskSetting,
                                       contourImage);
        isFound = detector.DetectBound(*status);
    }
    if (AllowLogging(9, LOG_MODE_TEXT))
        OVLog::m_instance.WriteTextLog(9, "DetectedCodeBound %s", area.ToText().c_str());
    return isFound;
}

}  // namespace orvane::lvx
