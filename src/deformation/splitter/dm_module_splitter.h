/*
 * Adapts the module splitter to Data Matrix codes by overriding how the grid is found, read
 * directly and read after fitting.
 */
#pragma once

#include "deformation/splitter/module_splitter.h"

namespace orvane::lvx {

class DMModuleSplitter : public ModuleSplitter {
public:
    using ModuleSplitter::ModuleSplitter;

private:
    void InitGrid(const LVX_CodeArea& codeArea) override;
    bool TryDecodeSamplerGrid(const LVX_CodeArea& codeArea, int scale) override;
    OVRef<matrixcore::Result> ReadModules(const LVX_CodeArea& codeArea) override;
    OVRef<matrixcore::Result> Decode(const OVRef<matrixcore::BitMatrix>& modules, int samplingScore, int moduleSize,
                                     int angle) const;

    // Set only when sampling the grid succeeded; while it is null, direct decoding is skipped.
    OVRef<LVXSamplerResult> mSampled;
    OVRef<OVMatrix> mSampledGrey;
    bool mIsEcc000To140 = false;
};

}  // namespace orvane::lvx
