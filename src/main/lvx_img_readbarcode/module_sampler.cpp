/*
 * Computes the perspective transform from module coordinates to image pixels out of a symbol's
 * four outer corners.
 */
#include "main/lvx_img_readbarcode/module_sampler.h"

#include "platform/imaging/ov_transform.h"

namespace orvane::lvx {

OVRef<OVMatrix> CreateGridTransform(const matrixcore::ResultPoint& topLeft, const matrixcore::ResultPoint& topRight,
                                    const matrixcore::ResultPoint& bottomLeft,
                                    const matrixcore::ResultPoint& bottomRight, int columns, int rows) {
    const float right = float(columns), bottom = float(rows);
    // Both lists pair up by index, row by row and not round the square. Corners are outer edges,
    // so the first module's centre is (0.5, 0.5).
    const OVPoint_<float> grid[] = {{0, 0}, {right, 0}, {0, bottom}, {right, bottom}};
    const OVPoint_<float> image[] = {{topLeft.getX(), topLeft.getY()},
                                     {topRight.getX(), topRight.getY()},
                                     {bottomLeft.getX(), bottomLeft.getY()},
                                     {bottomRight.getX(), bottomRight.getY()}};
    return OVTransform::GetPerspectiveTransform(grid, image);
}

}  // namespace orvane::lvx
