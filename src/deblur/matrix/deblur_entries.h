#pragma once

#include "deblur/grid/deblur_types.h"
#include "main/lvx_img_readbarcode/records/result.h"
#include "pipeline/decode_hints.h"

namespace orvane::lvx {

// Entries of the module function table. The rectangle bounds the located code; an empty result = not decoded.
void RunDeblurQRCode(OVRef<matrixcore::Result>& out, const OVMatrix* greyImage, const PixelRect& rect, float moduleSize,
                     bool model1, DecodeHints* hints, OVContourImg* contourImage, bool gridOption);
void RunDeblurMicroQRCode(OVRef<matrixcore::Result>& out, const OVMatrix* greyImage, const PixelRect& rect,
                          float moduleSize, DecodeHints* hints, OVContourImg* contourImage);
// The size hint is columns, rows; -1 = none.
void RunDeblurDataMatrix(OVRef<matrixcore::Result>& out, const OVMatrix* greyImage, const PixelRect& rect,
                         float moduleSize, bool ecc000, const int sizeHint[2], DecodeHints* hints,
                         OVContourImg* contourImage);

// The outer corners of the bull's-eye, clockwise from the top left.
void RunDeblurAztecCode(OVRef<matrixcore::Result>& out, const OVMatrix* greyImage, const PixelRect& rect,
                        const OVQuadPoints& corners, bool fullRange, DecodeHints* hints, OVContourImg* contourImage);

}  // namespace orvane::lvx
