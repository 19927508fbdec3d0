/*
 * Holds the images and settings for sampling a DataMatrix symbol and carries located corners
 * through to a module matrix. CreateTransform maps grid positions to image positions,
 * MakeDataMatrixSamplerResult packs corners, transform and grid size into a result, and
 * SampleSamplerResultGrid reads the modules through that transform. The result must therefore have
 * its transform and grid size before it is sampled.
 */
#include "matrix/datamatrix/dm_sampler.h"

#include <algorithm>

#include "main/lvx_img_readbarcode/grid_sampler.h"
#include "platform/base/mathutils.h"
#include "platform/imaging/ov_transform.h"

namespace orvane::lvx {

using matrixcore::ResultPoint;

DMSampler::DMSampler(const OVRef<OVMatrix>& binaryImage, const OVRef<OVMatrix>& greyImage, DecodeHints* hints,
                     const OVContourImg* context, bool isEcc000To140)
    : LVXBarocdeModuleSampler(hints), context(context), isEcc000To140(isEcc000To140) {
    image_ = binaryImage;
    secondImage_ = greyImage;
}

OVRef<OVMatrix> DMSampler::CreateTransform(Point topLeft, Point topRight, Point bottomLeft, Point bottomRight,
                                           int columns, int rows) {
    // Grid coordinates put a module's centre at half a unit: with 10 columns the corner centres
    // lie at 0.5 and 9.5. Both arrays must list the corners in the same order, as they are matched
    // by position.
    const float right = float(columns) - 0.5f, bottom = float(rows) - 0.5f;
    const OVPoint_<float> grid[] = {{0.5f, 0.5f}, {right, 0.5f}, {0.5f, bottom}, {right, bottom}};
    const OVPoint_<float> image[] = {{topLeft->getX(), topLeft->getY()},
                                     {topRight->getX(), topRight->getY()},
                                     {bottomLeft->getX(), bottomLeft->getY()},
                                     {bottomRight->getX(), bottomRight->getY()}};
    return OVTransform::GetPerspectiveTransform(grid, image);
}

OVRef<LVXSamplerResult> MakeDataMatrixSamplerResult(const LVXSamplerResult::Points& corners,
                                                    const OVRef<OVMatrix>& transform, int columns, int rows) {
    const ResultPoint &topLeft = *corners[0], &topRight = *corners[1], &bottomLeft = *corners[2],
                      &bottomRight = *corners[3];
    const auto moduleSize = [](const ResultPoint& a, const ResultPoint& b, int modules) {
        // Rounds to whole pixels: 98 pixels over 10 modules give 9.8 and so 10. The smaller of the
        // two directions becomes the module size.
        return MathUtils::truncate(ResultPoint::distance(a, b) / float(modules) + 0.5f);
    };
    const int size = std::min(moduleSize(topLeft, topRight, columns), moduleSize(bottomRight, topRight, rows));
    const auto result = MakeOVRefOfObject<LVXSamplerResult>(
        LVXSamplerResult::Points{corners[0], corners[1], corners[3], corners[2]}, transform, float(size),
        MathUtils::round(ResultPoint::distance(bottomLeft, bottomRight)),
        MathUtils::round(ResultPoint::distance(bottomLeft, topLeft)), false);
    result->SetModuleGridSize(columns, rows);
    return result;
}

bool SampleSamplerResultGrid(const DMSampler& sampler, const OVRef<LVXSamplerResult>& result,
                             OVRef<OVMatrix>& greyValues) {
    if (!result) return false;
    int confidence = 0;
    OVRef<matrixcore::BitMatrix> modules;
    SampleModuleGrid(sampler, modules, sampler.image_, greyValues,
                     {result->GetModuleColumns(), result->GetModuleRows(), result->GetTransform()},
                     {.tolerateOutside = result->allowOutsideImage_}, &confidence);
    // No matrix means that sampling failed; leaving before the setters keeps the result untouched.
    if (!modules) return false;
    result->SetBitMatrix(modules);
    result->SetConfidence(confidence);
    return true;
}

}  // namespace orvane::lvx
