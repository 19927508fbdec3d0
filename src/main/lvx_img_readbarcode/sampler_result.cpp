/*
 * Carries the outcome of sampling a symbol. Each constructor fills a different part: corners with
 * a transform and a size, a finished bit matrix with its points, or a grid of dots. The setters
 * replace single parts later, and the dot getters hand out pointers into the object instead of
 * copies.
 */
#include "main/lvx_img_readbarcode/sampler_result.h"

#include <algorithm>

namespace orvane::lvx {

using matrixcore::ResultPoint;

LVXSamplerResult::LVXSamplerResult(const Points& cornerPoints, OVRef<OVMatrix> transform, float moduleSize, int width,
                                   int height, bool allowOutsideImage)
    : allowOutsideImage_(allowOutsideImage),
      cornerPoints_(cornerPoints),
      transform_(std::move(transform)),
      moduleSize_(moduleSize),
      width_(width),
      height_(height) {}

LVXSamplerResult::LVXSamplerResult(OVRef<matrixcore::BitMatrix> bitMatrix,
                                   OVRef<OVArray<OVRef<matrixcore::ResultPoint>>> points)
    : bitMatrix_(std::move(bitMatrix)) {
    if (!points) return;
    // Keeps all points given, be they fewer or more than four; only SetCornerPoints cuts the list.
    cornerPoints_.assign(points->data(), points->data() + points->size());

    const Points& p = cornerPoints_;
    // The size needs four corners that aren't null. Otherwise width and height keep their
    // defaults, though the points are stored.
    if (p.size() < 4 || !std::all_of(p.begin(), p.begin() + 4, [](const auto& point) { return bool(point); })) return;
    // Mean of two opposite sides, cut to a whole number. The corners must go round the outline:
    // (0,0), (10,0), (10,20), (0,20) give width 10 and height 20.
    width_ = static_cast<int>((ResultPoint::distance(*p[0], *p[1]) + ResultPoint::distance(*p[2], *p[3])) * 0.5f);
    height_ = static_cast<int>((ResultPoint::distance(*p[1], *p[2]) + ResultPoint::distance(*p[3], *p[0])) * 0.5f);
}

// gridSize holds rows first and columns second, the reverse of SetModuleGridSize.
LVXSamplerResult::LVXSamplerResult(std::vector<OVPoint_<float>>&& dotGridPoints, std::vector<DotMark>&& dotMarks,
                                   const int gridSize[2], bool dotParity, std::vector<int>&& dotIndices,
                                   const int dotGridOffset[2])
    : moduleColumns_(gridSize[1]),
      moduleRows_(gridSize[0]),
      dotGridPoints_(std::move(dotGridPoints)),
      dotMarks_(std::move(dotMarks)),
      dotParity_(dotParity),
      dotIndices_(std::move(dotIndices)),
      dotGridOffset_{dotGridOffset[0], dotGridOffset[1]} {}

void LVXSamplerResult::SetModuleGridSize(int columns, int rows) {
    moduleColumns_ = columns;
    moduleRows_ = rows;
}

bool LVXSamplerResult::SetCornerPoints(const Points& points) {
    // The corners set before stay in place when there are too few.
    if (points.size() < 4) return false;
    cornerPoints_ = Points(points.begin(), points.begin() + 4);
    return true;
}

void LVXSamplerResult::SetGridLines(const Points& columns, const Points& rows) {
    gridLines_.first = columns;
    gridLines_.second = rows;
}

void LVXSamplerResult::SetSampleValues(const std::vector<std::pair<int, int>>& value) { sampleValues_ = value; }

// The pointers lead to the members themselves: changes made through them alter this object, and
// they end with it. The parity is a copy.
void LVXSamplerResult::GetDotData(std::vector<OVPoint_<float>>** gridPoints, std::vector<DotMark>** marks,
                                  bool* parity) {
    *gridPoints = &dotGridPoints_;
    *marks = &dotMarks_;
    *parity = dotParity_;
}

void LVXSamplerResult::GetDotGridInfo(std::vector<int>** indices, int offset[2]) {
    *indices = &dotIndices_;
    offset[0] = dotGridOffset_[0];
    offset[1] = dotGridOffset_[1];
}

}  // namespace orvane::lvx
