/*
 * Splits a Data Matrix symbol of several data regions along the borders between them. Corners and
 * a rough size come from an earlier result, the detector or the code area; the size is snapped to
 * a real one, which tells how many regions there are. A lattice is then interpolated between the
 * corners, each of its lines is refined in the image, and the crossings become the grid points of
 * the result. They run row by row from the bottom left, and the order of corners and indexes
 * depends on that.
 */
#include "matrix/datamatrix/dm_grid_locator.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>
#include <optional>

#include "matrix/datamatrix/dm_corner_detector.h"
#include "matrix/datamatrix/dm_edge_refiner.h"
#include "matrix/datamatrix/dm_run_helpers.h"
#include "matrix/datamatrix/dm_sizes.h"
#include "matrix/datamatrix/dm_timing_helpers.h"
#include "matrix/datamatrix/dm_version.h"
#include "pipeline/corner_measures.h"
#include "platform/base/mathutils.h"

namespace orvane::lvx {

using matrixcore::ResultPoint;
using matrixcore::datamatrix::DMVersion;
using Points = LVXSamplerResult::Points;

namespace {

// A symbol of 32 by 32 has 2 by 2 regions of 14 by 14 data modules, so 16 by 16 with borders.
struct RegionLayout {
    int columns, rows;  // modules of the symbol, as it lies in the image
    int regionColumns, regionRows;
    int regionWidth, regionHeight;  // modules, borders included
};

// Without a symbol in sight the code area's own corners have to do.
std::optional<DataMatrixCorners> FindStartingCorners(const DMSampler& sampler, const LVX_CodeArea& codeArea,
                                                     const OVRef<LVXSamplerResult>& prior) {
    DataMatrixCorners corners;
    Points found;
    if (prior) {
        found = prior->GetCornerPoints();
        if (found.size() != 4) return {};
        // From clockwise to row order: top left, top right, bottom left, bottom right. The code
        // area's vertices are reordered the same way below.
        std::swap(found[2], found[3]);
        corners.columns = prior->GetModuleColumns();
        corners.rows = prior->GetModuleRows();
    } else if (sampler.areCornersDetected) {
        // Detection that ran without success isn't repeated; the code area's corners are used
        // instead.
        if (sampler.detectedCorners) return sampler.detectedCorners;
    } else {
        found = DetectDataMatrixCorners(sampler, corners.columns, corners.rows, codeArea);
    }
    if (!found.empty()) {
        for (int i = 0; i < 4; ++i) corners.points[i] = ToPixel(*found[i]);
        return corners;
    }
    // Written as a negation so that NaN is turned away as well.
    if (!(codeArea.moduleSize > 0)) return {};
    const OVQuadPoints& p = codeArea.GetVertices();
    corners.points = {p[0], p[1], p[3], p[2]};
    // The mean of both opposite sides: 100 and 108 pixels at modules of 4 give 104 / 4 = 26
    // columns.
    const int width = (std::abs(p[1].x - p[0].x) + std::abs(p[3].x - p[2].x)) / 2;
    const int height = (std::abs(p[2].y - p[0].y) + std::abs(p[3].y - p[1].y)) / 2;
    corners.columns = MathUtils::round(float(width) / codeArea.moduleSize);
    corners.rows = MathUtils::round(float(height) / codeArea.moduleSize);
    return corners;
}

// Nothing for symbols of one region and for the rectangles of the extension.
std::optional<RegionLayout> LayOutRegions(int columns, int rows) {
    // The version table is used by position: squares first, then the standard rectangles up to
    // index 29, then those of the extension. The search for the latter needs at least one entry
    // beyond these.
    constexpr int kSquares = 24, kSizes = 30;
    static const std::vector<OVRef<DMVersion>> versions = DMVersion::getAllVersions();
    // The table's rectangles are wider than tall. An upright symbol is looked up lying down, and
    // the layout is turned back at the end.
    const bool isUpright = rows > columns;
    if (isUpright) std::swap(columns, rows);
    // Standard rectangles are more than twice as wide as tall, even 16 by 36: 2 * 16 = 32 isn't
    // above 36.
    const bool isSquare = 2 * rows > columns;
    const auto distance = [&](const OVRef<DMVersion>& version) {
        return std::abs(columns - version->symbolSizeColumns) + std::abs(rows - version->symbolSizeRows);
    };
    const auto nearer = [&](const auto& a, const auto& b) { return distance(a) < distance(b); };
    if (distance(*std::min_element(versions.begin() + kSizes, versions.end(), nearer)) == 0) return {};
    const DMVersion& version = **std::min_element(versions.begin() + (isSquare ? 0 : kSquares),
                                                  versions.begin() + (isSquare ? kSquares : kSizes), nearer);
    const int regions = version.getDataRegionCount();
    if (regions == 1) return {};

    // One module of border on each side makes the + 2. A rectangle has its regions side by side in
    // one row: 8 by 32 gives two of width 16.
    RegionLayout layout{version.symbolSizeColumns,         version.symbolSizeRows,        regions, 1,
                        version.dataRegionSizeColumns + 2, version.dataRegionSizeRows + 2};
    // Squares hold as many regions across as down, so 16 regions are 4 by 4.
    if (isSquare) layout.regionColumns = layout.regionRows = MathUtils::round(std::sqrt(float(regions)));
    if (isUpright) {
        std::swap(layout.columns, layout.rows);
        std::swap(layout.regionColumns, layout.regionRows);
        std::swap(layout.regionWidth, layout.regionHeight);
    }
    return layout;
}

// Puts the lines from each grid point upwards and to the right onto the borders that they follow, and takes the points
// where they cross.
class RegionLines {
public:
    RegionLines(const DMSampler& sampler, float moduleSize, const RegionLayout& layout,
                const std::array<OVPoint_<int>, 4>& corners)
        : mSampler(sampler),
          mModuleSize(moduleSize),
          mColumns(layout.regionColumns),
          mRows(layout.regionRows),
          mLattice(InterpolateGridPoints(corners, mColumns + 1, mRows + 1)),
          mFailuresLeft(int(mLattice.size()) / 4) {}

