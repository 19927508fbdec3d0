#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "platform/base/ovquad.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

// What most rows across an EAN/UPC code show.
struct GoodsCodeView {
    uint64_t format = 0;
    int modules = 0;  // of the code's length
    std::string text;
    OVQuadPoints corners;
    std::string addOnText;  // empty: none that can be read
    OVQuadPoints addOnCorners;
};

// Looks along rows through the quad and beyond its ends: it may cover a part of the code, or the add-on as well.
// Nothing when too few rows show a code of one of the formats.
std::optional<GoodsCodeView> ViewGoodsCode(const OVMatrix& picture, const OVMatrix& pictureToRegion,
                                           const OV_Quad& quad, uint64_t formats);

// About where such a code lies when the quad was found without reading it: the quad may cover another part of the code
// and be turned around.
std::optional<OV_Quad> FindGoodsCodeAround(const OVMatrix& picture, const OVMatrix& pictureToRegion,
                                           const OV_Quad& quad, uint64_t formats);

}  // namespace orvane::lvx
