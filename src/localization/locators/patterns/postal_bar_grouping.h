#pragma once

#include <vector>

#include "localization/shapes/bar_block_group.h"
#include "platform/imaging/contour_image.h"
#include "platform/imaging/image_line_set.h"

namespace orvane::lvx {

// Whether blocks stand as evenly as the bars of a postal code.
bool EvaluatePostalBarGroup(const OVContourImg& contourImage, const std::vector<int>& blockIndices);

// The same for lines along the edges of bars, after the edges were paired.
bool CollectPostalBarLines(const OVContourImg& contourImage, OVImgLineSet& lineSet,
                           const std::vector<GroupMember>& records);

bool IsUniformWidthSet(const std::vector<int>& widths);  // thin bars may differ more

}  // namespace orvane::lvx
