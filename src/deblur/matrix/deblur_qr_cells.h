#pragma once

#include <array>

#include "deblur/matrix/deblur_cells.h"

namespace orvane::lvx {

// The cells between the alignment patterns of a QR code. Finder patterns tell where the outer ones end.
class QRCellFitter : public CellGridFitter {
public:
    // Corners in the block image: top right, top left, bottom left, bottom right.
    struct FinderCorners {
        OVQuadPoints topLeft, topRight, bottomLeft;
    };
    QRCellFitter(const Setup& setup, const FinderCorners& finders, bool measuresCells);

private:
    void SetSearchArea(CellFit& fit) override;
    void FitSides(CellFit& fit, size_t axis, const std::vector<ProfilePosition>& candidates) override;
    ModuleSizes GetStepSizes(const CellFit& fit) const override;
    bool StartsAtBottom() const override { return false; }

    void FindNeighbour(CellFit& fit, size_t axis, const ModuleCounts& reference);
    void FitLowSide(CellFit& fit, size_t axis, const std::vector<ProfilePosition>& candidates) const;
    void FitHighSide(CellFit& fit, size_t axis, const std::vector<ProfilePosition>& candidates) const;
    int ToExpectedSide(const CellFit& fit, size_t axis, bool isHighSide) const;

    FinderCorners mFinders;
    bool mMeasuresCells;             // each cell has a module size of its own
    int mHalfModule, mHalfModuleUp;  // rounded down, rounded
};

}  // namespace orvane::lvx
