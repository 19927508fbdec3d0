#pragma once

#include <vector>

#include "deformation/engine/code_side.h"
#include "platform/base/ovref.h"
#include "platform/imaging/contour_image.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

// Draws a bent code upright by the course of its four outer sides, without looking at its modules.
class CodeBounds {
public:
    // `binaryImage`: 255 = ink. `workingCorners`: clockwise from the top left. `contourImage` carries the time limit.
    CodeBounds(const OVRef<OVMatrix>& sourceImage, const OVRef<OVMatrix>& binaryImage, float moduleSize,
               const OVQuadPoints& workingCorners, const OVContourImg* contourImage);
    // Once. On true there are an image and the tracked points in it.
    bool DetectCodeBounds();

    bool isTopBottomCurved = false, isLeftRightCurved = false;  // else straight sides are tried first
    bool squareOutput = true;
    // The four corners, which are made more exact, and any others.
    std::vector<OVPoint_<int>> trackedPoints;
    OVQuadPoints codeCorners;  // where the sides cross in the binary image
    OVRef<OVMatrix> outputImage;

private:
    void RefineCorners();

    OVRef<OVMatrix> mSource, mBinary;
    float mModuleSize;
    OVQuadPoints mCorners;
    const OVContourImg* mContourImage;
    CodeSides mSides;
};

}  // namespace orvane::lvx
