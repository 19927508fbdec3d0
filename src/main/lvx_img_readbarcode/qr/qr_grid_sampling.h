#pragma once

#include <vector>

#include "main/lvx_img_readbarcode/qr/qr_sampler.h"
#include "main/lvx_img_readbarcode/records/bit_matrix.h"
#include "main/lvx_img_readbarcode/sampler_result.h"
#include "platform/base/ovpoint.h"

namespace orvane::lvx {

// Samples a candidate's modules into it. One that can't be sampled is cleared unless keepOnFailure is set.
void SampleQRCandidate(const LVXQRModuleSampler& sampler, OVRef<LVXSamplerResult>& candidate,
                       OVRef<OVMatrix>& moduleGrey, bool keepOnFailure);

// Part of the alignment grid between positions top..bottom, left..right; -1 and the number of rows or columns are
// the edges of the symbol.
struct AlignmentRectangle {
    int top, bottom, left, right;
    bool inner;  // no side is an edge of the symbol
};
// The best rectangle of confirmed patterns around one cell of the grid; false when there is none.
bool FindAlignmentCellRectangle(int row, int column, int rows, int columns,
                                const std::vector<OVPoint_<float>>& gridPoints, AlignmentRectangle& out);

}  // namespace orvane::lvx
