#pragma once

#include "pipeline/code_area.h"
#include "platform/base/ovquad.h"
#include "platform/base/ovref.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane {
class BarcodeScaleModeSetting;
}

namespace orvane::lvx {

constexpr int kReductionsOnly = 128;  // kind of scaling

// Power-like factor (1/32 .. 32) that brings a measured size near the target.
double CalcScaleFactor(int target, float measure);

// Resizes a zone's image towards the module size that the setting asks for. Then the factor is added to operateMatrix
// and scaleProduct and the zone is rescaled in place; otherwise nothing changes. No limit for 0 megapixels.
void ScaleBarcodeImage(const BarcodeScaleModeSetting& setting, const OVRef<OVMatrix>& source, OVRef<OVMatrix>& scaled,
                       OVMatrix& operateMatrix, int kind, const OVRef<LVX_CodeArea>& codeArea, double& scaleProduct,
                       int maxMegapixels);

// Multiplies every coordinate and size that the zone stores.
void ScaleCodeAreaQuad(LVX_CodeArea& codeArea, float factor);

// 1 when every sampled pixel of the quad's bounding box is 0 or 255.
int IsBinaryInQuad(const OVMatrix& image, const OV_Quad& quad);

}  // namespace orvane::lvx
