#pragma once

#include <vector>

#include "pipeline/code_area.h"
#include "platform/imaging/contour_image.h"

namespace orvane::lvx {

// A scratch of ink joins the bars that it crosses into one blob, which no search for single bars finds. Appends the
// outlines of such blobs.
void LocateJoinedBars(const OVContourImg& contours, std::vector<OVRef<LVX_CodeArea>>& areas);

}  // namespace orvane::lvx
