#pragma once

#include <span>
#include <vector>

#include "deblur/bars/oned_debluring.h"
#include "main/lvx_img_readbarcode/records/result.h"
#include "pipeline/code_area.h"
#include "pipeline/decode_hints.h"
#include "platform/base/ovref.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

// Bars and spaces of a row, the sentinel behind them, and the grey profile that they were found in.
struct RowProfile {
    std::vector<double> values;
    std::vector<OneDDeblurElement> elements;
};

// The rows of a stacked GS1 DataBar symbol as module counts, one list a row.
struct DeblurredRows {
    std::vector<std::vector<ModuleCountEntry>> entries;
    std::vector<std::vector<CandidateGroup>> groups;
    std::vector<RowProfile> profiles;
};

// Whether the widths of a GS1 DataBar text look like the profile, and no others more so. The first one is that of the
// element `first`; the guards beside them aren't part of the text. A check value lets one wrong text in 79 pass.
bool ExplainsDataBar(std::span<const double> profile, const std::vector<OneDDeblurElement>& elements, int first,
                     const std::vector<int>& widths);

// Deblurs one printed row in several ways; each adds its lists to the rows of its own. False when one of them fails.
bool RunDataBarRowDeblurTries(const OVRef<OVMatrix>& rowImage, LVX_CodeArea& area,
                              std::vector<DeblurredRows>& rowsByWay);

OVRef<matrixcore::Result> DecodeStackedDataBarRows(DeblurredRows& rows, const LVX_CodeArea& area, DecodeHints& hints);

}  // namespace orvane::lvx
