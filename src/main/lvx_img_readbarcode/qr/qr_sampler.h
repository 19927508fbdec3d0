#pragma once

#include <vector>

#include "main/lvx_img_readbarcode/module_sampler.h"
#include "main/lvx_img_readbarcode/qr/pattern_records.h"
#include "main/lvx_img_readbarcode/qr/qr_version.h"
#include "main/lvx_img_readbarcode/records/result_point.h"
#include "main/lvx_img_readbarcode/sampler_result.h"
#include "pipeline/code_area.h"

namespace orvane::lvx {

class LVXQRModuleSampler : public LVXBarocdeModuleSampler {
public:
    LVXQRModuleSampler(OVRef<OVMatrix> binaryImage, OVRef<OVMatrix> greyImage, DecodeHints* hints, bool model1Enabled);

    // Finder-pattern centres, and the alignment pattern nearest to the bottom-right corner or an empty reference.
    OVRef<OVMatrix> CreateTransform(Point topLeft, Point topRight, Point bottomLeft, Point alignment, int columns,
                                    int rows) override;

    bool model1Enabled_;  // Model 1 symbols have no alignment patterns: none are searched
};

// Fills the list with the possible readings of the code area, the likeliest first. Their modules are not
// sampled yet. options: PM_ values; keepDetails: finder patterns and local module sizes are kept as well.
void RunQRModuleSampling(LVXQRModuleSampler& sampler, std::vector<OVRef<LVXSamplerResult>>& results,
                         const LVX_CodeArea& codeArea, bool keepDetails, int options);

// Near the estimated place, at most allowanceFactor modules away on either axis; empty when there is none.
OVRef<matrixcore::qrcode::AlignmentPattern> FindAlignmentInRegion(const LVXQRModuleSampler& sampler, float moduleSize,
                                                                  int estimatedX, int estimatedY,
                                                                  float allowanceFactor);

}  // namespace orvane::lvx

namespace matrixcore::qrcode {

// Module coordinates to image pixels; alignment may be null.
OVRef<OVMatrix> CreateTransform(const ResultPoint& topLeft, const ResultPoint& topRight, const ResultPoint& bottomLeft,
                                const ResultPoint* alignment, int columns, int rows);

// Positions of the alignment patterns along one axis; tableId = version - 2, as in a sampling result.
// Empty for other values.
const std::vector<int>& AlignmentPatternPositions(int tableId);

}  // namespace matrixcore::qrcode
