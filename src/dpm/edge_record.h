#pragma once

#include <vector>

#include "platform/base/ovlinesegment.h"

namespace orvane::lvx {

// An edge of a dotted code, or a candidate for it, with what was measured along it. Side A lies outside the code.
struct EdgeRecord {
    OV_LineSegmentEnhanced line;
    float score = 0;
    float hitScore = 0;    // 10 x the share of mark pixels
    float hitBalance = 0;  // that share less the mean gap
    int peakCount = 0, valleyCount = 0;
    float peakValleyContrast = 0;
    float profileStdDev = 0;
    float lowMean = 0, highMean = 0;  // of the darkest and brightest part
    float profileMean = 0;
    float sideContrast = 0, sideContrast2 = 0;    // grey of side A less side B, darker and wider part
    std::vector<int> gridPositions[2];            // modules along the line's pixels: all, the deepest
    std::vector<float> gridValues[2];             // their depths
    float gridValueMean = 0;                      // of the deepest
    float gridCoverage[2] = {0, 0};               // share of the line between the first and the last module
    std::vector<float> depthMeansA, depthMeansB;  // grey by distance from the line, -1 without pixels
};

}  // namespace orvane::lvx
