#pragma once

#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

// Whether the image row (or column) at `position` is dark or light between `from` and `to`, against the grey values two
// modules around it. The ends of the line don't count: other parts of the code may begin there.
enum class LineDirection { kRow, kColumn };

bool IsDarkLineAt(const OVMatrix& greyImage, int position, LineDirection direction, int from, int to);
bool IsLightLineAt(const OVMatrix& greyImage, int position, LineDirection direction, int from, int to, int moduleSize);

}  // namespace orvane::lvx
