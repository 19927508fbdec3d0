#pragma once

#include "main/lvx_barcodezoneformatdetection/classifiers/qr_structure.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

// Looks for timing patterns between neighbouring finder patterns and, while little is known, beside single ones.
void ProbeTimingPatterns(const OVMatrix* image, QRStructure& structure);

}  // namespace orvane::lvx
