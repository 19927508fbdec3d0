/*
 * Turns a grid of modules into a bit matrix by mapping module centres into the image and reading
 * the pixels there. SampleModuleGrid maps the centres, has ClampPointsToImage bring them into the
 * image, records grey values, reads the colours and lastly scores them. Clamping has to come
 * before the reads, because these index pixels without tests of their own. A point given up as
 * outside carries x = -1 through all later steps. SampleGridByInverseMapping takes its centres
 * from measured points instead, but clamps them the same way.
 */
#include "main/lvx_img_readbarcode/grid_sampler.h"

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <cstdint>
#include <utility>

#include "platform/imaging/ink.h"
#include "platform/imaging/ov_transform.h"

namespace orvane::lvx {

using matrixcore::BitMatrix;

namespace {

using Points = std::vector<OVPoint_<float>>;

// One coordinate of a point in an image side of `size` pixels: false when it lies more than a pixel outside.
// Afterwards it can be converted to a pixel without further tests.
bool ClampCoordinate(float& coordinate, int size, double rounding) {
    const double position = coordinate + rounding;
    // Written as a negated test so that NaN, which a mapping near the horizon may yield, is
    // rejected too. With 32 pixels, 32.9 passes and 33 does not.
    if (!(position > -2 && position < double(size) + 1)) return false;
    // The position is tested but the coordinate is set: at size 32 and rounding 0.5, 31.6 becomes
    // 31, which still rounds to pixel 31.
    if (position >= size) coordinate = float(size - 1);
    if (coordinate < 0) coordinate = 0;
    return true;
}

// Unambiguous only after ClampPointsToImage, which leaves no accepted point with a negative x.
bool IsMarkedOutside(const OVPoint_<float>& point) { return point.x < 0; }

// The window is cut at the image border while the need stays at six, so at a straight edge all six
// remaining pixels must be dark. The centre may lie one past the last pixel, since the caller can
// round differently from the clamping.
bool IsDarkByMajority(const OVMatrix& image, int centreX, int centreY) {
    constexpr int kNeededOfNine = 6;
    int dark = 0;
    const int left = std::max(centreX - 1, 0), right = std::min(centreX + 1, image.GetCols() - 1);
    for (int y = std::max(centreY - 1, 0); y <= std::min(centreY + 1, image.GetRows() - 1); y++) {
        const uint8_t* row = image.ptr(y);
        for (int x = left; x <= right; x++) dark += row[x] == kInk;
    }
    return dark >= kNeededOfNine;
}

// Centres are in coordinates of the whole grid, as the transform expects: column 0 at offset 4
// gives x = 4.5.
Points ModuleCentres(int columns, int rows, int columnOffset, int rowOffset) {
    Points points;
    points.reserve(size_t(columns) * rows);
    for (int row = 0; row < rows; row++) {
        for (int column = 0; column < columns; column++) {
            points.emplace_back(float(columnOffset + column) + 0.5f, float(rowOffset + row) + 0.5f);
        }
    }
    return points;
}

// Grey values under the module centres, (0, 0) standing in for places outside the grey image.
void RecordGreyValues(const LVXBarocdeModuleSampler& sampler, const Points& points, bool truncate, int columns,
                      int rows, int columnOffset, int rowOffset, OVMatrix& moduleGrey) {
    const OVMatrix& grey = *sampler.secondImage_;
    Points greyPoints = points;
    if (!truncate) {
        // The later conversion to int cuts off the fraction, so adding a half makes it round. This
        // happens before the auxiliary mapping, which therefore sees the shifted position.
        for (OVPoint_<float>& point : greyPoints) point.Set(point.x + 0.5f, point.y + 0.5f);
    }
    if (sampler.auxiliaryTransform_) {
        Points mapped;
        OVTransform::OVPerspectiveTransform(greyPoints, mapped, sampler.auxiliaryTransform_);
        greyPoints = std::move(mapped);
    }

    // The buffer is only known to hold the block's size, not its offset as well, so rows and
    // columns beyond its end are dropped.
    const int lastRow = std::min(rows, moduleGrey.GetRows() - rowOffset);
    const int lastColumn = std::min(columns, moduleGrey.GetCols() - columnOffset);
    for (int row = 0; row < lastRow; row++) {
        uint8_t* out = moduleGrey.ptr(rowOffset + row) + columnOffset;
        for (int column = 0; column < lastColumn; column++) {
            const size_t module = size_t(row) * columns + column;
            // Looks at the original points, because the shift and the mapping have altered the
            // mark in greyPoints.
            if (IsMarkedOutside(points[module])) {
                out[column] = 0;
                continue;
            }
            const OVPoint_<float>& point = greyPoints[module];
            // Values between -1 and 0 are inside, as int() cuts them to pixel 0.
            const bool inside =
                point.x > -1 && point.x < float(grey.GetCols()) && point.y > -1 && point.y < float(grey.GetRows());
            out[column] = inside ? grey.ptr(int(point.y))[int(point.x)] : grey.ptr(0)[0];
        }
    }
}

}  // namespace

void SampleModuleGrid(const LVXBarocdeModuleSampler& sampler, OVRef<BitMatrix>& out, const OVRef<OVMatrix>& binarized,
                      OVRef<OVMatrix>& moduleGrey, const ModuleBlock& block, const SamplingRules& rules,
                      int* confidence, OVRef<BitMatrix> target) {
    const auto& [columns, rows, transform, columnOffset, rowOffset] = block;
    const auto [majority3x3, truncateCoordinates, tolerateOutside, scoresTarget] = rules;
    *confidence = 100;
    // Every early return below leaves out empty and the confidence at 100, so callers must test
    // out, not the confidence.
    out.Reset();
    if (columns < 1 || rows < 1 || !transform || !binarized || binarized->empty()) return;

    // When the target is only to be scored, colours go into a matrix of their own and the target
    // stays unchanged.
    const bool intoTarget = target && !scoresTarget;
    OVRef<BitMatrix> modules = intoTarget ? target : MakeOVRefOfObject<BitMatrix>(columns, rows);
    // A new matrix has just the block's size, so a block with an offset gets through only with a
    // target. For 4 modules at offset 4 the last index is 7.
    if (columnOffset < 0 || rowOffset < 0 || !modules->contains(columnOffset + columns - 1, rowOffset + rows - 1)) {
        return;
    }

    const bool hasGrey = sampler.secondImage_ && !sampler.secondImage_->empty();
    if (hasGrey) {
        const bool tooSmall = !moduleGrey || moduleGrey->GetRows() < rows || moduleGrey->GetCols() < columns;
        // A whole symbol is scored against a buffer of just its size.
        const bool otherSize =
            !intoTarget && !tooSmall && (moduleGrey->GetRows() != rows || moduleGrey->GetCols() != columns);
        // ScoreModuleMatrix gives 0 when the sizes differ, so a 4 x 4 symbol after an 8 x 8 one
        // needs a new buffer. Blocks of a target keep the larger buffer they share.
        if (tooSmall || otherSize) {
            moduleGrey = MakeOVRefOfObject<OVMatrix>(rows, columns, sampler.secondImage_->type());
        }
    }

    Points points;
    OVTransform::OVPerspectiveTransform(ModuleCentres(columns, rows, columnOffset, rowOffset), points, transform.get());
    if (!ClampPointsToImage(binarized, points, truncateCoordinates, tolerateOutside)) return;
    if (hasGrey) {
        RecordGreyValues(sampler, points, truncateCoordinates, columns, rows, columnOffset, rowOffset, *moduleGrey);
    }

    const OVMatrix& image = *binarized;
    // Without the majority vote this must equal the rounding used for clamping, or a pixel index
    // could pass the border. The vote may differ from it because its window is clipped.
    const double rounding = majority3x3 ? (target ? 0.5 : 0) : (truncateCoordinates ? 0 : 0.5);
    for (int row = 0; row < rows; row++) {
        const OVPoint_<float>* line = &points[size_t(row) * columns];
        for (int column = 0; column < columns; column++) {
            const OVPoint_<float>& point = line[column];
            // Bits are only set and never cleared, so a skipped module is light in a new matrix
            // and keeps its former colour in a target.
            if (IsMarkedOutside(point)) continue;
            const int x = int(point.x + rounding), y = int(point.y + rounding);
            const bool dark = majority3x3 ? IsDarkByMajority(image, x, y) : image.ptr(y)[x] == kInk;
            if (dark) modules->set(columnOffset + column, rowOffset + row);
        }
    }

    if (hasGrey) {
        if (scoresTarget) modules = target;
        *confidence = ScoreModuleMatrix(moduleGrey, modules);
    }
    out = modules;
}

bool ClampPointsToImage(const OVRef<OVMatrix>& image, std::vector<OVPoint_<float>>& points, bool truncateCoordinates,
                        bool tolerateOutside) {
    const int width = image->GetCols(), height = image->GetRows();
    const double rounding = truncateCoordinates ? 0 : 0.5;
    for (OVPoint_<float>& point : points) {
        if (ClampCoordinate(point.x, width, rounding) && ClampCoordinate(point.y, height, rounding)) {
            continue;
        }
        if (!tolerateOutside) return false;
        // Only x carries the mark; y may be left unclamped and must not be used.
        point.x = -1;
    }
    return true;
}

// Each module is compared with the mean grey of those of its up to eight neighbours that have the
// other colour. The result is the average over all modules, or 0 when the sizes do not match.
int ScoreModuleMatrix(const OVRef<OVMatrix>& moduleGrey, const OVRef<BitMatrix>& matrix) {
    if (!moduleGrey || !matrix || matrix->width < 1 || matrix->height < 1 ||
        uint64_t(moduleGrey->GetCols()) != matrix->width || uint64_t(moduleGrey->GetRows()) != matrix->height) {
        return 0;
    }
    const int columns = moduleGrey->GetCols(), rows = moduleGrey->GetRows();
    int64_t total = 0;
    for (int y = 0; y < rows; y++) {
        const uint8_t* grey = moduleGrey->ptr(y);
        for (int x = 0; x < columns; x++) {
            const bool dark = matrix->get(x, y);
            int sum = 0, count = 0;
            for (int ny = std::max(y - 1, 0); ny <= std::min(y + 1, rows - 1); ny++) {
                const uint8_t* neighbours = moduleGrey->ptr(ny);
                for (int nx = std::max(x - 1, 0); nx <= std::min(x + 1, columns - 1); nx++) {
                    if (bool(matrix->get(nx, ny)) == dark) continue;
                    sum += neighbours[nx];
                    count++;
                }
            }
            // Inside an even area there is nothing to compare with, which counts as full
            // agreement.
            if (count == 0) {
                total += 100;
                continue;
            }
            // Positive when dark modules are darker than their light neighbours, or light ones
            // lighter. A contrast of 100 gives 5000000 >> 16 = 76, 115 reaches the cap of 100, and
            // 11 or less gives 0.
            const int contrast = dark ? sum / count - grey[x] : grey[x] - sum / count;
            if (contrast > 0) total += std::min(contrast * contrast * 500 >> 16, 100);
        }
    }
    return int(std::min<int64_t>(total / (int64_t(columns) * rows), 100));
}

void SampleGridByInverseMapping(OVRef<BitMatrix>& out, const OVRef<OVMatrix>& binarized, int columns, int rows,
                                const OVRef<OVMatrix>& transform,
                                const std::vector<OVRef<matrixcore::ResultPoint>>& columnPoints,
                                const std::vector<OVRef<matrixcore::ResultPoint>>& rowPoints) {
    out.Reset();
    if (columns < 1 || rows < 1 || columnPoints.size() < size_t(columns) || rowPoints.size() < size_t(rows)) return;
    if (!transform || !binarized || binarized->empty()) return;
    // Invert works in place, and the original transform is needed again for the way back to the
    // image.
    OVMatrix toModules = transform->Clone();
    if (!toModules.Invert()) return;

    // In module space columns are upright even under perspective, so the x of one point holds for
    // its whole column, and the y of a row point for its whole row.
    const auto inModules = [&toModules](const std::vector<OVRef<matrixcore::ResultPoint>>& points, int count) {
        Points image, modules;
        for (int i = 0; i < count; i++) image.emplace_back(points[i]->getX(), points[i]->getY());
        OVTransform::OVPerspectiveTransform(image, modules, &toModules);
        return modules;
    };
    const Points columnCentres = inModules(columnPoints, columns), rowCentres = inModules(rowPoints, rows);
    Points grid, points;
    grid.reserve(size_t(columns) * rows);
    for (const OVPoint_<float>& row : rowCentres) {
        for (const OVPoint_<float>& column : columnCentres) grid.emplace_back(column.x, row.y);
    }
    OVTransform::OVPerspectiveTransform(grid, points, transform.get());
    // Rounded clamping matches the + 0.5 in the reads below. One point too far outside leaves out
    // empty.
    if (!ClampPointsToImage(binarized, points, false, false)) return;

    out = MakeOVRefOfObject<BitMatrix>(columns, rows);
    for (int row = 0; row < rows; row++) {
        for (int column = 0; column < columns; column++) {
            const OVPoint_<float>& point = points[size_t(row) * columns + column];
            if (binarized->ptr(int(point.y + 0.5))[int(point.x + 0.5)] != 0) out->set(column, row);
        }
    }
}

void TransformPointsPerspective(const std::vector<OVPoint_<float>>& points, std::vector<OVPoint_<float>>& out,
                                const OVMatrix* transform) {
    if (!transform) return;
    // Mapped separately first, so that the entries already in out are kept.
    Points mapped;
    OVTransform::OVPerspectiveTransform(points, mapped, transform);
    out.insert(out.end(), mapped.begin(), mapped.end());
}

}  // namespace orvane::lvx
