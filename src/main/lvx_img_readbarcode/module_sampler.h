#pragma once

#include "main/lvx_img_readbarcode/records/result_point.h"
#include "platform/base/ovobjectbase.h"
#include "platform/base/ovref.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

struct DecodeHints;

class LVXBarocdeModuleSampler : public OVObjectBase {
public:
    explicit LVXBarocdeModuleSampler(DecodeHints* hints) : hints_(hints) {}
    // Grid to image, from the corners top-left, top-right, bottom-left, bottom-right.
    using Point = OVRef<matrixcore::ResultPoint>;
    virtual OVRef<OVMatrix> CreateTransform(Point topLeft, Point topRight, Point bottomLeft, Point bottomRight,
                                            int columns, int rows) = 0;

    OVRef<OVMatrix> image_;                   // binarised
    OVRef<OVMatrix> secondImage_;             // grey
    OVMatrix* auxiliaryTransform_ = nullptr;  // DotCode only: sampled position to position in the grey image
    DecodeHints* hints_;
};

// Transform of a grid whose outer corners are these points.
OVRef<OVMatrix> CreateGridTransform(const matrixcore::ResultPoint& topLeft, const matrixcore::ResultPoint& topRight,
                                    const matrixcore::ResultPoint& bottomLeft,
                                    const matrixcore::ResultPoint& bottomRight, int columns, int rows);

}  // namespace orvane::lvx
