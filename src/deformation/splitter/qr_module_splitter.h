/*
 * Declares the QR variant of the splitter, which keeps the sampler's grids from `InitGrid` on,
 * because both the direct decoding and the anchoring of the scans go back to them.
 */
#pragma once

#include "deformation/splitter/module_splitter.h"

namespace orvane::lvx {

class QRModuleSplitter : public ModuleSplitter {
public:
    using ModuleSplitter::ModuleSplitter;

private:
    void InitGrid(const LVX_CodeArea& codeArea) override;
    void ChooseFirstCandidate();
    bool TryDecodeSamplerGrid(const LVX_CodeArea& codeArea, int scale) override;
    void AnchorLines(int axis) override;
    void AnchorScan(int axis, const matrixcore::FinderPatternRingPoints& rings, Scan& scan) const;
    OVRef<matrixcore::Result> ReadModules(const LVX_CodeArea& codeArea) override;
    OVRef<matrixcore::Result> Decode(const LVX_CodeArea& codeArea, const OVRef<matrixcore::BitMatrix>& modules,
                                     int samplingScore, int moduleSize, int angle) const;

    // Holds no null entries once `InitGrid` has filtered it; `AnchorLines` relies on there being a
    // first one.
    std::vector<OVRef<LVXSamplerResult>> mCandidates;  // the first one gives the grid
};

}  // namespace orvane::lvx
