#pragma once

#include "pipeline/code_area.h"
#include "platform/base/ovref.h"
#include "platform/imaging/contour_image.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

// Finds the corners and edges of a QR code that the zone has misplaced, and corrects the zone.
class QRCodeComplementer {
public:
    QRCodeComplementer(const OVRef<OVMatrix>& image, LVX_CodeArea* codeArea, OVContourImg* contourImage);
    bool Complement();  // false when it stopped early

private:
    OVRef<OVMatrix> image;
    LVX_CodeArea* codeArea;
    OVContourImg* contourImage;
};

}  // namespace orvane::lvx
