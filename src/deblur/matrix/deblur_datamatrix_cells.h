#pragma once

#include "deblur/matrix/deblur_cells.h"

namespace orvane::lvx {

// The data regions of a DataMatrix code, from the bottom left on. Neighbours share a solid line.
class DataMatrixCellFitter : public CellGridFitter {
public:
    using CellGridFitter::CellGridFitter;

private:
    void SetSearchArea(CellFit& fit) override;
    void FitSides(CellFit& fit, size_t axis, const std::vector<ProfilePosition>& candidates) override;
    ModuleSizes GetStepSizes(const CellFit& fit) const override;
    bool StartsAtBottom() const override { return true; }

    void ContinueBlockBelow(CellFit& fit) const;
    void ContinueBlockToTheLeft(CellFit& fit) const;
    void FitLowSide(CellFit& fit, size_t axis, const std::vector<ProfilePosition>& candidates) const;
    void FitHighSide(CellFit& fit, size_t axis, const std::vector<ProfilePosition>& candidates) const;
    // From a node to the border of its module.
    int HalfModule(size_t axis) const;
};

}  // namespace orvane::lvx
