#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>

#include "platform/base/ovpoint.h"
#include "platform/base/ovquad.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

// What the picture shows at the place of an EAN/UPC code that was read.
struct GoodsCodeView {
    enum class Digits { kOthers, kUnclear, kConfirmed };  // compared with the text

    OVQuadPoints corners;  // of the code
    Digits digits = Digits::kUnclear;
    std::string addOnText;  // empty: none that can be read
    OVQuadPoints addOnCorners;
};

// `quad` may be some modules off or hold the add-on as well. Nothing when the bars of the text aren't there, or are
// too faint to tell. The add-on may lie anywhere in the picture.
std::optional<GoodsCodeView> ViewGoodsCode(const OVMatrix& picture, const OVMatrix& pictureToRegion,
                                           const OV_Quad& quad, uint64_t format, const std::string& text,
                                           bool withAddOn);

}  // namespace orvane::lvx
