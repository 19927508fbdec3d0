/*
 * Keeps the inputs it is given; Complement reports false and leaves the zone as it is.
 */
#include "pipeline/qr_complementer.h"

namespace orvane::lvx {

QRCodeComplementer::QRCodeComplementer(const OVRef<OVMatrix>& image, LVX_CodeArea* codeArea, OVContourImg* contourImage)
    : image(image), codeArea(codeArea), contourImage(contourImage) {}

bool QRCodeComplementer::Complement() { return false; }

}  // namespace orvane::lvx
