#pragma once

#include <vector>

#include "main/lvx_img_readbarcode/module_sampler.h"
#include "main/lvx_img_readbarcode/records/bit_matrix.h"
#include "main/lvx_img_readbarcode/records/result_point.h"

namespace orvane::lvx {

// Modules of a symbol's grid, and where they lie in the image.
struct ModuleBlock {
    int columns, rows;
    OVRef<OVMatrix> transform;  // from the whole grid to the image
    int columnOffset = 0, rowOffset = 0;
};

struct SamplingRules {
    bool majority3x3 = false;          // dark needs 6 of 9 pixels
    bool truncateCoordinates = false;  // pixel = whole part, else rounded
    bool tolerateOutside = false;      // modules outside the image are light
    bool scoresTarget = false;         // the target is only scored against the grey values, and returned
};

// Samples a block of modules: colours from the binary image, into the target if there is one; grey values from the
// sampler's grey image into moduleGrey, which is made anew when it is smaller than the block. out is empty when a
// module centre lies outside the image.
void SampleModuleGrid(const LVXBarocdeModuleSampler& sampler, OVRef<matrixcore::BitMatrix>& out,
                      const OVRef<OVMatrix>& binarized, OVRef<OVMatrix>& moduleGrey, const ModuleBlock& block,
                      const SamplingRules& rules, int* confidence, OVRef<matrixcore::BitMatrix> target = {});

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
