#pragma once

#include <array>

#include "platform/base/ovpoint.h"
#include "platform/base/ovref.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

// Three corners of a quad made into a rectangle: the edge from the corner to the next one is laid
// horizontal, the other one at a right angle, both as long as before. Order: corner, next, opposite, last.
OVQuadPoints LayOutRectangle(const OVPoint_<int>& corner, const OVPoint_<int>& next, const OVPoint_<int>& last);

// The perspective that draws a quad upright, at least 5 pixels inside the picture, with the corner between two
// neighbouring edges at the top left. The lengths of these edges are kept. Never null; zeros for a degenerate quad.
OVRef<OVMatrix> ComputeUprightQuadTransform(const OVQuadPoints& vertices, const std::array<int, 2>& cornerEdges);

}  // namespace orvane::lvx
