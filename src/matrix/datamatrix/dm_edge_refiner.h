#pragma once

#include "pipeline/decode_hints.h"
#include "platform/base/ovlinesegment.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

enum DataMatrixSideKind : int { DMSK_SOLID = 0, DMSK_TIMING = 1 };

// Moves one side of a symbol onto its true place, by ink for a solid side and by regular modules for a timing side.
// The side may have moved on false as well. `axis` is that across the side; it matters for bent symbols only, where
// both ends are searched along it. Hints and context may be null.
bool RefineDataMatrixCorners(const OVMatrix& image, const DecodeHints* hints, OV_LineSegmentEnhanced& side, int axis,
                             float moduleSize, int sideKind, const OVContourImg* context);

}  // namespace orvane::lvx
