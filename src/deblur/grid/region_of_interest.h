#pragma once

#include <array>
#include <vector>

#include "deblur/grid/deblur_types.h"
#include "deblur/grid/profile_statistics.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

enum class ProfileAxis { kDownRows = 0, kAcrossColumns = 1 };
enum class ProfileKind {
    kGradient,  // peaks are module borders, valleys module centres
    kGrey       // peaks are light runs, valleys dark ones
};

// An upright strip of a grey image, summed up line by line into a profile along one axis.
class RegionOfInterest1D {
public:
    RegionOfInterest1D() = default;
    // The strip is clipped to the image. A gradient profile estimates the module size when none is given.
    RegionOfInterest1D(const OVMatrix& greyImage, const PixelRect& strip, ProfileAxis axis, ProfileKind kind,
                       float moduleSize);

    // Both halves share the profile's ends; each covers half of the lines.
    std::array<RegionOfInterest1D, 2> Split(const OVMatrix& greyImage, float moduleSize) const;

    void FindExtrema(float moduleSize);
    void FillMissingExtrema(float moduleSize);

    // The transitions between light and dark take a good part of a module.
    bool HasWideTransitions(float moduleSize) const;

    const ProfilePositions& GetPeaks() const { return mExtrema.peaks; }
    const ProfilePositions& GetValleys() const { return mExtrema.valleys; }
    ProfileExtrema& GetExtrema() { return mExtrema; }
    int GetExtremumCount() const { return int(mExtrema.peaks.size() + mExtrema.valleys.size()); }
    int GetFirstCoordinate() const { return mFirstCoordinate; }  // image coordinate of position 0
    int GetCrossStart() const { return mCrossStart; }            // the lines' own extent, both ends included
    int GetCrossEnd() const { return mCrossEnd; }
    int GetDepth() const { return mDepth; }              // how often a whole region was split
    float GetModuleSize() const { return mModuleSize; }  // 0 with too few extrema
    float GetTransitionWidth() const { return mTransitionWidth; }

private:
    void SumLines(const OVMatrix& greyImage);
    void FindGradientExtrema(float moduleSize);
    void FindGreyExtrema(float moduleSize);

    ProfileAxis mAxis = ProfileAxis::kDownRows;
    ProfileKind mKind = ProfileKind::kGradient;
    int mCrossStart = 0, mCrossEnd = -1;
    int mProfileStart = 0, mProfileEnd = -1;
    int mFirstCoordinate = 0;
    int mDepth = 0;
    std::vector<int> mProfile;
    ProfileExtrema mExtrema;
    float mTransitionWidth = 0;
    float mModuleSize = 0;
};

using EdgeRegions = std::array<RegionOfInterest1D, 2>;

// The gradient profiles down the rows and across the columns of a code, reaching a module beyond it.
void CreateEdgeRegionsOfInterest1D(const OVMatrix& greyImage, const PixelRect& codeRect, const ModuleSizes& moduleSizes,
                                   EdgeRegions& out);

}  // namespace orvane::lvx
