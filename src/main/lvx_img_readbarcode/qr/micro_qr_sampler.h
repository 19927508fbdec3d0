/*
 * Declares the step from a binary image to the sampled modules of one Micro QR symbol.
 * SampleMicroQRCode sets up the sampler class for a single call; the class supplies the images and
 * the perspective transform from module to image coordinates.
 */
#pragma once

#include <vector>

#include "main/lvx_img_readbarcode/module_sampler.h"
#include "main/lvx_img_readbarcode/sampler_result.h"
#include "pipeline/code_area.h"

namespace orvane::lvx {

class LVXMicroQRModuleSampler : public LVXBarocdeModuleSampler {
public:
    LVXMicroQRModuleSampler(OVRef<OVMatrix> binaryImage, OVRef<OVMatrix> greyImage, DecodeHints* hints);

    OVRef<OVMatrix> CreateTransform(Point topLeft, Point topRight, Point bottomLeft, Point bottomRight, int columns,
                                    int rows) override;  // outer corners
};

// results holds the sampled symbol of the code area, or nothing.
void SampleMicroQRCode(std::vector<OVRef<LVXSamplerResult>>& results, OVRef<OVMatrix>& binaryImage,
                       OVRef<OVMatrix>& greyImage, OVRef<OVMatrix>& moduleGrey, LVX_CodeArea* codeArea,
                       DecodeHints* hints);

}  // namespace orvane::lvx
