#pragma once

#include <optional>

#include "deblur/grid/alignment_grid.h"
#include "deblur/grid/grid_blocks.h"
#include "deblur/grid/image_module_info.h"
#include "deblur/grid/region_of_interest.h"
#include "deblur/matrix/datamatrix_size_choice.h"
#include "deblur/matrix/deblur_frame.h"

namespace orvane::lvx {

// Reads DataMatrix codes that are too blurred for the sampler of binary images.
class DeblurDataMatrix : public Deblur2DBase {
public:
    // The hint is a size that failed attempts found, rows first; -1 = none.
    DeblurDataMatrix(const DeblurRequest& request, bool ecc000, const ModuleCounts& sizeHint);
    bool Run() override;

private:
    enum class Doubtful { kNoSide = -1, kTop, kRight, kBottom, kLeft };

    bool PrepareWorkImage();
    // The sampler of sharp codes has another chance on a fresh binary image.
    void ReadByOrdinarySampler(const OVRef<OVMatrix>& binary);
    bool MeasureModuleSizes(const OVMatrix& binary);
    bool MeasureTimingPatterns(const OVMatrix& binary, ModuleSizes& sizes) const;
    bool EstimateModuleSizes(bool areMeasured);

    bool ReadWithHint(const ModuleCounts& hint);
    void FitEstimateToHint(std::array<float, 2>& estimate);
    bool MakeModulesSquare(const std::array<float, 2>& estimate);
    Doubtful FindDoubtfulSide() const;

    bool ReadWithEverySize();
    bool ReadOneFamily();
    bool FitLinesToSize(const DataMatrixSizeChoice& choice);
    bool HasAcceptableLines() const;
    void LocateLines(bool edgeMode, bool integerStepping);
    void TrimSurplusLines(bool& isTrimmed);
    void ExtendToMissingModules();
    void AddOneMissingLine(const ModuleCounts& distance);

    bool SampleWholeGrid();
    bool SampleAndDecode();
    bool SampleModules();
    void DecodeModuleMatrix();
    OVRef<matrixcore::DecoderResult> Decode(const matrixcore::BitMatrix& bits) const;
    bool IsAllowedSize(const matrixcore::BitMatrix& bits) const;
    int MeasureSamplingConfidence() const;

    void ReadByDataRegions();
    bool LocateAlignmentNodes(AlignmentGrid& grid, const ModuleCounts& regionPeriod) const;
    bool SampleRegionsDirectly(const AlignmentGrid& grid, const ModuleCounts& regionPeriod);
    bool NodesAreBorders() const { return mHints && mHints->deformationResisted; }
    int GetExtent(size_t axis) const;
    ModuleSizes SizesFor(const ModuleCounts& modules) const;
    DataMatrixSizeQuery QueryFor(const std::array<float, 2>& estimate) const;

    bool mIsEcc000;
    const ModuleCounts mGivenHint;
    const float mZoneModules;  // of both sides, by the zone's module size
    ModuleCounts mHint = {-1, -1};
    bool mHintMattered = false;  // it changed the estimate
    int mHintedEdge = -1;
    bool mIsBlurred = false;
    ModuleSizes mModuleSizes = {0, 0};
    Doubtful mDoubtfulSide = Doubtful::kNoSide;
    DataMatrixSize mSize;
    GridLines mLines;
    EdgeRegions mRegions;
    std::optional<ImageModuleInfo> mModuleInfo;
    OVRef<matrixcore::BitMatrix> mAlternativeBits;  // without the other one of two doubtful outer lines
    int mOrdinaryConfidence = -1;                   // of the ordinary sampler while it is in use
};

}  // namespace orvane::lvx
