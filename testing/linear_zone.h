#pragma once

#include <algorithm>
#include <cmath>
#include <memory>
#include <opencv2/core.hpp>

#include "pipeline/code_area.h"
#include "platform/base/ovref.h"
#include "platform/imaging/ov_matrix.h"
#include "testing/symbol_picture.h"

namespace orvane::testing {

// An upright linear code as its decoder gets it: the code area and the binary image, ink 255.
struct LinearZone {
    explicit LinearZone(const SymbolPicture& picture, int threshold = 128)
        : area(picture.image.cols, picture.image.rows),
          binary(MakeOVRefOfObject<OVMatrix>(picture.image.rows, picture.image.cols, OVMatrix::k8U)) {
        for (int y = 0; y < picture.image.rows; ++y) {
            const uint8_t* grey = picture.image.ptr(y);
            std::transform(grey, grey + picture.image.cols, binary->ptr(y),
                           [threshold](uint8_t value) { return value < threshold ? 255 : 0; });
        }
        OVQuadPoints vertices;
        for (int i = 0; i < 4; ++i) {
            vertices[i] = {std::clamp(static_cast<int>(std::lround(picture.corners[i].x)), 0, picture.image.cols - 1),
                           std::clamp(static_cast<int>(std::lround(picture.corners[i].y)), 0, picture.image.rows - 1)};
        }
        area.SetVertices(vertices);
        area.SetEdges();
        area.SetAngle(0);
        area.moduleSize = static_cast<float>(picture.modulePixels);
    }

    lvx::LVX_CodeArea area;
    OVRef<OVMatrix> binary;
};

}  // namespace orvane::testing
