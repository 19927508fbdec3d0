#pragma once

#include "pipeline/code_area.h"
#include "platform/base/ovref.h"
#include "platform/imaging/contour_image.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

// Finds the corners and edges of a DataMatrix code that the zone has misplaced, and corrects the zone.
class DataMatrixCodeComplementer {
public:
    DataMatrixCodeComplementer(const OVRef<OVMatrix>& image, LVX_CodeArea* codeArea, OVContourImg* contourImage,
                               float moduleSize);
    bool Complement();  // false when it stopped early

private:
    OVRef<OVMatrix> image;
    LVX_CodeArea* codeArea;
    OVContourImg* contourImage;
    float moduleSize;
};

}  // namespace orvane::lvx
