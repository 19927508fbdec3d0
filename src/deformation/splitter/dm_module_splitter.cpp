/*
 * Supplies the Data Matrix steps of the module splitter. InitGrid binarises the picture, lets the
 * sampler locate the grid and hands its size and transform to the base class. TryDecodeSamplerGrid
 * reads that grid directly; if this fails, the base class fits the borders and calls ReadModules.
 * Both ways end in Decode, which depends on the kind of code that InitGrid noted.
 */
#include "deformation/splitter/dm_module_splitter.h"

#include <algorithm>

#include "main/lvx_img_readbarcode/grid_sampler.h"
#include "matrix/datamatrix/dm_decoder.h"
#include "matrix/datamatrix/dm_ortho_sampler.h"
#include "matrix/datamatrix/dm_result.h"
#include "matrix/datamatrix/ecc000_140.h"
#include "platform/base/mathutils.h"
#include "settings/barcode_format.h"

namespace orvane::lvx {

void DMModuleSplitter::InitGrid(const LVX_CodeArea& codeArea) {
    constexpr int kSmallestSide = 8, kFewestModules = 8;
    // Each early return leaves columns, rows and transform unset, and Split checks these right
    // after this call.
    if (std::min(mCodeImage->GetCols(), mCodeImage->GetRows()) < kSmallestSide ||
        !BinariseCodeImage(codeArea.moduleSize)) {
        return;
    }
    mIsEcc000To140 = codeArea.ecc000Enabled && codeArea.ecc000Candidate;
    DMOrthoSampler sampler(mBinaryImage, mCodeImage, &mContext, mContext.contourImage.get(), mIsEcc000To140);
    const OVRef<LVXSamplerResult> sampled = sampler.SupplementLocationInfo(codeArea);
    if (!sampled || sampled->GetModuleColumns() < kFewestModules || sampled->GetModuleRows() < kFewestModules) {
        return;
    }
    // Written as a negation so that NaN is replaced too.
    if (!(mModuleSize > 0)) mModuleSize = sampled->GetModuleSize();
    mColumns = sampled->GetModuleColumns();
    mRows = sampled->GetModuleRows();
    mGridTransform = sampled->GetTransform();
    if (SampleSamplerResultGrid(sampler, sampled, mSampledGrey)) mSampled = sampled;
}

bool DMModuleSplitter::TryDecodeSamplerGrid(const LVX_CodeArea& codeArea, int scale) {
    // The corners must be taken before decoding, because MakeResult builds its points from
    // mCorners. The module size passed on is in scaled pixels: 12 at scale 2 becomes 6.
    if (!mSampled || !mSampled->GetBitMatrix() || !TakeSamplerCorners(*mSampled, scale)) return false;
    mResult = Decode(mSampled->GetBitMatrix(), mSampled->GetConfidence(), MathUtils::round(mModuleSize / float(scale)),
                     codeArea.GetAngle());
    return bool(mResult);
}

OVRef<matrixcore::Result> DMModuleSplitter::ReadModules(const LVX_CodeArea&) {
    // The modules were read from the straightened grid, hence the pitch as their size and an angle
    // of 0.
    return Decode(mModuleMatrix, ScoreModuleMatrix(mModuleSamples, mModuleMatrix), mPitch, 0);
}

OVRef<matrixcore::Result> DMModuleSplitter::Decode(const OVRef<matrixcore::BitMatrix>& modules, int samplingScore,
                                                   int moduleSize, int angle) const {
    OVRef<matrixcore::DecoderResult> decoded;
    if (mIsEcc000To140) {
        matrixcore::datamatrix::Ecc000To140State state;
        state.mirrorMode = uint32_t(GetMirrorMode());
        decoded = matrixcore::datamatrix::DecodeDataMatrixEcc000To140(state, modules);
    } else {
        decoded = matrixcore::datamatrix::Decoder(uint32_t(GetMirrorMode())).decode(modules);
    }
    // An empty result tells the caller that decoding failed.
    if (!decoded) return {};
    const OVRef<matrixcore::Result> result = MakeResult(*decoded, BF_DATAMATRIX, modules, moduleSize, angle);
    matrixcore::datamatrix::CompleteDataMatrixResult(*result, *decoded, mColumns, mRows, mIsEcc000To140, samplingScore);
    return result;
}

}  // namespace orvane::lvx
