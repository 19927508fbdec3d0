/*
 * Matches measured module counts against the ECC 200 version list and fills a symbol's module
 * matrix region by region. Both size functions let the longer side count as columns, ask the same
 * search for a list index and turn the result back where the symbol stands upright. The size
 * classes are told apart by that index too, so the order of the table in dm_version.cpp must agree
 * with the limits here. Sampling doesn't use the search; it relies on the region layout and grid
 * points already stored in the result.
 */
#include "matrix/datamatrix/dm_sizes.h"

#include <algorithm>
#include <climits>
#include <cstdlib>
#include <utility>

#include "main/lvx_img_readbarcode/grid_sampler.h"
#include "matrix/datamatrix/dm_sampler.h"
#include "matrix/datamatrix/dm_version.h"
#include "pipeline/decode_hints.h"
#include "platform/imaging/ov_transform.h"
#include "settings/mode_values.h"

namespace orvane::lvx {

using matrixcore::datamatrix::DMVersion;

namespace {

// Where the version list changes from squares to rectangles, and to those of the extension.
constexpr int kFirstRectangle = 24, kFirstExtension = 30, kFirstExtensionWithTallRows = 38;

// Adds up how far columns and rows are off and keeps the smallest sum. The comparison is strict,
// so on a tie the earlier version stays: 17 x 17 is 2 off from both 16 x 16 and 18 x 18 and yields
// 16 x 16. Expects the longer side as columns.
int FindNearestVersion(int columns, int rows, int& distance) {
    static const std::vector<OVRef<DMVersion>> versions = DMVersion::getAllVersions();
    int nearest = 0;
    distance = INT_MAX;
    for (size_t i = 0; i < versions.size(); ++i) {
        // In 64 bits the differences can't overflow, and a sum that gets past the check below is
        // under INT_MAX, so the cast to int keeps its value.
        const int64_t off = std::abs(int64_t{columns} - versions[i]->symbolSizeColumns) +
                            std::abs(int64_t{rows} - versions[i]->symbolSizeRows);
        if (off >= distance) continue;
        distance = int(off);
        nearest = int(i);
    }
    return nearest;
}

DataMatrixGridSize SizeOfVersion(int index) {
    static const std::vector<OVRef<DMVersion>> versions = DMVersion::getAllVersions();
    return {versions[index]->symbolSizeColumns, versions[index]->symbolSizeRows};
}

// Takes the zero-based list index, not the version number, which is one higher. The default class
// leaves out indices 30 to 37, the extension's sizes with 8 or 12 rows.
bool ClassHolds(int sizeClass, int version) {
    switch (sizeClass) {
        case DMS_DEFAULT:
            return version < kFirstExtension || version >= kFirstExtensionWithTallRows;
        case DMS_ALL:
            return true;
        case DMS_SQUARE:
            return version < kFirstRectangle;
        case DMS_RECTANGLE:
            return version >= kFirstRectangle && version < kFirstExtension;
        case DMS_DMRE:
            return version >= kFirstExtension;
        default:
            return false;
    }
}

// Grid points lie on the centres of the bottom-left modules of their regions, and on those of the last modules at the
// top and right; with deformation resisted they are corners of modules.
std::array<OVPoint_<float>, 4> GridCornersOfRegion(const LVXSamplerResult& result, int left, int top,
                                                   bool isModuleCorner) {
    const float x0 = float(left), y0 = float(top);
    const float x1 = x0 + float(result.regionWidth_), y1 = y0 + float(result.regionHeight_);
    if (isModuleCorner) return {{{x0, y0}, {x1, y0}, {x0, y1}, {x1, y1}}};
    // With 2 x 2 regions of 16 modules, the upper regions reach from 0.5 to 15.5 and the lower
    // ones from 15.5 to 31.5, so neighbours meet on one line. Crosswise they meet at 16.5, and the
    // min holds the last region at 31.5 instead of 32.5.
    const float upper = top == 0 ? 0.5f : y0 - 0.5f;
    const float right = std::min(x1 + 0.5f, float(result.GetModuleColumns()) - 0.5f);
    return {{{x0 + 0.5f, upper}, {right, upper}, {x0 + 0.5f, y1 - 0.5f}, {right, y1 - 0.5f}}};
}

// The regions must tile the matrix exactly, and the grid has one more point than regions in each
// direction: 2 x 2 regions need 9 points.
bool HasRegionGrid(const LVXSamplerResult& result) {
    return result.regionRows_ > 0 && result.regionColumns_ > 0 && result.regionWidth_ > 0 && result.regionHeight_ > 0 &&
           int64_t{result.regionRows_} * result.regionHeight_ == result.GetModuleRows() &&
           int64_t{result.regionColumns_} * result.regionWidth_ == result.GetModuleColumns() &&
           result.regionGridPoints_.size() >= size_t(result.regionRows_ + 1) * (result.regionColumns_ + 1);
}

}  // namespace

// For example, 9 columns by 31 rows are searched as 31 by 9, match the 8 x 32 symbol at distance 2
// and come back as 8 columns by 32 rows.
DataMatrixGridSize FindNearestDataMatrixSize(int columns, int rows, int& distance) {
    const bool isUpright = rows > columns;  // the sizes are listed lying
    if (isUpright) std::swap(columns, rows);
    DataMatrixGridSize size = SizeOfVersion(FindNearestVersion(columns, rows, distance));
    if (isUpright) std::swap(size.columns, size.rows);
    return size;
}

bool SnapToDataMatrixSize(const BarcodeSizeSettings* settings, int& columns, int& rows) {
    if (!settings) return true;
    const bool isUpright = rows > columns;
    const int longSide = std::max(columns, rows), shortSide = std::min(columns, rows);
    int distance = 0;
    const int version = FindNearestVersion(longSide, shortSide, distance);
    const std::vector<const DataMatrixSize*>& options = settings->dataMatrixSizes;
    // An option's rows field is compared with the size classes here, but with a number of modules
    // further down.
    if (std::any_of(options.begin(), options.end(),
                    [version](const DataMatrixSize* option) { return ClassHolds(option->rows, version); })) {
        const DataMatrixGridSize size = SizeOfVersion(version);
        columns = isUpright ? size.rows : size.columns;
        rows = isUpright ? size.columns : size.rows;
        return true;
    }
    // Without a fitting class the measured size must equal an option exactly, whose rows are the
    // short side. Columns and rows keep their measured values, and an empty list of options gives
    // false.
    return std::any_of(options.begin(), options.end(), [&](const DataMatrixSize* option) {
        return option->rows == shortSide && option->columns == longSide;
    });
}

bool SampleDataMatrixRegions(const DMSampler& sampler, const OVRef<LVXSamplerResult>& result) {
    if (!result || !sampler.hints_ || !HasRegionGrid(*result)) return false;
    const int columns = result->GetModuleColumns(), rows = result->GetModuleRows();
    const int regionWidth = result->regionWidth_, regionHeight = result->regionHeight_;
    auto greyValues = MakeOVRefOfObject<OVMatrix>(rows, columns, OVMatrix::k8U);
    for (int y = 0; y < rows; ++y) std::fill_n(greyValues->ptr(y), columns, uint8_t{0});
    const auto modules = MakeOVRefOfObject<matrixcore::BitMatrix>(columns, rows);
    const auto gridPoint = [&result](int row, int column) {
        return result->regionGridPoints_[size_t(row) * (result->regionColumns_ + 1) + column];
    };
    for (int r = 0; r < result->regionRows_; ++r) {
        for (int c = 0; c < result->regionColumns_; ++c) {
            // Stopping between regions leaves the result untouched, since the modules are handed
            // over after the loop.
            if (sampler.hints_->skip) return false;
            // Region rows count from the bottom, as the grid points do, but matrix rows from the
            // top: of 32 rows in regions of 16, r = 0 starts at row 16 and r = 1 at row 0.
            const int left = c * regionWidth, top = rows - regionHeight * (r + 1);
            // Top left, top right, bottom left, bottom right, the order of GridCornersOfRegion;
            // the transform pairs the two arrays point by point.
            const std::array<OVPoint_<float>, 4> inImage = {gridPoint(r + 1, c), gridPoint(r + 1, c + 1),
                                                            gridPoint(r, c), gridPoint(r, c + 1)};
            const OVRef<OVMatrix> transform = OVTransform::GetPerspectiveTransform(
                GridCornersOfRegion(*result, left, top, sampler.hints_->deformationResisted), inImage);
            int confidence = 0;
            OVRef<matrixcore::BitMatrix> sampled;
            SampleModuleGrid(sampler, sampled, sampler.image_, greyValues,
                             {regionWidth, regionHeight, transform, left, top},
                             {.tolerateOutside = result->allowOutsideImage_}, &confidence, modules);
        }
    }
    result->SetBitMatrix(modules);
    // The grey values count only when there is a second image; otherwise the confidence is fixed.
    result->SetConfidence(sampler.secondImage_ ? ScoreModuleMatrix(greyValues, modules) : 100);
    return true;
}

}  // namespace orvane::lvx
