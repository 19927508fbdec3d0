#pragma once

#include <cstdint>
#include <vector>

#include "main/lvx_img_readbarcode/sampler_result.h"
#include "matrix/datamatrix/dm_sampler.h"
#include "pipeline/code_area.h"

namespace orvane::lvx {

// Finds a DataMatrix symbol in the binary image: extreme points of ink, the solid L among its sides, and the modules
// along the other two. The corners are top left, top right, bottom left, bottom right; none when there is no symbol.
LVXSamplerResult::Points DetectDataMatrixCorners(const DMSampler& sampler, int& columns, int& rows,
                                                 const LVX_CodeArea& codeArea);

struct DataMatrixSearchWindow {
    int left, right, top, bottom;
};
// The code area's box, drawn to the symbol's quiet zone on each side, at most `margin` pixels away.
DataMatrixSearchWindow FindDataMatrixSearchWindow(const DMSampler& sampler, int margin, const LVX_CodeArea& codeArea);

// Whether runs of alternating colour look like a timing side. Merges specks; on true the module width is measured.
bool IsRegularTimingRuns(std::vector<int>& runs, uint8_t firstColour, int shortRunLimit, float& moduleWidth);

OVRef<LVXSamplerResult> BuildDataMatrixSamplerResult(DMSampler& sampler, const LVX_CodeArea& codeArea);

}  // namespace orvane::lvx
