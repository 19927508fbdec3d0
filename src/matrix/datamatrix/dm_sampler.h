#pragma once

#include <array>
#include <optional>

#include "main/lvx_img_readbarcode/module_sampler.h"
#include "main/lvx_img_readbarcode/sampler_result.h"
#include "pipeline/decode_hints.h"

namespace orvane::lvx {

struct DataMatrixCorners {
    std::array<OVPoint_<int>, 4> points;  // top left, top right, bottom left, bottom right
    int columns = 0, rows = 0;
};

// Images and settings of one attempt at a DataMatrix symbol.
class DMSampler : public LVXBarocdeModuleSampler {
public:
    // Hints and context may be null; both must outlive the sampler.
    DMSampler(const OVRef<OVMatrix>& binaryImage, const OVRef<OVMatrix>& greyImage, DecodeHints* hints,
              const OVContourImg* context, bool isEcc000To140);
    OVRef<OVMatrix> CreateTransform(Point topLeft, Point topRight, Point bottomLeft, Point bottomRight, int columns,
                                    int rows) override;  // the points are centres of the corner modules
    bool IsStopped() const { return hints_ && hints_->skip; }

    int shortRunLimit = 0;  // longest run on a timing side that is taken for noise
    const OVContourImg* context;
    bool isEcc000To140;                   // odd, square sizes
    LVXSamplerResult::Points cornerList;  // found earlier: top left, top right, bottom left, bottom right
    bool areCornersDetected = false;      // the symbol has been looked for
    std::optional<DataMatrixCorners> detectedCorners;
};

// From the corners top left, top right, bottom left, bottom right; the result keeps them clockwise.
OVRef<LVXSamplerResult> MakeDataMatrixSamplerResult(const LVXSamplerResult::Points& corners,
                                                    const OVRef<OVMatrix>& transform, int columns, int rows);

// Samples the whole grid through the result's transform; on false the result is as it was.
bool SampleSamplerResultGrid(const DMSampler& sampler, const OVRef<LVXSamplerResult>& result,
                             OVRef<OVMatrix>& greyValues);

}  // namespace orvane::lvx
