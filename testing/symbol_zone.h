#pragma once

#include <cmath>

#include "pipeline/code_area.h"
#include "platform/base/ovref.h"
#include "testing/binary_picture.h"
#include "testing/symbol_picture.h"

namespace orvane::testing {

// The outermost pixels of the symbol, the given corner first. Pictures count in pixel borders, zones in pixels.
inline OVQuadPoints OutermostPixels(const Corners& corners, int firstCorner = 0) {
    OVQuadPoints vertices;
    for (int i = 0; i < 4; ++i) {
        const cv::Point2f corner = corners[(firstCorner + i) % 4];
        const cv::Point2f next = corners[(firstCorner + i + 1) % 4] - corner;
        const cv::Point2f previous = corners[(firstCorner + i + 3) % 4] - corner;
        const cv::Point2f pixel = corner + next * (0.5 / cv::norm(next)) + previous * (0.5 / cv::norm(previous));
        vertices[i] = {int(std::lround(pixel.x - 0.5)), int(std::lround(pixel.y - 0.5))};
    }
    return vertices;
}

// A picture after binarization, with the symbol as a locator reports it.
struct SymbolZone {
    SymbolZone(const SymbolPicture& picture, uint32_t groups, int firstCorner = 0)
        : image(Binarize(picture.image)),
          area(MakeOVRefOfObject<lvx::LVX_CodeArea>(image->GetCols(), image->GetRows())) {
        area->SetVertices(OutermostPixels(picture.corners, firstCorner));
        area->formats.groups = groups;
        area->moduleSize = static_cast<float>(picture.modulePixels);
    }

    OVRef<OVMatrix> image;
    OVRef<lvx::LVX_CodeArea> area;
};

}  // namespace orvane::testing
