#pragma once

#include <vector>

#include "pipeline/code_area.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

// Tells sharp print: its bars are the same however the picture is binarised. What nobody reads from them won't be read
// from another binary image either.
class BarSharpness {
public:
    explicit BarSharpness(const OV_Quad& zone) : mZone(zone) {}  // in the region
    void AddImage(const OVMatrix& binary, const LVX_CodeArea& area, const OVMatrix& regionToImage);
    bool IsSharp() const { return mIsSharp; }

private:
    const OV_Quad mZone;
    std::vector<OVMatrix> mViews;  // of the zone, all of one size
    bool mIsSharp = false;
};

}  // namespace orvane::lvx
