/*
 * Turns a zone with a DotCode symbol into a grid size and a transform, then reads the modules
 * through it. CreateDotCodeSamplerResult looks for the grid's edges, redraws the image upright
 * when it finds them, and settles the size from the estimated grid or else from the side lengths.
 * SampleDotCodeModules has to follow on the same object, because it samples the image_ that the
 * first call may have replaced and needs the transform kept beside it. When no plausible size
 * comes out, the matrix of seen dots serves as the result.
 */
#include <algorithm>
#include <cmath>
#include <cstdint>

#include "main/lvx_img_readbarcode/grid_sampler.h"
#include "matrix/dotcode/dotcode_sampler.h"
#include "pipeline/decode_hints.h"
#include "platform/base/mathutils.h"
#include "platform/imaging/ov_transform.h"

namespace orvane::lvx {
namespace {

using matrixcore::ResultPoint;
constexpr int kLeastModules = 5;

bool IsOdd(int value) { return value % 2 != 0; }

// Upper limits only. 500 x 401 fails although each side is allowed, because the product is 200500.
bool IsGridSize(int columns, int rows) {
    constexpr int kMostOnSide = 6848, kMostModules = 200000;
    return columns <= kMostOnSide && rows <= kMostOnSide && int64_t{columns} * rows <= kMostModules;
}

LVXSamplerResult::Points ToResultPoints(const OVQuadPoints& corners) {
    LVXSamplerResult::Points points;
    for (const OVPoint_<int>& corner : corners) points.push_back(MakeOVRefOfObject<ResultPoint>(corner.x, corner.y));
    return points;
}

}  // namespace

DotCodeSmapler::DotCodeSmapler(const OVRef<OVMatrix>& binaryImage, const OVRef<OVMatrix>& greyImage, DecodeHints* hints)
    : LVXBarocdeModuleSampler(hints) {
    image_ = binaryImage;
    secondImage_ = greyImage;
}

OVRef<OVMatrix> DotCodeSmapler::CreateTransform(Point topLeft, Point topRight, Point bottomLeft, Point bottomRight,
                                                int columns, int rows) {
    return CreateGridTransform(*topLeft, *topRight, *bottomLeft, *bottomRight, columns, rows);
}

// Draws the grid as a rectangle with the same first corner.
void DotCodeSmapler::RectifyImage(const OVQuadPoints& corners, OVQuadPoints& upright) {
    const auto& [p0, p1, p2, p3] = corners;
    // The longer of two opposite sides counts, so neither of them is shrunk.
    const int width = MathUtils::truncate(std::max(p0.DistanceTo(p1), p2.DistanceTo(p3)));
    const int height = MathUtils::truncate(std::max(p0.DistanceTo(p3), p1.DistanceTo(p2)));
    upright = {p0, {p0.x + width, p0.y}, {p0.x + width, p0.y + height}, {p0.x, p0.y + height}};
    const OVRef<OVMatrix> transform = OVTransform::GetPerspectiveTransform(corners, upright);
    const auto rectified = MakeOVRefOfObject<OVMatrix>();
    // Leaves as much room behind the grid as before it. With p0 at (20, 10), a width of 200 and a
    // height of 60, the image becomes 240 x 80. Inverting makes the transform lead from the
    // redrawn image back to the one that came in.
    if (!OVTransform::OVWarpPerspective(*image_, *rectified, *transform, upright[1].x + p0.x, upright[2].y + p0.y,
                                        OVTransform::kNearest) ||
        !transform->Invert()) {
        // image_ has not been replaced yet, so the corners must stay those of the image that came
        // in.
        upright = corners;
        return;
    }
    image_ = rectified;
    mRectifiedToUnrectified = transform;
}

OVRef<LVXSamplerResult> DotCodeSmapler::CreateDotCodeSamplerResult(const LVX_CodeArea& codeArea) {
    const float pitch = codeArea.moduleSize;
    if (!(pitch > 0) || !image_ || image_->empty()) return {};
    const std::optional<OVQuadPoints> edges = FindDotGridEdges(codeArea.GetVertices(), pitch);
    if (IsTimeUp(hints_)) return {};

    OVQuadPoints corners = codeArea.GetVertices();  // in the image that will be sampled
    if (edges) RectifyImage(*edges, corners);
    DotGrid grid = EstimateDotGrid(corners, pitch);
    if (!edges && !grid.corners) {
        // The sum of -2 is even, which sends the size to the calculation from side lengths below.
        grid.columns = grid.rows = -1;
    } else {
        corners = grid.corners.value_or(corners);
        // Two equal numbers have an even sum, so a side that is too short makes the parity test
        // reject the estimate.
        if (std::min(grid.columns, grid.rows) < kLeastModules) grid.rows = grid.columns;
    }
    // Without edges nothing was redrawn, so in both cases these lie in the image that came in.
    cornerPoints = edges.value_or(corners);
    if (dotMatrix && std::min(dotMatrix->width, dotMatrix->height) < kLeastModules) dotMatrix.Reset();

    // Columns and rows of a symbol add up to an odd number.
    const int width = MathUtils::round(static_cast<float>(corners[0].DistanceTo(corners[1])));
    const int height = MathUtils::round(static_cast<float>(corners[0].DistanceTo(corners[3])));
    if (!IsOdd(grid.columns + grid.rows)) {
        // With a pitch of 10, 200 x 70 pixels give 20 x 7, whose sum of 27 is accepted; 200 x 60
        // give 20 x 6 and end at the dot matrix.
        grid.columns = MathUtils::round(width / pitch);
        grid.rows = MathUtils::round(height / pitch);
        if (std::min(grid.columns, grid.rows) < kLeastModules) grid.rows = grid.columns;
    }
    if (IsOdd(grid.columns + grid.rows) && IsGridSize(grid.columns, grid.rows)) {
        const LVXSamplerResult::Points points = ToResultPoints(corners);
        // The points run clockwise, so the bottom left one has index 3 and goes before index 2.
        const OVRef<OVMatrix> transform =
            CreateTransform(points[0], points[1], points[3], points[2], grid.columns, grid.rows);
        const auto result = MakeOVRefOfObject<LVXSamplerResult>(points, transform, pitch, width, height, false);
        result->SetModuleGridSize(grid.columns, grid.rows);
        return result;
    }

    constexpr int kConfidence = 80;
    const LVXSamplerResult::Points points = ToResultPoints(cornerPoints);
    const auto array = MakeOVRefOfObject<OVArray<OVRef<ResultPoint>>>(4);
    std::copy(points.begin(), points.end(), array->data());
    const auto result = MakeOVRefOfObject<LVXSamplerResult>(dotMatrix, array);
    result->moduleSize_ = pitch;
    result->SetConfidence(kConfidence);
    return result;
}

bool DotCodeSmapler::SampleDotCodeModules(const OVRef<LVXSamplerResult>& result, OVRef<OVMatrix>& greyValues) {
    constexpr int kConfidenceOfDots = 90;
    if (!result || result->GetModuleColumns() < 1 || result->GetModuleRows() < 1) return false;
    // Rectifying replaces image_ but not secondImage_, so positions need this transform to reach
    // the second image. The pointer is borrowed from the member, which keeps it alive.
    auxiliaryTransform_ = image_ == secondImage_ ? nullptr : mRectifiedToUnrectified.get();
    OVRef<matrixcore::BitMatrix> bits;
    int confidence = 0;
    SampleModuleGrid(*this, bits, image_, greyValues,
                     {result->GetModuleColumns(), result->GetModuleRows(), result->GetTransform()},
                     {.tolerateOutside = result->allowOutsideImage_}, &confidence);
    // False does not mean an empty result: without sampled bits it holds dotMatrix, with a fixed
    // confidence.
    result->SetBitMatrix(bits ? bits : dotMatrix);
    result->SetConfidence(bits ? confidence : kConfidenceOfDots);
    return static_cast<bool>(bits);
}

}  // namespace orvane::lvx
