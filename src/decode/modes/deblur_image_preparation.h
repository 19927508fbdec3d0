#pragma once

#include "decode/modes/deblur_modes_step.h"
#include "pipeline/code_area.h"
#include "platform/base/ovref.h"
#include "platform/imaging/ov_matrix.h"
#include "settings/small_mode_settings.h"

namespace orvane::lvx {

// A picture that deblur modes start from, with the zone in it.
struct ZonePicture {
    OVRef<OVMatrix> image;
    OVRef<LVX_CodeArea> codeArea;
    OVRef<OVMatrix> transform;  // region to image
    double scale = 1.0;
};

// Locates a DotCode anew in an enlarged picture, where its dots are better told apart, and turns the picture upright.
// Leaves the picture as it is when nothing fits the zone.
void RefineDotCodeZone(const DW_DeblurModes& wrapper, ZonePicture& picture);

// The image that the mode's decode units read; empty when the mode has none for this zone. Zone, transform and scale
// follow every change of the geometry.
OVRef<OVMatrix> PrepareDeblurModeImage(int mode, const BarcodeScaleModeSetting& scaleSetting, ZonePicture& picture);

}  // namespace orvane::lvx
