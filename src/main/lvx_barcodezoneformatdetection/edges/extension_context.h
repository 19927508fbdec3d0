#pragma once

#include <vector>

#include "pipeline/code_area.h"
#include "platform/base/ovlinesegment.h"
#include "platform/imaging/ov_matrix.h"
#include "platform/imaging/probe_line.h"

namespace orvane::lvx {

// Where the code ends on a line laid outward from an edge. Distances are places in the line's pixel list.
struct ExtensionDisInfo {
    int distance = -1;  // -1 = not found
    OVPoint_<int> point{-1, -1};
    int endRun = -1;                // the merged run at which the code ends
    int gapRun = -1;                // the first wide gap before it, a place to cut back to; -1 = none
    std::vector<SegmentInfo> runs;  // without the very short ones
};

struct ExtensionLineRecord {
    OV_BinaryImageProbeLine outward;  // from the edge, away from the zone
    OV_BinaryImageProbeLine across;   // from the edge to the opposite one
    ExtensionDisInfo info;
};

// Lines across a zone and on beyond one of its edges.
struct ExtensionContext {
    static constexpr int kLineCount = 5;

    ExtensionContext(const LVX_CodeArea& area, int edgeIndex, const OVQuadEdges& referenceEdges, const OVMatrix& image,
                     uint32_t sideCode, int maxBlackInterval, int unit);

    // All lines that were built are cut to the length of the shortest. False when none of the wanted is new, or when
    // an edge leaves the image.
    bool BuildExtensionLines(std::initializer_list<int> wanted);
    // The ends that a line at a position has on the edge and on the opposite edge.
    OV_LineSegmentEnhanced LineAcross(float position) const;

    const LVX_CodeArea& area;
    const OVMatrix& image;
    const uint32_t sideCode;
    const int maxBlackInterval;  // a wider gap ends the code, pixels
    const int unit;              // the least wide gap, pixels
    ExtensionLineRecord lines[kLineCount];
    bool isBuilt[kLineCount] = {};
    float positions[kLineCount] = {0.25f, 0.5f, 0.75f, 0.1f, 0.9f};  // along the edge

private:
    OV_LineSegment mEdge, mOpposite;  // in the same direction
    OVPoint_<int> mMargin;
};

// Where the line from `opposite` through `point` leaves the image, asked for on one of its sides.
OVPoint_<int> ExtendToImageBorder(const OVPoint_<int>& point, const OVPoint_<int>& opposite, uint32_t sideCode,
                                  int width, int height);

}  // namespace orvane::lvx
