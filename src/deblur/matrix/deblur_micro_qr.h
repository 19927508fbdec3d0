#pragma once

#include "deblur/matrix/deblur_qr_base.h"

namespace orvane::lvx {

// Reads Micro QR codes that are too blurred for the sampler of binary images.
class DeblurMicroQRCode : public DeblurQRBase {
public:
    using DeblurQRBase::DeblurQRBase;
    bool Run() override;

private:
    bool FindFinderPattern();
    bool CompleteSquareGrid();
    ModuleGreyLevels MarkAndMeasure(ImageModuleInfo& info) const override;
    void DecodeSampledMatrix() override;
};

}  // namespace orvane::lvx
