#pragma once

#include <array>
#include <optional>
#include <vector>

#include "dpm/dpm_records.h"

namespace orvane::lvx {

// Pixels by grey level.
struct GreySum {
    int sum = 0, count = 0;
    void Add(int grey) {
        sum += grey;
        ++count;
    }
    float Mean() const { return count == 0 ? 0 : static_cast<float>(sum) / count; }
};

// What a module looks like in the grey and in the binary picture.
struct ModuleCellSample {
    OVQuadPoints corners;  // from the top left, clockwise
    GreySum all, inner, ring, top, bottom, left, right;
    std::array<GreySum, 4> quadrants;                 // by the corner in them
    float darkTailMean = 0, brightTailMean = 0;       // of the darkest and brightest 15 %
    int darkPixelCount = 0, darkEdgePixelCount = 0;   // ink in the binary picture
    std::optional<OVPoint_<float>> darkCentroid;      // of ink that hangs together
    float darkDotContrast = 0, lightDotContrast = 0;  // of a dot of mark size around the darkest, brightest place
    std::array<float, 9> blockMeans = {};             // around the darkest place, row by row
};
using ModuleCells = std::vector<std::vector<ModuleCellSample>>;  // rows

// Samples every module of the grid. False when one lies outside the picture.
bool SampleModuleCells(const DPMDecodeContext& context, ModuleCells& cells);

}  // namespace orvane::lvx
