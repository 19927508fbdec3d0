#pragma once

#include <vector>

#include "platform/base/exported.h"
#include "platform/imaging/contour_image.h"
#include "platform/imaging/contour_line.h"

namespace ORVANE_EXPORTED orvane {

struct ContourLineLimits {
    int leastContourPoints = 8;
    int leastLength = 4;       // pixels
    int mostLines = INT_MAX;   // the longest stay
    bool joinStraight = true;  // neighbours on one contour that lie on one line
    int widestGap = 6;         // contour points between such neighbours
};

// The straight pieces of all contours, contour by contour in the order of their points. Ends early, with what it has,
// when the contour image's time is up.
std::vector<OV_ContourLine> FindContourLines(const OVContourImgBase& contours, const ContourLineLimits& limits);

// Joins lines of any contours that continue each other, the longest first. `lines` may come from anywhere; the result
// names their indices.
std::vector<OV_ContourLine> JoinContourLines(const std::vector<OV_ContourLine>& lines, const OVContourImgBase& contours,
                                             int widestGap);

}  // namespace orvane
