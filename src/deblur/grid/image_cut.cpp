/*
 * Keeps an image together with the transform that leads from the original's points to its own.
 * Each step replaces the image and adds itself to the transform, so steps must be entered in the
 * order in which they happen. Areas and corners given to a step refer to the current image, not to
 * the original.
 */
#include "deblur/grid/image_cut.h"

#include <algorithm>

#include "platform/imaging/ov_transform.h"

namespace orvane::lvx {

ImageCut::ImageCut(const OVRef<OVMatrix>& image) : mImage(image), mFromOriginal(OVTransform::GetIdentityMatrix()) {}

void ImageCut::Crop(const PixelRect& rect) {
    // The cut and the shift must use the same clamped corner. Right and bottom are inclusive,
    // hence the + 1.
    const int left = std::max(rect.left, 0), top = std::max(rect.top, 0);
    mImage = MakeOVRefOfObject<OVMatrix>(*mImage, OVRect_<int>(left, top, rect.right - left + 1, rect.bottom - top + 1),
                                         false);
    OVTransform::AddShiftToOperateMat(*mFromOriginal, left, top);
}

bool ImageCut::WarpToSquare(const OVQuadPoints& corners, PixelRect* square) {
    auto warped = MakeOVRefOfObject<OVMatrix>();
    float upright[4][2];
    OVRef<OVMatrix> transform;
    // A failed warp leaves image and transform as they were.
    if (!WarpQuadToUprightRectangle(*mImage, corners, 1.0f, *warped, upright, &transform)) return false;
    AddWarp(warped, *transform);
    if (square) *square = {int(upright[0][1]), int(upright[2][1]), int(upright[1][0]), int(upright[0][0])};
    return true;
}

bool ImageCut::Enlarge(int factor) {
    auto enlarged = MakeOVRefOfObject<OVMatrix>();
    if (!OVTransform::Scale(*mImage, *enlarged, factor, factor, OVTransform::kLinear)) return false;
    mImage = enlarged;
    OVTransform::AddScaleTimeToOperateMat(*mFromOriginal, factor, factor);
    return true;
}

void ImageCut::AddWarp(const OVRef<OVMatrix>& warped, const OVMatrix& transform) {
    mImage = warped;
    OVTransform::AddPrespectiveMatToOperateMat(*mFromOriginal, transform);
}

OVQuadPoints ImageCut::FromOriginal(const OVQuadPoints& points) const {
    return OVTransform::CalOperatePts(points, mFromOriginal.get());
}

OVQuadPoints ImageCut::ToOriginal(const OVQuadPoints& points) const {
    OVMatrix back(*mFromOriginal);
    // Inverts a copy, as later steps still build on the member; without an inverse the points come
    // back unchanged.
    return back.Invert() ? OVTransform::CalOperatePts(points, &back) : points;
}

}  // namespace orvane::lvx
