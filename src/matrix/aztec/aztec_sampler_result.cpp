/*
 * Builds the result of locating an Aztec symbol, fills it with the sampled modules and copies its
 * parameters out for callers.
 */
#include "matrix/aztec/aztec_sampler_result.h"

#include "main/lvx_img_readbarcode/grid_sampler.h"
#include "matrix/aztec/aztec_sampler.h"

namespace orvane::lvx {

AztecSamplerResult::AztecSamplerResult(OVRef<OVArray<OVRef<matrixcore::ResultPoint>>>& corners, bool compact,
                                       int nbDataBlocks, int nbLayers, float moduleSize)
    : LVXSamplerResult(OVRef<matrixcore::BitMatrix>(), corners),
      compact(compact),
      nbDataBlocks(nbDataBlocks),
      nbLayers(nbLayers),
      moduleSize(moduleSize) {
    moduleSize_ = moduleSize + 0.5f;
}

bool SampleAztecGrid(OVRef<AztecSampler> sampler, OVRef<AztecSamplerResult> result, OVRef<OVMatrix>& moduleGrey) {
    if (!sampler || !result) return false;
    // The symbol is square, so this count serves for the columns and the rows.
    const int side = result->GetModuleColumns();
    OVRef<matrixcore::BitMatrix> modules;
    int confidence = 0;
    SampleModuleGrid(*sampler, modules, sampler->image_, moduleGrey, {side, side, result->GetTransform()}, {},
                     &confidence);
    // A failed sampling returns before the result is touched, so its matrix and confidence stay as
    // they were.
    if (!modules) return false;
    result->SetBitMatrix(modules);
    result->SetConfidence(confidence);
    return true;
}

void GetAztecParameters(OVRef<AztecSamplerResult> result, bool& compact, int& dataCodewords, int& layers,
                        float& moduleSize) {
    // Without a result the four arguments keep the caller's values.
    if (!result) return;
    compact = result->compact;
    // With 0 layers this is the value of a rune, not a count.
    dataCodewords = result->nbDataBlocks;
    layers = result->nbLayers;
    moduleSize = result->moduleSize;
}

}  // namespace orvane::lvx
