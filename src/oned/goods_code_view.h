#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "platform/base/ovquad.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

// What most rows across an EAN/UPC code show.
struct GoodsCodeView {
    std::string text;
    OVQuadPoints corners;
    std::string addOnText;  // empty: none that can be read
    OVQuadPoints addOnCorners;
};

// Looks along rows through the quad and beyond its ends: it may cover a part of the code, or the add-on as well.
// Nothing when too few rows show a code of the format.
std::optional<GoodsCodeView> ViewGoodsCode(const OVMatrix& picture, const OVMatrix& pictureToRegion,
                                           const OV_Quad& quad, uint64_t format);

}  // namespace orvane::lvx
