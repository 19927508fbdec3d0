#pragma once

#include "platform/base/ovquad.h"
#include "platform/base/ovref.h"
#include "platform/imaging/ov_matrix.h"

namespace matrixcore::pdf417 {

using orvane::OVMatrix;
using orvane::OVRef;

// Turned by 180 degrees: a copy of a picture, and a zone in it.
OVRef<OVMatrix> TurnUpsideDown(const OVMatrix& image);
orvane::OV_Quad TurnUpsideDown(const orvane::OV_Quad& codeArea, const OVMatrix& image);

}  // namespace matrixcore::pdf417
