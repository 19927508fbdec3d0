#pragma once

#include <algorithm>
#include <vector>

#include "main/lvx_img_readbarcode/bit_matrix.h"
#include "main/lvx_img_readbarcode/result_point.h"
#include "matrix/module_sampler.h"

namespace orvane::lvx {

// Samples the block of columns x rows modules whose first module is (columnOffset, rowOffset): colours from
// the binary image, grey values from the sampler's grey image into moduleGrey, which is made anew when it is
// smaller than the block. out is empty when a module centre lies outside the image.
//   majority3x3            dark needs 6 of 9 pixels
//   truncateCoordinates    pixel = whole part, else rounded
//   tolerateOutside        modules outside the image are light
//   target                 the modules are written into it
//   scoreGivenMatrix       target is only scored against the grey values, and returned
void SampleModuleGrid(const LVXBarocdeModuleSampler& sampler, OVRef<matrixcore::BitMatrix>& out,
                      const OVRef<OVMatrix>& binarized, OVRef<OVMatrix>& moduleGrey, int columns, int rows,
                      const OVRef<OVMatrix>& transform, int* confidence, bool majority3x3, bool truncateCoordinates,
                      bool tolerateOutside, int columnOffset = 0, int rowOffset = 0,
                      OVRef<matrixcore::BitMatrix> target = {}, bool scoreGivenMatrix = false);

// Between the centres of pixels, which have whole numbers.
inline float GreyAt(const OVMatrix& image, const OVPoint_<float>& place) {
    // A place that is no number isn't above 0 either.
    const float x = place.x > 0 ? std::min(place.x, float(image.GetCols() - 1)) : 0;
    const float y = place.y > 0 ? std::min(place.y, float(image.GetRows() - 1)) : 0;
    const int left = int(x), top = int(y);
    const int right = std::min(left + 1, image.GetCols() - 1), bottom = std::min(top + 1, image.GetRows() - 1);
    const uint8_t *upper = image.ptr(top), *lower = image.ptr(bottom);
    const float shareX = x - float(left), shareY = y - float(top);
    const float above = float(upper[left]) + shareX * float(upper[right] - upper[left]);
    const float below = float(lower[left]) + shareX * float(lower[right] - lower[left]);
    return above + shareY * (below - above);
}

// Samples between the pixels of a grey image, against the modules around: reads modules of two pixels, which a binary
// image has lost. Empty without image, modules or transform.
OVRef<matrixcore::BitMatrix> SampleModulesFromGrey(const OVMatrix& grey, int columns, int rows,
                                                   const OVRef<OVMatrix>& transform);

// Puts points one pixel outside onto the border. False when one lies farther out and that is not tolerated;
// tolerated ones get x = -1.
bool ClampPointsToImage(const OVRef<OVMatrix>& image, std::vector<OVPoint_<float>>& points, bool truncateCoordinates,
                        bool tolerateOutside);

// How well the grey values of the modules agree with their colours, 0..100.
int ScoreModuleMatrix(const OVRef<OVMatrix>& moduleGrey, const OVRef<matrixcore::BitMatrix>& matrix);

// Samples where the measured column and row centres cross. Both lists hold a point for each column and row.
void SampleGridByInverseMapping(OVRef<matrixcore::BitMatrix>& out, const OVRef<OVMatrix>& binarized, int columns,
                                int rows, const OVRef<OVMatrix>& transform,
                                const std::vector<OVRef<matrixcore::ResultPoint>>& columnPoints,
                                const std::vector<OVRef<matrixcore::ResultPoint>>& rowPoints);

// Appends the mapped points; nothing without a transform.
void TransformPointsPerspective(const std::vector<OVPoint_<float>>& points, std::vector<OVPoint_<float>>& out,
                                const OVMatrix* transform);

}  // namespace orvane::lvx
