#pragma once

#include <vector>

#include "deblur/bars/oned_debluring.h"
#include "decode/blurred/upright_zone.h"
#include "main/lvx_img_readbarcode/records/result.h"
#include "pipeline/code_area.h"
#include "pipeline/decode_hints.h"
#include "platform/base/ovref.h"
#include "settings/settings_forward.h"

namespace orvane::lvx {

// A band of a zone that is to be read by deblurring.
struct BandRequest {
    OneD_Debluring& engine;  // over the band
    LVX_CodeArea& area;
    DecodeHints& hints;
    UprightZone& zone;               // which the band was cut from
    int level = 0;                   // how many ways are tried
    bool isEqualized = false;        // the band's grey levels were spread
    bool isEanUpcOnly = false;       // a unit for EAN/UPC codes beside the plain ones
    bool isEanUpcSettled = false;    // such a unit has found an EAN/UPC code
    bool mayReadAcrossBands = true;  // Code 128, when nothing else reads
};

// The best result, with its corners in pixels of the band. Empty when nothing was read.
OVRef<matrixcore::Result> RunOnedDeblurTries(const BandRequest& request);

// The central part of a rectified image: enough rows to average, few enough for slanted bars.
float BandHeight(int rows);

}  // namespace orvane::lvx