    // Empty when too many lines can't be found.
    std::vector<OVPoint_<float>> FindGridPoints() {
        // Kept from row to row: nothing leads up from the top row, so its points use the lines
        // that arrive from below. In the same way the last column crosses the `across` line that
        // arrives from its left.
        std::vector<OV_LineSegmentEnhanced> upward(mColumns + 1);
        std::vector<OVPoint_<float>> points;
        OVPoint_<float> point;
        for (int i = 0; i <= mRows; ++i) {
            OV_LineSegmentEnhanced across;
            for (int j = 0; j <= mColumns; ++j) {
                if (i < mRows) {
                    upward[j] = LineBetween(i, j, i + 1, j);
                    // Each region begins with a solid side on the left and at the bottom. Only the
                    // last line in either direction has no region behind it and follows a timing
                    // side.
                    if (!Refine(upward[j], 0, j == mColumns)) return {};
                }
                if (j < mColumns) {
                    across = LineBetween(i, j, i, j + 1);
                    if (!Refine(across, 1, i == mRows)) return {};
                }
                ClassifySegmentIntersection(across, upward[j], point);
                points.push_back(point);
            }
        }
        return points;
    }

private:
    OV_LineSegmentEnhanced LineBetween(int row, int column, int otherRow, int otherColumn) const {
        const auto pixel = [this](int r, int c) {
            const OVPoint_<float>& p = mLattice[size_t(r) * (mColumns + 1) + c];
            return OVPoint_<int>(MathUtils::round(p.x), MathUtils::round(p.y));
        };
        return {pixel(row, column), pixel(otherRow, otherColumn)};
    }

    // A failed line is kept as the refinement left it while failures remain: with 3 by 3 points, 9
    // / 4 = 2 may fail and the third ends the search. A stop ends it at once and doesn't use any
    // up.
    bool Refine(OV_LineSegmentEnhanced& line, int axis, bool isTiming) {
        if (mSampler.IsStopped()) return false;
        return RefineDataMatrixCorners(*mSampler.image_, mSampler.hints_, line, axis, mModuleSize,
                                       isTiming ? DMSK_TIMING : DMSK_SOLID, mSampler.context) ||
               mFailuresLeft-- > 0;
    }

    const DMSampler& mSampler;
    float mModuleSize;
    int mColumns, mRows;
    // Initialised from the column and row counts, and the failure limit from its size, so these
    // members have to stay declared in this order.
    std::vector<OVPoint_<float>> mLattice;
    int mFailuresLeft;
};

}  // namespace

OVRef<LVXSamplerResult> LocateDataMatrixGrid(DMSampler& sampler, const LVX_CodeArea& codeArea,
                                             const OVRef<LVXSamplerResult>& prior) {
    std::optional<DataMatrixCorners> start = FindStartingCorners(sampler, codeArea, prior);
    if (!start || sampler.IsStopped()) return {};
    // Changes the counts in place; the layout has to be chosen from the snapped ones.
    if (!SnapToDataMatrixSize(codeArea.sizeSettings.get(), start->columns, start->rows)) return {};
    const std::optional<RegionLayout> layout = LayOutRegions(start->columns, start->rows);
    if (!layout || sampler.IsStopped()) return {};

    const std::vector<OVPoint_<float>> grid =
        RegionLines(sampler, codeArea.moduleSize, *layout, start->points).FindGridPoints();
    // An empty grid can mean a stop as well as too many failures. Only after failures does the
    // earlier result come back.
    if (grid.empty()) return sampler.IsStopped() ? OVRef<LVXSamplerResult>() : prior;

    // The grid starts at the bottom, so the top row comes last. With 2 by 2 regions `perRow` is 3
    // and `top` is 6, and the corners are points 6, 8, 0 and 2.
    const size_t perRow = size_t(layout->regionColumns) + 1, top = perRow * layout->regionRows;
    Points corners;
    for (const size_t i : {top, top + perRow - 1, size_t{0}, perRow - 1}) {
        corners.push_back(MakeOVRefOfObject<ResultPoint>(grid[i].x, grid[i].y));
    }
    const OVRef<OVMatrix> transform =
        sampler.CreateTransform(corners[0], corners[1], corners[2], corners[3], layout->columns, layout->rows);
    const OVRef<LVXSamplerResult> result =
        MakeDataMatrixSamplerResult(corners, transform, layout->columns, layout->rows);
    result->regionColumns_ = layout->regionColumns;
    result->regionRows_ = layout->regionRows;
    result->regionWidth_ = layout->regionWidth;
    result->regionHeight_ = layout->regionHeight;
    result->regionGridPoints_ = grid;
    return result;
}

}  // namespace orvane::lvx
