#pragma once

#include <optional>

#include "pipeline/code_area.h"
#include "platform/base/ovquad.h"
#include "platform/imaging/ov_matrix.h"

// Where the parts of a GS1 composite symbol lie: a linear code, and a two-dimensional component above it. All in
// coordinates of a binary image; module sizes are in its pixels.
namespace orvane::lvx {

// The border of a code near the line, which is edge 0 or 2 of the area.
OV_LineSegmentEnhanced FindBorderNear(const OVMatrix& image, LVX_CodeArea& area, int edge,
                                      const OV_LineSegmentEnhanced& line, int tolerance);

// Moves the upper and lower edge of a linear code outwards as far as its bars reach.
void RefineLinearEdgesByPattern(OVQuadPoints& code, int module, const LVX_CodeArea& zone, const OVMatrix& image);

// Lets the zone take in what is printed above the linear code, and as wide as it is.
void EnlargeZoneAboveLinear(LVX_CodeArea& zone, const OVQuadPoints& code, int module, const OVMatrix& image);

// A component stands apart from an EAN/UPC code: a light band separates them.
std::optional<OVQuadPoints> FindCompositeAboveEanUpc(const OVMatrix& image, const OVQuadPoints& code, int module);

// Gaps that are wider than any space within the part, in modules. No space runs through all rows of a component.
constexpr int kGapBesideComponent = 4, kGapBesideLinear = 10;

// Moves the sides outwards, where a component or the code below it may be wider than its partner. Ends in the first gap
// behind which a neighbour stands.
void WidenComponentQuad(OVQuadPoints& part, const OVMatrix& image, int module, int leastGap);

// Takes the sides of a component back into the gaps behind which neighbours stand. The core is a part of it.
void LeaveOutNeighbours(LVX_CodeArea& component, const OVQuadPoints& core, const OVMatrix& image, int module);

}  // namespace orvane::lvx
