#pragma once

#include <vector>

#include "deblur/bars/oned_debluring.h"
#include "main/lvx_img_readbarcode/records/result.h"
#include "pipeline/code_area.h"
#include "pipeline/decode_hints.h"
#include "platform/base/ovref.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

// The rows of a stacked GS1 DataBar symbol as module counts, one list a row.
struct DeblurredRows {
    std::vector<std::vector<ModuleCountEntry>> entries;
    std::vector<std::vector<CandidateGroup>> groups;
};

// Deblurs one printed row in several ways; each adds its lists to the rows of its own. False when one of them fails.
bool RunDataBarRowDeblurTries(const OVRef<OVMatrix>& rowImage, LVX_CodeArea& area, int row,
                              std::vector<DeblurredRows>& rowsByWay);

OVRef<matrixcore::Result> DecodeStackedDataBarRows(DeblurredRows& rows, const LVX_CodeArea& area, DecodeHints& hints);

}  // namespace orvane::lvx
