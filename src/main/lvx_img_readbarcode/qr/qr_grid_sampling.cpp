/*
 * Reads the modules of a located QR symbol from the binarized image and stores them with a
 * confidence in the candidate. With an alignment table the symbol is split into rectangles between
 * alignment positions, each with a perspective transform of its own, so that a curved or bent
 * symbol is followed piece by piece. Without a table one transform serves the whole symbol. Where
 * a position is unconfirmed, the search takes a larger rectangle around it, and one rectangle that
 * cannot be sampled fails the whole grid.
 */
#include "main/lvx_img_readbarcode/qr/qr_grid_sampling.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>

#include "main/lvx_img_readbarcode/grid_sampler.h"
#include "platform/base/ovlog.h"
#include "platform/imaging/ink.h"
#include "platform/imaging/ov_transform.h"

namespace orvane::lvx {

using matrixcore::BitMatrix;

namespace {

using PointF = OVPoint_<float>;

// The alignment positions of a symbol with the places found in the image.
struct PositionGrid {
    // Refers to the candidate's points instead of copying them, so the grid must not outlive the
    // candidate.
    explicit PositionGrid(const LVXSamplerResult& candidate)
        : positions(matrixcore::qrcode::AlignmentPatternPositions(candidate.alignPatternTableID_)),
          count(int(positions.size())),
          dimension(candidate.GetModuleColumns()),
          points(candidate.alignmentGridPoints_) {}

    bool isComplete() const {
        // Two positions are the least that enclose a cell. The last one must lie inside the
        // symbol, and there must be a point for each crossing, because the functions below index
        // without further checks.
        return count >= 2 && dimension > positions.back() && points.size() == size_t(count) * count;
    }
    PointF module(int row, int column) const { return {float(positions[column]) + 0.5f, float(positions[row]) + 0.5f}; }
    // Unconfirmed places are stored with their x negated.
    PointF image(int row, int column) const {
        const PointF& point = points[size_t(row) * count + column];
        // A rectangle reaching past the grid is clamped to the outer positions, and these may be
        // unconfirmed. The sign has to come off before such a place is used in a transform.
        return {std::fabs(point.x), point.y};
    }

