#pragma once

#include "localization/locators/scans/row_pair_builders.h"
#include "platform/base/ovpoint.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

// Finds the ends of a low row of bars, such as those of stacked codes. The corners are those of a part of it and move
// to the whole row's; the angle is the one of reading. The lists stay empty when the row has no ends that fit together.
RowPairFindings BuildStackedZone(const OVMatrix& binary, OVQuadPoints& corners, int quietLimit, int angle);

}  // namespace orvane::lvx
