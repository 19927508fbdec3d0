#pragma once

#include <array>
#include <vector>

#include "deblur/grid/region_of_interest.h"

namespace orvane::lvx {

// The profiles of an upright code along both axes: whole, in halves, in quarters. Borders that show at the same place
// in several of them belong to the module grid, others to damage or to the content.
class RegionOfInterest2D {
public:
    RegionOfInterest2D(const OVMatrix& greyImage, const PixelRect& codeRect, const ModuleCounts& margins);

    void SplitLevel();
    // Fixes one module size an axis from the sizes that the regions found on their own, and finds all extrema again.
    void AgreeOnModuleSizes();
    void CrossCheck();  // scores every peak and valley

    const RegionOfInterest1D& GetRoot(size_t axis) const { return mTrees[axis][0]; }
    float GetModuleSize(size_t axis) const { return mModuleSizes[axis]; }
    float EstimateModuleSizeFromScores(size_t axis) const;  // -1 without a scored peak

private:
    const OVMatrix& mGreyImage;
    int mLevelCount = 0;
    std::array<std::vector<RegionOfInterest1D>, 2> mTrees;  // complete binary trees, the root first
    ModuleSizes mModuleSizes = {-1, -1};
};

struct ModuleGridEstimate {
    ModuleSizes moduleSizes = {-1, -1};
    std::array<float, 2> transitionRatios = {0, 0};  // how wide borders are drawn out, in modules

    bool IsFound() const { return moduleSizes[0] > 0 && moduleSizes[1] > 0; }
};

// Also moves the sides of a sharp code's rectangle onto the code, save for DataMatrix. `validArea`: the part of the
// image that shows the original picture, clockwise from the top left.
ModuleGridEstimate EstimateModuleGrid2D(const OVMatrix& greyImage, PixelRect& codeRect, const ModuleSizes& moduleSizes,
                                        const OVContourImg* contourImage, const OVQuadPoints* validArea,
                                        int formatGroup);

// {along y, along x}, in pixels, from the lengths of runs in a binary image; -1 without a clear length.
ModuleSizes EstimateModulePitchFromRunLengths(const OVMatrix& binaryImage);

}  // namespace orvane::lvx