    const std::vector<int>& positions;
    int count;
    int dimension;
    const std::vector<PointF>& points;
};

// Rectangles of the grid that cover all its cells.
std::vector<AlignmentRectangle> CoverAlignmentGridCells(const PositionGrid& grid) {
    const int cells = grid.count - 1;
    std::vector<uint8_t> covered(size_t(cells) * cells);
    std::vector<AlignmentRectangle> cover;
    for (int row = 0; row < cells; row++) {
        for (int column = 0; column < cells; column++) {
            AlignmentRectangle rectangle;
            if (covered[size_t(row) * cells + column] ||
                !FindAlignmentCellRectangle(row, column, grid.count, grid.count, grid.points, rectangle)) {
                continue;
            }
            cover.push_back(rectangle);
            // Marks all cells inside, so that a larger rectangle is sampled once. If only the
            // middle of a 3 by 3 grid is unconfirmed, the cell at row 0, column 0 gets rows 0 to 2
            // and columns 0 to 1, which also settles the cell below it.
            for (int r = std::max(rectangle.top, 0); r < std::min(rectangle.bottom, cells); r++) {
                for (int c = std::max(rectangle.left, 0); c < std::min(rectangle.right, cells); c++) {
                    covered[size_t(r) * cells + c] = 1;
                }
            }
        }
    }
    return cover;
}

// Samples the modules of one rectangle through a transform of its own.
bool SampleRectangle(const PositionGrid& grid, AlignmentRectangle rectangle, const OVRef<OVMatrix>& binarized,
                     const OVMatrix* grey, OVMatrix* moduleGrey, BitMatrix& modules) {
    const int last = grid.count - 1;
    // Indexes -1 and count lie outside the grid and have no point, so the outermost positions
    // stand in for them. As the rectangle contains its cell, it stays at least one cell wide and
    // high.
    const int top = std::max(rectangle.top, 0), bottom = std::min(rectangle.bottom, last);
    const int left = std::max(rectangle.left, 0), right = std::min(rectangle.right, last);
    // Corners go clockwise from the top left in both arrays, since the transform pairs them by
    // index.
    const std::array<PointF, 4> from = {grid.module(top, left), grid.module(top, right), grid.module(bottom, right),
                                        grid.module(bottom, left)};
    const std::array<PointF, 4> to = {grid.image(top, left), grid.image(top, right), grid.image(bottom, right),
                                      grid.image(bottom, left)};
    const OVRef<OVMatrix> transform = OVTransform::GetPerspectiveTransform(from, to);

    // A rectangle owns the modules from its first position up to, but not including, its last, and
    // at the rim everything out to the symbol's edge. With positions 6, 22 and 38 in 45 modules,
    // the first cell takes modules 0 to 21 and the second 22 to 44.
    const int firstX = left == 0 ? 0 : grid.positions[left],
              endX = right == last ? grid.dimension : grid.positions[right];
    const int firstY = top == 0 ? 0 : grid.positions[top],
              endY = bottom == last ? grid.dimension : grid.positions[bottom];
    std::vector<PointF> centres, points;
    centres.reserve(size_t(endX - firstX) * (endY - firstY));
    for (int y = firstY; y < endY; y++) {
        for (int x = firstX; x < endX; x++) centres.emplace_back(float(x) + 0.5f, float(y) + 0.5f);
    }
    OVTransform::OVPerspectiveTransform(centres, points, transform.get());
    if (!ClampPointsToImage(binarized, points, false, false)) return false;

    // The points lie row by row as the centres were added, so these loops must run in the same
    // order as those above.
    const PointF* point = points.data();
    for (int y = firstY; y < endY; y++) {
        for (int x = firstX; x < endX; x++, point++) {
            // Adding 0.5 before the cut rounds to the nearest pixel.
            const int column = int(point->x + 0.5), row = int(point->y + 0.5);
            if (binarized->ptr(row)[column] == kInk) modules.set(x, y);
            if (moduleGrey) {
                // The grey image may be smaller than the binarized one; a place outside it counts
                // as 0.
                moduleGrey->ptr(y)[x] = grey->isValidPoint({column, row}) ? grey->ptr(row)[column] : uint8_t(0);
            }
        }
    }
    return true;
}

OVRef<BitMatrix> SampleByAlignmentGrid(const LVXQRModuleSampler& sampler, const LVXSamplerResult& candidate,
                                       OVRef<OVMatrix>& moduleGrey, int& confidence) {
    const PositionGrid grid(candidate);
    if (!grid.isComplete()) return {};
    const int dimension = grid.dimension;
    const OVMatrix* grey =
        sampler.secondImage_ && !sampler.secondImage_->empty() ? sampler.secondImage_.get() : nullptr;
    // The score needs a buffer of just the symbol's size.
    if (grey && (!moduleGrey || moduleGrey->GetRows() != dimension || moduleGrey->GetCols() != dimension)) {
        // Made anew only when the size differs, so the caller can hand the same buffer in for
        // several candidates.
        moduleGrey = MakeOVRefOfObject<OVMatrix>(dimension, dimension, grey->type());
    }

    auto modules = MakeOVRefOfObject<BitMatrix>(dimension, dimension);
    for (const AlignmentRectangle& rectangle : CoverAlignmentGridCells(grid)) {
        if (!SampleRectangle(grid, rectangle, sampler.image_, grey, grey ? moduleGrey.get() : nullptr, *modules)) {
            return {};
        }
    }
    // Without a grey image there is nothing to score, and the matrix gets the full 100.
    confidence = grey ? ScoreModuleMatrix(moduleGrey, modules) : 100;
    return modules;
}

}  // namespace

bool FindAlignmentCellRectangle(int row, int column, int rows, int columns, const std::vector<PointF>& gridPoints,
                                AlignmentRectangle& out) {
    const auto isEdgeRow = [rows](int index) { return index == -1 || index == rows; };
    const auto isEdgeColumn = [columns](int index) { return index == -1 || index == columns; };
    // The edge tests come first because an index outside the grid has no point to look up. An edge
    // always counts as usable.
    const auto isAcceptable = [&](int r, int c) {
        return isEdgeRow(r) || isEdgeColumn(c) || gridPoints[size_t(r) * columns + c].x >= 0;
    };
    const auto isBetter = [](const AlignmentRectangle& a, const AlignmentRectangle& b) {
        // A rectangle with four real corners wins over any that reaches past the grid, however
        // large it is. Among equals the smaller area in cells wins, as a short distance follows
        // the image better.
        if (a.inner != b.inner) return a.inner;
        return (a.bottom - a.top) * (a.right - a.left) < (b.bottom - b.top) * (b.right - b.left);
    };

    bool found = false;
    // Top and left move away from the cell to -1, right and bottom to columns and rows, so each
    // rectangle tried contains the cell.
    for (int top = row; top >= -1; top--) {
        for (int left = column; left >= -1; left--) {
            if (!isAcceptable(top, left)) continue;
            for (int right = column + 1; right <= columns; right++) {
                // Only one of two opposite sides may lie past the grid, or no confirmed position
                // would be left to fix that direction. The same holds for top and bottom below.
                if (!isAcceptable(top, right) || (left == -1 && right == columns)) continue;
                for (int bottom = row + 1; bottom <= rows; bottom++) {
                    if (!isAcceptable(bottom, right) || !isAcceptable(bottom, left)) continue;
                    if (top == -1 && bottom == rows) continue;
                    const bool inner =
                        !isEdgeRow(top) && !isEdgeRow(bottom) && !isEdgeColumn(left) && !isEdgeColumn(right);
                    const AlignmentRectangle rectangle{top, bottom, left, right, inner};
                    // On a tie the rectangle found first stays. When this returns false in the
                    // end, out has not been touched.
                    if (found && !isBetter(rectangle, out)) continue;
                    out = rectangle;
                    found = true;
                }
            }
        }
    }
    return found;
}

void SampleQRCandidate(const LVXQRModuleSampler& sampler, OVRef<LVXSamplerResult>& candidate,
                       OVRef<OVMatrix>& moduleGrey, bool keepOnFailure) {
    constexpr float kMajorityModuleSize = 5;  // below it nine pixels reach into the neighbours
    OVLog::m_instance.WriteTextLog(9, "locationInfo->alignPatternTableID_ %d", candidate->alignPatternTableID_);
    int confidence = 0;
    OVRef<BitMatrix> modules;
    // A negative table ID means that the symbol has no alignment grid to follow.
    if (candidate->alignPatternTableID_ >= 0) {
        modules = SampleByAlignmentGrid(sampler, *candidate, moduleGrey, confidence);
    } else {
        const int dimension = candidate->GetModuleColumns();
        SampleModuleGrid(sampler, modules, sampler.image_, moduleGrey,
                         {dimension, dimension, candidate->GetTransform()},
                         {.majority3x3 = candidate->GetModuleSize() >= kMajorityModuleSize,
                          .truncateCoordinates = true,
                          .tolerateOutside = candidate->allowOutsideImage_},
                         &confidence);
    }
    if (modules) {
        candidate->SetBitMatrix(modules);
        candidate->SetConfidence(confidence);
    } else if (!keepOnFailure) {
        // The caller sees an empty reference as failure. With keepOnFailure the candidate stays,
        // without a new matrix or confidence.
        candidate.Reset();
    }
}

}  // namespace orvane::lvx
