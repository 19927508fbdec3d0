#pragma once

#include <array>
#include <vector>

#include "dpm/cell_sampling.h"

namespace orvane::lvx {

// What may tell dark modules from light ones. A dot may be darker than the ground, brighter, only ringed or rougher.
enum class CellFeature {
    kMeanGrey,
    kTailContrast,     // brightest less darkest pixels
    kInnerDifference,  // inside less rim
    kTopDifference,    // upper less lower half
    kLeftDifference,
    kDarkDot,
    kAlikeNeighbours,  // blocks around the darkest place that are as dark
    kBlockSpread,
    kFallingDifference,  // upper left less lower right quadrant
    kRisingDifference,   // upper right less lower left quadrant
    kLightDot,
    kDarkTail,
    kInkPixels,  // from here on: features that only tell what a module isn't
    kInkRoundness,
    kInkOffset,  // of its centre from the cell's, -1 without ink
};
constexpr int kCellFeatureCount = 15;
constexpr bool IsCountFeature(CellFeature feature) { return feature >= CellFeature::kInkPixels; }
// Diagonals are judged, but modules are told by the upright differences, which see the same shadows.
constexpr bool IsForModules(CellFeature feature) {
    return feature != CellFeature::kFallingDifference && feature != CellFeature::kRisingDifference;
}

using CellFeatures = std::array<float, kCellFeatureCount>;
CellFeatures ComputeCellFeatures(const ModuleCellSample& cell);

// Modules of a grid, or of a part of one.
class FeatureGrid {
public:
    explicit FeatureGrid(const ModuleCells& cells);
    FeatureGrid(const FeatureGrid& grid, int firstRow, int rows, int firstColumn, int columns);

    int GetRows() const { return static_cast<int>(mRows.size()); }
    int GetColumns() const { return mRows.empty() ? 0 : static_cast<int>(mRows.front().size()); }
    float Get(int row, int column, CellFeature feature) const {
        return mRows[row][column].features[static_cast<int>(feature)];
    }
    int GetPixelCount(int row, int column) const { return mRows[row][column].pixelCount; }
    float GetInkShare(int row, int column) const;
    std::vector<float> GetBorder(int border, CellFeature feature, bool withCorners) const;

private:
    struct Module {
        CellFeatures features;
        int pixelCount;
    };
    std::vector<std::vector<Module>> mRows;
};

// Borders of a grid: 0 the top row, 1 the right column, 2 the bottom row, 3 the left column.
struct BorderRoles {
    std::vector<int> solid, timing;
};
BorderRoles DetectDataMatrixBorderRoles(const FeatureGrid& grid);

struct ValueRange {
    float low = 0, high = 0;
    bool Holds(float value) const { return value >= low && value <= high; }
};

// How well a feature tells dark from light, and by which values.
struct FeatureVerdict {
    CellFeature feature = CellFeature::kMeanGrey;
    bool usable = false;
    float score = 0;
    float darkThreshold = 0, lightThreshold = 0;  // typical values
    ValueRange darkRange, lightRange;             // on the known borders
};
std::vector<FeatureVerdict> EvaluateCellFeatures(const FeatureGrid& grid, const BorderRoles& roles, bool isQR,
                                                 bool noMarks);

}  // namespace orvane::lvx
