/*
 * Reads a MaxiCode symbol through a sampler and a decoder that are reached by way of the module
 * loader. Sampling runs once, and a second time if the sampler's status allows it and the first
 * matrix didn't decode. A decoded symbol is then turned into a result whose confidence joins a
 * score for the correction level with one for the codewords.
 */
#include "decode/readers/maxicode_reader.h"

#include "decode/module_function_table.h"
#include "decode/readers/multi_format_reader.h"
#include "main/lvx_img_readbarcode/matrix_result.h"
#include "matrix/maxicode/maxicode_sampler.h"
#include "platform/base/mathutils.h"
#include "settings/barcode_format.h"

namespace orvane::lvx {

using matrixcore::DecoderResult;
using matrixcore::Result;

void MaxiCodeReader::decode(OVRef<Result>& out, OVRef<OVMatrix> binaryImage, OVRef<OVMatrix> grayImage,
                            OVRef<OVMatrix>& moduleSamples) {
    out.Reset();
    const LVXModuleLoader& loader = LVXModuleLoader::Instance();
    // Without this entry in the function table there is nothing to sample with, and the caller
    // gets an empty result instead of a call through a null pointer.
    if (!loader.Table().CreateMaxiCodeSampler) return;
    // The sampler is kept outside the loop because both attempts work on the same object, which is
    // also asked at the end whether the symbol was mirrored.
    OVRef<MXSampler> sampler;
    loader.Table().CreateMaxiCodeSampler(sampler, grayImage, binaryImage, binaryImage, grayImage, hints);
    // The first way of sampling may leave a second one to try.
    for (bool isRetry : {false, true}) {
        OVRef<LVXSamplerResult> symbol;
        const int status = loader.RunMaxiCodeSampler(sampler, symbol, moduleSamples, codeArea, hints, isRetry, true);
        // A missing symbol or matrix ends the reading at once, without the second attempt.
        if (!symbol || !symbol->GetBitMatrix() || IsTimeUp(decodeContext)) return;
        LogSampledModules(symbol->GetBitMatrix(), "MaxiCode_SAMPLE_IMAGE_%d.png", isRetry);
        OVRef<DecoderResult> decoded;
        loader.DecodeMaxiCode(decoded, symbol->GetBitMatrix());
        if (decoded) {
            out = MakeResult(*decoded, *symbol, sampler->IsMirrored());
            return;
        }
        if (status != MXSampler::kMaySampleAgain) return;
    }
}

OVRef<Result> MaxiCodeReader::MakeResult(const DecoderResult& decoded, const LVXSamplerResult& symbol,
                                         bool isMirrored) const {
    constexpr int kEnhancedCorrection = 78;  // data codewords
    const OVRef<Result> result = matrixcore::MakeMatrixResult(
        decoded, symbol.GetCornerPoints(), BF_MAXICODE, MathUtils::truncate(codeArea->moduleSize), symbol.GetWidth(),
        symbol.GetHeight(), codeArea->GetAngle());
    // The level is told from the number of data codewords: exactly 78 scores 100, and any other
    // count, such as 94, scores 80.
    const int levelScore = decoded.getDataCodewords() == kEnhancedCorrection ? 100 : 80;
    const int codewordScore = matrixcore::ScoreDecodedCodewords(decoded, symbol.GetConfidence());
    result->setConfidence(matrixcore::CombineLevelAndCodewordScore(levelScore, codewordScore));
    result->setModuleMatrix(symbol.GetBitMatrix());
    result->setMirroredSymbol(isMirrored);
    return result;
}

}  // namespace orvane::lvx
