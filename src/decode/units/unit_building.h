#pragma once

#include <cstdint>
#include <vector>

#include "decode/modes/deblur_modes_step.h"
#include "decode/modes/deblur_records.h"
#include "decode/units/decode_unit.h"
#include "pipeline/code_area.h"
#include "platform/base/ovref.h"
#include "platform/imaging/contour_image.h"
#include "platform/imaging/ov_matrix.h"
#include "settings/deblur_mode_setting.h"

namespace orvane::lvx {

// One deblur mode of one zone, ready for its decode units.
struct PreparedMode {
    DW_DeblurModes& wrapper;
    OVRef<OVContourImg> contourImage;
    const DeblurModeSetting& setting;
    LVX_CodeArea& codeArea;
    OVRef<OVMatrix> image, invertedImage;  // the second may be empty
    uint64_t formats;                      // that the zone may be read as
    bool isFirstThresholdMode;
    bool judgesFormats;  // the zone's linear formats are judged anew
};

// False when the zone's linear formats rule the mode out.
bool BuildModeDecodeUnits(const PreparedMode& mode, UnitBuildingState& state, std::vector<MultiThreadUnit>& units);

// Appends the units of one binarisation key.
void AddBinDecodeUnits(const PreparedMode& mode, const UnitBuildingState& state, uint64_t formats, int binIndex,
                       std::vector<MultiThreadUnit>& units);

}  // namespace orvane::lvx
