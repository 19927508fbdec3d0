#pragma once

#include <array>

#include "deblur/grid/alignment_grid.h"
#include "deblur/matrix/deblur_qr_base.h"

namespace orvane::lvx {

// Reads QR codes that are too blurred for the sampler of binary images.
class DeblurQRCode : public DeblurQRBase {
public:
    // With `keepsOuterLines` the lines of the finder patterns stay when the grid is completed.
    DeblurQRCode(const DeblurRequest& request, bool model1, bool keepsOuterLines, Sides sides);
    bool Run() override;

private:
    bool FindFinderPatterns();
    bool CompleteSquareGrid();
    OVPoint_<float> MeasureFinderMiddle(const PixelRect& box) const;
    void ReadByEvenLines();
    ModuleGreyLevels MarkAndMeasure(ImageModuleInfo& info) const override;
    void DecodeSampledMatrix() override;

    void ReadVersionInformation();
    void DecodeByAlignmentPartition();
    void LocateAlignmentPatterns(AlignmentGrid& grid) const;
    bool SampleCellsDirectly(const AlignmentGrid& grid);
    void ReadByGridBlocks(const AlignmentGrid& grid, bool measuresCells);

    bool mIsModel1;
    bool mKeepsOuterLines;
    Sides mSides;
    int mVersionIndex = -1;                 // version - 2
    std::array<FinderPattern, 3> mFinders;  // top left, top right, bottom left
};

}  // namespace orvane::lvx
