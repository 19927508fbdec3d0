#pragma once

#include "pipeline/code_area.h"
#include "pipeline/format_groups.h"
#include "pipeline/localization_section_records.h"
#include "platform/base/ovref.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

// Where a network looks at a zone that is higher than its input, as shares of the heights: the point of the zone that
// the window is laid around, and the part of the window above it.
struct DeblurWindow {
    float verticalPosition = 0.5f;
    float heightFraction = 0.5f;
};

struct DeblurredArea {
    OVRef<OVMatrix> image;        // empty when no model serves the zone, or the zone doesn't fit it
    OVRef<LVX_CodeArea> area;     // in that image
    bool hasOtherWidths = false;  // of a linear code: elements aren't as wide as before, so they may be made up
};

// Cuts a zone out and has a deblur network sharpen it. Appends the way into the new image to the operate matrix.
DeblurredArea BarcodeAreaDeblur(const LVX_DnnModel& models, const OVRef<OVMatrix>& image, const LVX_CodeArea& area,
                                OVMatrix& operateMatrix, const DeblurWindow& window);

// Shifts and turns edges 0 and 2 until the zone lies between the first and the last row of the image; false when it
// still reaches out of the image.
bool FitCodeAreaIntoImage(LVX_CodeArea& area, const OVMatrix& image);

// Fits a zone to its code in a picture made of it: the ends of a linear code, all edges of others.
void ExtendBoundAfterDeblur(const LVX_DnnModel& models, LVX_CodeArea& area, const OVMatrix& binary);

}  // namespace orvane::lvx
