/*
 * Scores how sharply a decoded symbol shows in its region image. The quad around it is warped to
 * an upright grayscale picture of the result's width and height, and the brightness steps between
 * neighbouring pixels are added up. The module matrix gives the sum that pure black and white
 * would reach at that size, and the score is the share of it in percent.
 */
#include "pipeline/result_clarity.h"

#include <algorithm>
#include <cstdint>
#include <cstdlib>

#include "platform/imaging/image_limits.h"
#include "platform/imaging/ov_color.h"
#include "platform/imaging/ov_transform.h"

namespace orvane::lvx {
namespace {

// Sums of the steps between neighbours of an upright picture.
int64_t SumSteps(const OVMatrix& picture) {
    int64_t sum = 0;
    for (int y = 0; y < picture.GetRows(); ++y) {
        const unsigned char* row = picture.ptr(y);
        // Row 0 stands in as its own upper neighbour, so it adds no vertical steps.
        const unsigned char* above = picture.ptr(std::max(y - 1, 0));
        for (int x = 0; x < picture.GetCols(); ++x) {
            sum += std::abs(row[x] - above[x]) + (x > 0 ? std::abs(row[x] - row[x - 1]) : 0);
        }
    }
    return sum;
}

// Changes of colour down the columns and along the rows of the modules, with those to the paper around them.
struct ModuleSteps {
    int64_t vertical = 0, horizontal = 0;
};

ModuleSteps CountModuleSteps(const matrixcore::BitMatrix& modules) {
    const int width = int(modules.width), height = int(modules.height);
    const auto isClear = [&modules](int x, int y) { return modules.get(x, y) ? 0 : 1; };
    ModuleSteps steps;
    for (int x = 0; x < width; ++x) {
        steps.vertical += isClear(x, 0) + isClear(x, height - 1);
        for (int y = 1; y < height; ++y) steps.vertical += std::abs(isClear(x, y - 1) - isClear(x, y));
    }
    for (int y = 0; y < height; ++y) {
        for (int x = 1; x < width; ++x) steps.horizontal += std::abs(isClear(x - 1, y) - isClear(x, y));
        if (y > 0) steps.horizontal += isClear(0, y) + isClear(width - 1, y);
    }
    return steps;
}

}  // namespace

int CalcResultClarity(const matrixcore::Result& result, const OVRef<OVMatrix>& regionImage, const OV_Quad& quad) {
    const int width = result.width, height = result.height;
    if (!regionImage || regionImage->empty() || !result.moduleMatrix || width < 1 || height < 1 ||
        int64_t(width) * height > kMaxWarpPixels) {
        return -1;
    }
    const matrixcore::BitMatrix& modules = *result.moduleMatrix;
    // Both counts are divisors further down.
    if (int(modules.width) < 1 || int(modules.height) < 1) return -1;

    // The corners go round from the top left by way of the top right, and pair by index with the
    // quad's vertices.
    const OVQuadPoints upright{{{0, 0}, {width - 1, 0}, {width - 1, height - 1}, {0, height - 1}}};
    const OVRef<OVMatrix> transform = OVTransform::GetPerspectiveTransform(quad.GetVertices(), upright);
    OVMatrix picture;
    if (!OVTransform::OVWarpPerspective(*OVColor::Gray(regionImage), picture, *transform, width, height)) return -1;

    const ModuleSteps steps = CountModuleSteps(modules);
    // A change in one module column shows in as many pixel columns as a module is wide: with 21
    // modules over 210 pixels, 40 changes make 400 steps of up to 255 each.
    const float verticalSteps = float(steps.vertical) * (float(width) / float(int(modules.width)));
    const float horizontalSteps = float(steps.horizontal) * (float(height) / float(int(modules.height)));
    const int64_t perfect = (int64_t(verticalSteps) + int64_t(horizontalSteps)) * 255;
    // Modules without a counted change leave nothing to divide by.
    if (perfect == 0) return 0;
    // Noise can add steps that the modules do not have, hence the cap.
    return std::min(100, static_cast<int>(float(SumSteps(picture)) / float(perfect) * 100));
}

}  // namespace orvane::lvx
