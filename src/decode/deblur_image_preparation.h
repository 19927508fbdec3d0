#pragma once

#include "decode/deblur_modes_step.h"
#include "pipeline/code_area.h"
#include "platform/base/ovref.h"
#include "platform/imaging/ov_matrix.h"
#include "settings/small_mode_settings.h"

namespace orvane::lvx {

// The picture that a deblur mode starts from, with the zone in it.
struct ZonePicture {
    OVRef<OVMatrix> image;
    OVRef<LVX_CodeArea> codeArea;
    OVRef<OVMatrix> transform;  // region to image
    double scale = 1.0;
};

enum class DotCodeRefinement { kNotRun, kRun, kHandedOn };

// The image that the mode's decode units read; empty when the mode has none for this zone. Zone, transform and scale
// follow every change of the geometry. A DotCode zone is located anew in the first enlarged picture.
OVRef<OVMatrix> PrepareDeblurModeImages(const DW_DeblurModes& wrapper, int mode,
                                        const BarcodeScaleModeSetting& scaleSetting, ZonePicture& picture,
                                        DotCodeRefinement& refinement);

}  // namespace orvane::lvx
