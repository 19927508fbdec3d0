#pragma once

#include <optional>

#include "platform/base/exported.h"
#include "platform/imaging/datamatrix_corner.h"
#include "platform/imaging/ov_matrix.h"

namespace ORVANE_EXPORTED orvane {

struct BentCorner {
    SolidCorner arms;
    double module;
};
// The solid sides of a DataMatrix code on bent paper, by the outline of their blob. Nothing where no modules
// alternate along the other two sides.
std::optional<BentCorner> FindBentCorner(const OVMatrix& binary, ContourPoints outline);

}  // namespace orvane
