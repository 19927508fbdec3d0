#pragma once

#include <algorithm>
#include <vector>

#include "deblur/grid/alignment_grid.h"
#include "deblur/grid/grid_blocks.h"
#include "deblur/grid/region_of_interest.h"
#include "platform/base/mathutils.h"

namespace orvane::lvx {

// Finds grid lines of its own for every cell of a rectified alignment grid, and enters them in the map of grid blocks.
// Each kind of code has its own way to the sides of a cell.
class CellGridFitter {
public:
    struct Setup {
        const AlignmentGrid& grid;
        GridBlockMap& blocks;  // holds the whole grid already
        ModuleSizes moduleSizes;
        bool isBlurred;        // lines snap to borders, not to the middle between centres
        bool nodesAreBorders;  // nodes are corners of modules, else their centres
        const OVContourImg* contourImage;
    };
    explicit CellGridFitter(const Setup& setup) : mSetup(setup) {}
    virtual ~CellGridFitter() = default;

    bool Run();
    // Shifts blocks that slipped by a module or two against their neighbours to the right or below.
    bool ReconcileGridBlockSeams(float moduleSize);

protected:
    struct CellFit {
        int row, column;                    // of the cell
        ModuleCounts counts{};              // module rows, module columns expected
        ModuleCounts low{}, high{};         // the sides in the block image, by axis: top and left, bottom and right
        ModuleCounts neighbour = {-1, -1};  // module row and column of the block whose line was taken for a side
        bool IsFirst(size_t axis) const { return (axis == 0 ? row : column) == 0; }
    };
    // Both ends of a cell's side in the block image, on the axis across it.
    struct SideEnds {
        int Least() const { return std::min(first, second); }
        int Most() const { return std::max(first, second); }
        int Middle() const { return MathUtils::round(float(first + second) * 0.5f); }
        int first, second;
    };
    SideEnds GetSideEnds(const CellFit& fit, size_t axis, bool isHighSide) const;
    bool IsLast(const CellFit& fit, size_t axis) const;
    bool IsSingleCell() const { return mSetup.grid.GetCellRows() == 1 && mSetup.grid.GetCellColumns() == 1; }
    bool HasOwnBlock(int moduleRow, int moduleColumn) const;

    // Sets sides and counts of the area in which the lines are searched.
    virtual void SetSearchArea(CellFit& fit) = 0;
    // Moves the sides onto the candidates, module borders in ascending order, and corrects the counts.
    virtual void FitSides(CellFit& fit, size_t axis, const std::vector<ProfilePosition>& candidates) = 0;
    virtual ModuleSizes GetStepSizes(const CellFit& fit) const = 0;
    virtual bool StartsAtBottom() const = 0;  // cells whose neighbours a cell looks at come first

    const Setup mSetup;
    bool mIsInside = true;  // no cell reached beyond the image so far
    // Outermost lines that a cell on the same side found, by axis; 0 or less: none.
    ModuleCounts mFirstLine = {0, 0}, mLastLine = {0, 0};

private:
    bool FitCell(int row, int column);
    void PlaceBlock(GridBlock& block, const CellFit& fit, bool onBorders) const;
    void RememberOuterLines(const GridBlock& block, const CellFit& fit);
    // By how many modules the block's last line is off the neighbour's line at the same module; 0 when they meet.
    int FindSlip(const GridBlock& block, const ModuleCounts& beyond, size_t axis, int moduleSize) const;

    std::vector<int> mBlockOfCell;
};

}  // namespace orvane::lvx
