#pragma once

#include <array>
#include <vector>

#include "platform/base/ovpoint.h"
#include "platform/base/ovref.h"
#include "platform/imaging/contour_image.h"
#include "platform/imaging/contour_line.h"
#include "platform/imaging/ov_matrix.h"
#include "platform/imaging/spatial_index_of_lines.h"

namespace orvane::lvx {

// Where an alignment pattern of a QR code is expected, and what was found there. Lines are indexes of the line set, at
// 1.5 and 0.5 modules before and behind the centre: four level ones from the top, four upright ones from the left.
struct AlignmentPatternProbe {
    OVPoint_<int> expected;
    std::array<int, 8> edgeLines = {-1, -1, -1, -1, -1, -1, -1, -1};  // -1 not found
    bool hasEdgeLines = false;
    OVPoint_<int> centre = {-1, -1};

    bool IsFound() const { return centre.x != -1; }
};

// Searches two nested squares of contour lines, or a dark ring in a window of its own. The binary image, the index and
// the lines of the whole grey image go together; without them they are made here, and only the centre is of use.
// Lines given must be oriented along their axes.
void ExtractContoursAndLines(AlignmentPatternProbe& probe, float moduleSize, const OVMatrix& greyImage,
                             const OVMatrix* binaryImage, OVContourImg* contourImage,
                             const OVSpatialIndexOfLines* lineIndex, const std::vector<OV_ContourLine>* lines);

// Of a spatial index of lines whose cells hold a few modules.
int BlockExponentFor(float moduleSize);

}  // namespace orvane::lvx
