#pragma once

#include <cstdint>
#include <vector>

#include "main/lvx_barcodezoneformatdetection/code_area_edge_set.h"
#include "main/lvx_barcodezoneformatdetection/format_classifier.h"
#include "main/lvx_barcodezoneformatdetection/large_distance_adjuster.h"
#include "main/lvx_barcodezoneformatdetection/small_step_adjuster.h"
#include "pipeline/code_area.h"
#include "platform/base/ovref.h"
#include "platform/imaging/ov_matrix.h"
#include "settings/task_setting.h"

namespace orvane::lvx {

// The groups that bound detection can judge. Zones of the statistics mode never hold MaxiCode or MicroPDF417.
void SetAllowedFromBarcodeFormat(uint64_t formats, BarcodeFormatContainer& container, bool isStatisticsZone);

// Fits a zone's edges to the border of its code, and narrows down what it can hold. Serves one zone once.
class CodeAreaBoundDetector : public BdAdjusterBase {
public:
    // Borrows everything. The classification image is the image unless it is given; the transform leads from it to the
    // zone's coordinates. `carried` is held while the detector lives.
    CodeAreaBoundDetector(CodeAreaEdgeSet* edgeSet, const OVMatrix* image, const OVMatrix* classificationImage,
                          const OVMatrix* transform, uint64_t barcodeFormats,
                          const LVX_BarcodeReaderTaskSetting* taskSetting, OVRef<OVObjectBase> carried);

    // False when the zone can't be a code; its groups are then cleared, unless it was refused at once or came out
    // crossed. Status: 0 came out crossed, 1 some edge not verified, 2 all verified; not written for a zone refused at
    // once.
    bool DetectBound(uint32_t& status);
    void ClassifyBarcodeFormat();
    bool JudgeGood();
    void AdjustBoundsBySmallStep();
};

}  // namespace orvane::lvx
