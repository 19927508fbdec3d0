/*
 * Reads Aztec symbols by finding them in the binary picture, sampling their modules and decoding
 * these into a result with corners and confidence. AztecReader::decode makes up to two attempts
 * with one sampler: first with the symbol it locates, then, if time is left, with a fitted module
 * grid. In ReadSymbol a symbol without layers goes to ReadRune, any other through sampling and
 * DecodeSampled. A symbol that isn't compact gets a second sampling when its first decoding fails.
 */
#include "decode/readers/aztec_reader.h"

#include <algorithm>
#include <string>

#include "decode/module_function_table.h"
#include "decode/readers/multi_format_reader.h"
#include "main/lvx_img_readbarcode/matrix_result.h"
#include "pipeline/corner_measures.h"
#include "platform/base/mathutils.h"
#include "platform/base/ovquad.h"
#include "settings/barcode_format.h"
#include "settings/mode_values.h"

namespace orvane::lvx {
namespace {

using matrixcore::DecoderResult;
using matrixcore::Result;
using Corners = LVXSamplerResult::Points;

OVRef<Result> MakeResult(const DecoderResult& decoded, const AztecSamplerResult& symbol, const Corners& corners,
                         int confidence, int angle) {
    const OVRef<Result> result =
        matrixcore::MakeMatrixResult(decoded, corners, BF_AZTEC, MathUtils::round(symbol.GetModuleSize()),
                                     symbol.GetWidth(), symbol.GetHeight(), angle, decoded.getRawBytes());
    const int side = symbol.GetModuleColumns();
    // The sign tells the two kinds apart: three layers are given as -3 for a compact symbol and as
    // 3 for a full one.
    result->aztecDetails = CAztecDetails(side, side, symbol.compact ? -symbol.nbLayers : symbol.nbLayers);
    result->setConfidence(confidence);
    result->setModuleMatrix(symbol.GetBitMatrix());
    result->setMirroredSymbol(symbol.mirrored);
    return result;
}

OVRef<DecoderResult> DecodeSampled(const OVRef<AztecSamplerResult>& symbol, int& levelScore) {
    LogSampledModules(symbol->GetBitMatrix(), "Aztec_SAMPLE_IMAGE.png", 0);
    OVRef<DecoderResult> decoded;
    LVXModuleLoader::Instance().DecodeAztecSymbol(decoded, symbol, &levelScore);
    // Empty text counts as a failure, so that the caller goes on to its next attempt.
    return decoded && !decoded->getText().empty() ? decoded : OVRef<DecoderResult>();
}

// By the reference grid, or by the symbol's extent.
bool SampleAgain(const OVRef<AztecSampler>& sampler, OVRef<AztecSamplerResult>& symbol, bool byReferenceGrid,
                 OVRef<OVMatrix>& moduleSamples) {
    const LVXModuleLoader& loader = LVXModuleLoader::Instance();
    // Keeps the first symbol alive as input while `symbol` takes the new one.
    const OVRef<AztecSamplerResult> first = symbol;
    if (byReferenceGrid) {
        loader.LocateAztecReferenceGridEntry(sampler, symbol, first);
    } else {
        loader.RefitAztecSymbolEntry(sampler, symbol, first);
    }
    const auto sample = byReferenceGrid ? loader.Table().SampleAztecGridByCellsEntry : loader.Table().SampleAztecGrid;
    // The table's entry may be null, and the new symbol too; either one ends the attempt.
    return symbol && sample && sample(sampler, symbol, moduleSamples);
}

OVRef<Result> ReadRune(const AztecSamplerResult& symbol, int angle) {
    constexpr int kLargestValue = 255;
    constexpr double kBestScore = 90;
    const Corners points = symbol.GetCornerPoints();
    // For a symbol without layers `nbDataBlocks` carries the value itself, which has to fit one
    // byte. Two outlines of four points are needed below.
    if (symbol.nbDataBlocks > kLargestValue || points.size() < 8) return {};

    // Two outlines of the same symbol: the more alike, the surer.
    float areas[2];
    for (int i : {0, 1}) {
        OVQuadPoints corners;
        for (int k = 0; k < 4; ++k) corners[k] = ToPixel(*points[4 * i + k]);
        OV_Quad quad(corners);
        quad.SetVerticesToClockWise(-1);
        areas[i] = quad.GetArea();
    }
    const float larger = std::max(areas[0], areas[1]), smaller = std::min(areas[0], areas[1]);
    // Areas of 80 and 100 give 0.8 * 90 = 72, equal ones 90. Two empty outlines give 0 instead of
    // a division by zero.
    const int confidence = larger > 0 ? MathUtils::round(float(double(smaller) / larger * kBestScore)) : 0;
    // The larger outline supplies the corners: points 4 to 7 if the second is larger, otherwise 0
    // to 3.
    const auto first = points.begin() + (areas[0] < areas[1] ? 4 : 0);

    auto rawBytes = MakeOVRefOfObject<OVArray<unsigned char>>(1);
    (*rawBytes)[0] = static_cast<unsigned char>(symbol.nbDataBlocks);
    // The text is the value in decimal digits, so 25 is read as "25" with the single raw byte 25.
    const DecoderResult decoded(std::move(rawBytes), std::to_string(symbol.nbDataBlocks));
    return MakeResult(decoded, symbol, Corners(first, first + 4), confidence, angle);
}

}  // namespace

void AztecReader::decode(OVRef<Result>& out, OVRef<OVMatrix> binaryImage, OVRef<OVMatrix> grayImage,
                         OVRef<OVMatrix>& moduleSamples) {
    // Cleared first, so every early return leaves no result from a former call.
    out.Reset();
    if (!binaryImage || binaryImage->empty()) return;
    const auto sampler = MakeOVRefOfObject<AztecSampler>(binaryImage, grayImage, hints);
    out = ReadSymbol(sampler, sampler->RunAztecSampler(*codeArea), moduleSamples);
    if (!out && !IsTimeUp(decodeContext)) out = ReadSymbol(sampler, sampler->FitModuleGrid(*codeArea), moduleSamples);
}

OVRef<Result> AztecReader::ReadSymbol(const OVRef<AztecSampler>& sampler, OVRef<AztecSamplerResult> symbol,
                                      OVRef<OVMatrix>& moduleSamples) const {
    if (!symbol) return {};
    if (symbol->nbLayers < 1) return ReadRune(*symbol, codeArea->GetAngle());

    // Stands unless the decoder writes a score of its own.
    int levelScore = 100;
    if (!SampleAztecGrid(sampler, symbol, moduleSamples) || IsTimeUp(decodeContext)) return {};
    OVRef<DecoderResult> decoded = DecodeSampled(symbol, levelScore);
    if (!decoded && !symbol->compact) {
        // The partition mask chooses how the grid is found anew; only one of the two ways is
        // tried.
        const bool byReferenceGrid = (partitionMask & PM_ALIGNMENT_PARTITION) != 0;
        if (!SampleAgain(sampler, symbol, byReferenceGrid, moduleSamples) || IsTimeUp(decodeContext)) return {};
        decoded = DecodeSampled(symbol, levelScore);
    }
    if (!decoded) return {};
    // Taken after a possible second sampling, so confidence, corners and modules come from the
    // symbol that was really decoded.
    const int score = matrixcore::ScoreDecodedCodewords(*decoded, symbol->GetConfidence());
    const int confidence = matrixcore::CombineLevelAndCodewordScore(levelScore, score);
    return MakeResult(*decoded, *symbol, symbol->GetCornerPoints(), confidence, codeArea->GetAngle());
}

}  // namespace orvane::lvx
