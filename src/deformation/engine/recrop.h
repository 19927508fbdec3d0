#pragma once

#include "pipeline/code_area.h"
#include "platform/base/ovref.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

// The code image of one zone: deskewed when perspective distorts it, else cut out and turned upright. Moves the zone
// into that image and appends the steps to the transform. On false the image is empty and the rest is as it was.
bool ReCropStdImg(const OVRef<LVX_CodeArea>& codeArea, const OVRef<OVMatrix>& image, OVRef<OVMatrix>& outImage,
                  OVMatrix& transform);

}  // namespace orvane::lvx
