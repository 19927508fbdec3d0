#pragma once

#include <vector>

#include "pipeline/code_area.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

// A blot or a scratch breaks the bars it crosses, and what was one code is located in pieces beside each other. Joins
// those whose bars go on between them.
void JoinBrokenRows(std::vector<OVRef<LVX_CodeArea>>& areas, const OVMatrix& binary);

}  // namespace orvane::lvx
