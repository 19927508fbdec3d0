/*
 * Reads a DotCode symbol in up to two passes over the binary picture. The first pass samples the
 * picture as it is. If nothing decodes and time is left, the dot runs counted by that pass's
 * sampler decide whether the dots are dilated for a second pass. Both passes share one helper,
 * which tries two module matrices for a sampled symbol.
 */
#include "decode/readers/dotcode_reader.h"

#include <algorithm>

#include "matrix/dotcode/dotcode_decoder.h"
#include "matrix/dotcode/dotcode_result.h"
#include "matrix/dotcode/dotcode_sampler.h"
#include "platform/base/mathutils.h"
#include "platform/imaging/ov_blur.h"

namespace orvane::lvx {

using matrixcore::Result;

void DotCodeReader::decode(OVRef<Result>& out, OVRef<OVMatrix> binaryImage, OVRef<OVMatrix> grayImage,
                           OVRef<OVMatrix>& moduleSamples) {
    out.Reset();
    if (!binaryImage || binaryImage->empty()) return;
    DotCodeSmapler sampler(binaryImage, grayImage, hints);
    out = ReadSymbol(sampler, moduleSamples);
    if (out || IsTimeUp(decodeContext)) return;

    // Dots far smaller than a module are lost between the places that are looked at.
    const int dotSize = sampler.dotRunLengthSum / std::max(1, sampler.dotRunCount);
    // A dot size of 0 gives nothing to grow from, and dots as wide as a module need no growth.
    // Otherwise growth fills the gap: modules of 10 pixels with dots of 4 give truncate(10.5 - 4)
    // = 6, and the lower bound of 1 covers dots that are just short of a module.
    if (dotSize == 0 || static_cast<float>(dotSize) >= codeArea->moduleSize) return;
    const int growth = MathUtils::truncate(std::max(codeArea->moduleSize + 0.5f - dotSize, 1.0f));
    const OVRef<OVMatrix> grown = OVBlur::Morphology(*binaryImage, OVMORPH_DILATE, OVMORPH_ELLIPSE, growth, growth);
    DotCodeSmapler samplerOfGrown(grown, grayImage, hints);
    out = ReadSymbol(samplerOfGrown, moduleSamples);
}

OVRef<Result> DotCodeReader::ReadSymbol(DotCodeSmapler& sampler, OVRef<OVMatrix>& moduleSamples) const {
    constexpr int kConfidenceOfDots = 80;
    const OVRef<LVXSamplerResult> symbol = sampler.CreateDotCodeSamplerResult(*codeArea);
    sampler.SampleDotCodeModules(symbol, moduleSamples);
    if (!symbol || IsTimeUp(decodeContext)) return {};
    DotCodePlace place{sampler.cornerPoints, MathUtils::round(symbol->GetModuleSize()), symbol->GetWidth(),
                       symbol->GetHeight(), symbol->GetConfidence()};
    // The sampler's own dot matrix is the fallback. Each attempt starts from a fresh state, so a
    // rotation found for the first matrix can't leak into the second.
    for (const OVRef<matrixcore::BitMatrix>& modules : {symbol->GetBitMatrix(), sampler.dotMatrix}) {
        DotCodeDecodeState state{.mirrorMode = mirrorMode};
        if (const auto decoded = DecodeDotCodeCodewords(state, modules)) {
            return MakeDotCodeResult(*decoded, place, state.rotation, modules);
        }
        place.samplingConfidence = kConfidenceOfDots;
    }
    return {};
}

}  // namespace orvane::lvx
