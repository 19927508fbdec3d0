#pragma once

#include <vector>

#include "main/lvx_img_readbarcode/module_sampler.h"
#include "main/lvx_img_readbarcode/records/bit_matrix.h"
#include "main/lvx_img_readbarcode/records/result_point.h"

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
