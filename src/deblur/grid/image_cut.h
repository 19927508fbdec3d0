#pragma once

#include "deblur/grid/deblur_types.h"

namespace orvane::lvx {

// A part of an image, cut out, warped and scaled step by step, that knows where its points come from.
class ImageCut {
public:
    explicit ImageCut(const OVRef<OVMatrix>& image);

    const OVRef<OVMatrix>& GetImage() const { return mImage; }
    void Crop(const PixelRect& rect);  // as far as it lies in the image
    // Makes the quad an upright square; its corners run from the top right over the left ones.
    bool WarpToSquare(const OVQuadPoints& corners, PixelRect* square = nullptr);
    bool Enlarge(int factor);
    void AddWarp(const OVRef<OVMatrix>& warped, const OVMatrix& transform);  // done elsewhere

    OVQuadPoints FromOriginal(const OVQuadPoints& points) const;
    OVQuadPoints ToOriginal(const OVQuadPoints& points) const;

private:
    OVRef<OVMatrix> mImage;
    OVRef<OVMatrix> mFromOriginal;
};

}  // namespace orvane::lvx
