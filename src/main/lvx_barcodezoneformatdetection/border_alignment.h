#pragma once

#include <cstdint>

#include "platform/base/ovquad.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

// Small matrix codes touch their border in few places, and a tilted line may touch as much ink as the true one. Lays
// the four edges of a zone along the ink so that opposite ones run alike and neighbours stand square, unless the ink
// clearly says otherwise. Does nothing without clear paper beside every edge. Ragged ends are those of stacked rows
// that begin with a bar or with a space of one module.
void AlignBorders(const OVMatrix& image, const uint32_t (&sideCodes)[4], float moduleSize, bool hasRaggedEnds,
                  OV_Quad& quad);

}  // namespace orvane::lvx
