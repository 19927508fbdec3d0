/*
 * Crops, warps and turns a picture while keeping its two images, the bull's-eye, the cluster
 * points and the transform in step, so that MapToZone can lead corners back. The pitch is left
 * alone, so it has to be estimated anew after a warp.
 */
#include "matrix/maxicode/maxicode_picture.h"

#include "platform/base/mathutils.h"
#include "platform/imaging/ov_transform.h"

namespace orvane::lvx {
namespace {

// Mixing neighbours would bring values between the two of a binary image.
int InterpolationFor(const OVMatrix& grey) { return grey.IsBinary() ? OVTransform::kNearest : OVTransform::kLinear; }

}  // namespace

void MaxiCodePicture::Crop(const OVRect_<int>& area) {
    binary = MakeOVRefOfObject<OVMatrix>(*binary, area);
    grey = MakeOVRefOfObject<OVMatrix>(*grey, area);
    centre.Set(centre.x - area.x, centre.y - area.y);
    for (OVPoint_<int>& point : orientation.points) point.Set(point.x - area.x, point.y - area.y);
    OVTransform::AddShiftToOperateMat(*transform, area.x, area.y);
}

bool MaxiCodePicture::Warp(const OVMatrix& step, int width, int height) {
    const auto newBinary = MakeOVRefOfObject<OVMatrix>(), newGrey = MakeOVRefOfObject<OVMatrix>();
    // Both images have to succeed before a member changes; a failure leaves the picture as it was.
    if (!OVTransform::OVWarpPerspective(*binary, *newBinary, step, width, height, OVTransform::kNearest) ||
        !OVTransform::OVWarpPerspective(*grey, *newGrey, step, width, height, InterpolationFor(*grey))) {
        return false;
    }
    binary = newBinary;
    grey = newGrey;
    OVTransform::OVPerspectiveTransform(OVPoint_<int>(centre), centre, &step);
    for (OVPoint_<int>& point : orientation.points) {
        OVTransform::OVPerspectiveTransform(OVPoint_<int>(point), point, &step);
    }
    OVTransform::AddPrespectiveMatToOperateMat(*transform, step);
    return true;
}

bool MaxiCodePicture::Rotate(int degrees) {
    const auto newBinary = MakeOVRefOfObject<OVMatrix>(), newGrey = MakeOVRefOfObject<OVMatrix>();
    OVMatrix step;
    // Gives the one matrix that moves the points of both images, so the two must have the same
    // size.
    if (!OVTransform::Rotate(*binary, *newBinary, degrees, OVTransform::kNearest, &step) ||
        !OVTransform::Rotate(*grey, *newGrey, degrees, InterpolationFor(*grey))) {
        return false;
    }
    binary = newBinary;
    grey = newGrey;
    // Both new coordinates are worked out from the old ones before p is assigned.
    const auto map = [m = step.GetMat()](OVPoint_<int>& p) {
        p = {MathUtils::truncate(m[0] * p.x + m[1] * p.y + m[2]), MathUtils::truncate(m[3] * p.x + m[4] * p.y + m[5])};
    };
    map(centre);
    for (OVPoint_<int>& point : orientation.points) map(point);
    OVTransform::AddRotateMatToOperateMat(*transform, step);
    return true;
}

OVQuadPoints MaxiCodePicture::MapToZone(const OVQuadPoints& corners) const {
    OVMatrix toZone(*transform);
    // A transform that can't be inverted gives the corners back unmapped.
    return toZone.Invert() ? OVTransform::CalOperatePts(corners, &toZone) : corners;
}

}  // namespace orvane::lvx
