#pragma once

#include "platform/base/exported.h"
#include "platform/base/ovlinesegment.h"
#include "platform/base/ovpoint.h"

// Lines beyond the ends of their segments.
namespace ORVANE_EXPORTED orvane {

// Where lines through a and b cross; false for parallel ones.
bool CrossLines(const OVPoint_<double>& a, const OVPoint_<double>& directionOfA, const OVPoint_<double>& b,
                const OVPoint_<double>& directionOfB, OVPoint_<double>& crossing);
// False for parallel lines and segments without length.
bool CrossInfiniteLines(const OV_LineSegment& a, const OV_LineSegment& b, OVPoint_<double>& crossing);

// Narrows [from, to] to the stretch of `through` + t * `direction` within [0, width - 1] x [0, height - 1].
bool ClipToImage(const OVPoint_<double>& through, const OVPoint_<double>& direction, int width, int height,
                 double& from, double& to);

// Direction of a vector: domain 360 a direction, 180 an orientation, 90 the angle to the x axis.
int CalcDegreesOfVector(double dx, double dy, int domain);

}  // namespace orvane
