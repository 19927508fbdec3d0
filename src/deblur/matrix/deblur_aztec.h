#pragma once

#include <optional>
#include <vector>

#include "deblur/grid/image_cut.h"
#include "deblur/grid/image_module_info.h"
#include "deblur/matrix/aztec_centre.h"
#include "deblur/matrix/deblur_frame.h"
#include "main/lvx_img_readbarcode/aztec_grid_fit.h"

namespace orvane::lvx {

// Reads Aztec codes that are too blurred for the sampler of binary images. All starts from the bull's-eye: the ring
// around it tells how large the symbol is.
class DeblurAztecCode : public Deblur2DBase {
public:
    // Where the modules are taken to lie: between lines that show in the image, evenly spaced between the located
    // sides, or on the grid that fits the borders of all modules best.
    enum class Grid { kSeenLines, kBetweenSides, kFitted };
    // The outer corners of the bull's-eye, clockwise from the top left. The request's module size isn't used.
    DeblurAztecCode(const DeblurRequest& request, const OVQuadPoints& bullsEye, bool isFullRange, Grid grid);
    bool Run() override;

private:
    enum class Preparation { kDone, kNotFromBullsEye, kStopped };

    void OnImageScaled() override;
    void OnImageRectified(const OVMatrix& transform) override;

    bool ReadOnGrid();
    bool ReadFromBullsEye();
    bool ReadByEvenLines();
    bool ReadByFittedGrid();
    bool DrawAnew(const OVRef<OVMatrix>& image, const AztecGridFit& grid, int halfSide);
    Preparation PrepareSymbolRegion();
    bool FindLightSquare();
    void ChooseKind();
    bool ReadSizeAroundBullsEye();
    Preparation CutOutSymbol();
    bool RectifyWithoutBullsEye();
    void TakeCut();  // as the working image
    void SetModuleSizes();

    bool LocateLines(const PixelRect& rect, bool edgeMode);
    bool FindCentreCell();
    bool ReadModeMessage(bool mayEndEarly);
    bool SampleSymbol();
    bool SampleAndDecode();
    void DecodeSymbol();
    OVRef<matrixcore::BitMatrix> TurnedToStandard(const matrixcore::BitMatrix& bits) const;
    std::vector<OVRef<matrixcore::ResultPoint>> GetCornersInSource() const;
    int MeasureSamplingConfidence() const;

    Grid mGrid;
    AztecKind mKind;
    AztecCentre mSymbol;
    OVQuadPoints mBullsEye;
    // Within the bull's-eye's outermost ring, in the scaled image: top right, top left, bottom left, bottom right.
    OVQuadPoints mLightSquare{};
    OVPoint_<int> mCentre;
    std::optional<ImageCut> mCut;  // from the scaled image
    ModuleSizes mModuleSizes = {0, 0};
    GridLines mLines;
    ModuleCounts mCentreCell = {0, 0};
    std::optional<ImageModuleInfo> mModuleInfo;
};

}  // namespace orvane::lvx
