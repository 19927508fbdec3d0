/*
 * Reads a Data Matrix zone in passes that locate the module grid, sample it and decode the
 * modules. The flag readsEcc000To140 selects the symbol family of a pass; decode tries one family
 * and, where the older symbols are enabled, the other after a failure. A Reading carries the
 * sampled grid and the decoded data between the steps, and MakeResult needs both. If no pass
 * succeeds, the last noted symbol size goes out in a result of its own.
 */
#include "decode/datamatrix_reader.h"

#include <algorithm>

#include "decode/multi_format_reader.h"
#include "main/lvx_img_readbarcode/matrix_result.h"
#include "matrix/datamatrix/datamatrix_decode_info.h"
#include "matrix/datamatrix/dm_decoder.h"
#include "matrix/datamatrix/dm_grid_locator.h"
#include "matrix/datamatrix/dm_ortho_sampler.h"
#include "matrix/datamatrix/dm_version.h"
#include "matrix/datamatrix/ecc000_140.h"
#include "platform/base/mathutils.h"
#include "settings/barcode_format.h"

namespace orvane::lvx {

using namespace matrixcore;
using datamatrix::DMVersion;

namespace {

CDataMatrixDetails MakeDetails(const DecoderResult& decoded, int columns, int rows) {
    const auto* version = dynamic_cast<const DMVersion*>(decoded.getExtraData().get());
    // Without a version the symbol counts as a single data region, one row and one column smaller
    // than the whole: 21 x 21 modules give a region of 20 x 20.
    if (!version) return {rows, columns, rows - 1, columns - 1, 1};
    return {rows, columns, version->getDataRegionSizeRows(), version->getDataRegionSizeColumns(),
            version->getDataRegionCount()};
}

// Larger symbols are sampled less surely, and weaker protection leaves more errors unseen.
int ScoreSymbol(int averageSide, int ecc000To140Level) {
    // A negative level takes this scale: an average side of 10 scores 100, one of 144 scores 70.
    if (ecc000To140Level < 0) return int(100 - float(averageSide - 10) / 134 * 30);
    constexpr int kScores[5] = {20, 70, 80, 90, 100};
    // A side of 7 keeps the full score of its level and one of 52 loses 20, so level 3 drops from
    // 90 to 70. Levels above 4 share the last score.
    return int(float(kScores[std::min(ecc000To140Level, 4)]) - float(averageSide - 7) / 45 * 20);
}

}  // namespace

OVRef<DecoderResult> DataMatrixReader::DecodeModules(const LVXSamplerResult& sampled) const {
    if (!sampled.GetBitMatrix()) return {};
    if (readsEcc000To140) {
        datamatrix::Ecc000To140State state;
        state.mirrorMode = uint32_t(mirrorMode);
        return DecodeDataMatrixEcc000To140(state, sampled.GetBitMatrix());
    }
    return datamatrix::Decoder(uint32_t(mirrorMode)).decode(sampled.GetBitMatrix());
}

void DataMatrixReader::NoteTriedSize(const LVXSamplerResult& sampled) {
    triedSizes.push_back({sampled.GetModuleColumns(), sampled.GetModuleRows()});
}

// Works on the grid that ReadOnePass has located. If the first samples can't be decoded, the
// modules are sampled again from the grey image and decoded once more. A stop or the end of the
// time ends the attempt before the first decoding.
bool DataMatrixReader::SampleAndDecode(const DMSampler& sampler, const Images& images, Reading& reading) {
    if (!SampleSamplerResultGrid(sampler, reading.sampled, images.moduleSamples) || IsStopped() ||
        IsTimeUp(decodeContext))
        return false;
    LogSampledModules(reading.sampled->GetBitMatrix(), "DataMatrix_SAMPLE_IMAGE.png");
    reading.decoded = DecodeModules(*reading.sampled);
    if (!reading.decoded && SampleSamplerResultFromGrey(sampler, reading.sampled)) {
        reading.decoded = DecodeModules(*reading.sampled);
    }
    return bool(reading.decoded);
}

// Samples the located grid region by region and decodes it once, without the second sampling and
// the retry that the other path has.
bool DataMatrixReader::ReadByRegions(DMSampler& sampler, Reading& reading) {
    reading.sampled = LocateDataMatrixGrid(sampler, *codeArea);
    if (IsStopped() || !reading.sampled) return false;
    if (!SampleDataMatrixRegions(sampler, reading.sampled) || IsStopped()) return false;
    reading.decoded = DecodeModules(*reading.sampled);
    return bool(reading.decoded);
}

bool DataMatrixReader::ReadOnePass(const Images& images, Reading& reading) {
    // Both passes share the caller's object, so samples of the first must not remain for the
    // second.
    images.moduleSamples.Reset();
    if (!readsEcc000To140 && partitionMask == PM_ALIGNMENT_PARTITION) {
        DMSampler sampler(images.binary, images.grey, hints, decodeContext, false);
        return ReadByRegions(sampler, reading);
    }
    DMOrthoSampler sampler(images.binary, images.grey, hints, decodeContext, readsEcc000To140);
    reading.sampled = sampler.SupplementLocationInfo(*codeArea);
    if (SampleAndDecode(sampler, images, reading)) return true;
    if (IsTimeUp(decodeContext)) return false;
    // A size is noted only if modules were sampled and the sampler did not guess it, because
    // decode may report it without any decoded data to confirm it.
    if (reading.sampled && reading.sampled->GetBitMatrix() && !sampler.isSizeGuessed) NoteTriedSize(*reading.sampled);
    return RetryDataMatrixSampling(images, reading);
}

OVRef<Result> DataMatrixReader::MakeResult(const Reading& reading) const {
    constexpr int kEcc200 = 5;  // behind the levels 0 to 4 of the older symbols
    const std::string level = reading.decoded->getECLevel();
    // The level is a digit in text form, so "3" becomes 3. ECC 200, and an older symbol that names
    // no level, give -1.
    const int oldLevel = readsEcc000To140 && !level.empty() ? level[0] - '0' : -1;
    const LVXSamplerResult& sampled = *reading.sampled;
    const int columns = sampled.GetModuleColumns(), rows = sampled.GetModuleRows();
    const OVRef<Result> result = MakeMatrixResult(*reading.decoded, sampled.GetCornerPoints(), BF_DATAMATRIX,
                                                  MathUtils::round(sampled.GetModuleSize()), sampled.GetWidth(),
                                                  sampled.GetHeight(), codeArea->GetAngle());
    result->dataMatrixDetails = MakeDetails(*reading.decoded, columns, rows);
    result->setErrorCorrectionLevel(readsEcc000To140 ? oldLevel : kEcc200);
    const int modulesScore =
        readsEcc000To140 ? sampled.GetConfidence() : ScoreDecodedCodewords(*reading.decoded, sampled.GetConfidence());
    // An oblong symbol is scored by its mean side: 8 x 18 modules count as 13 and score 99 for an
    // ECC 200 symbol.
    result->setConfidence(CombineLevelAndCodewordScore(ScoreSymbol((columns + rows) / 2, oldLevel), modulesScore));
    result->setModuleMatrix(sampled.GetBitMatrix());
    return result;
}

void DataMatrixReader::decode(OVRef<Result>& out, OVRef<OVMatrix> binaryImage, OVRef<OVMatrix> grayImage,
                              OVRef<OVMatrix>& moduleSamples) {
    // Cleared first, so that a missing or empty binary image leaves no result of an earlier call.
    out.Reset();
    if (!binaryImage || binaryImage->empty()) return;
    const Images images{binaryImage, grayImage, moduleSamples};
    Reading reading;
    // The likelier family comes first.
    readsEcc000To140 = codeArea->ecc000Enabled && codeArea->ecc000Candidate;
    bool isRead = ReadOnePass(images, reading);
    if (!isRead && codeArea->ecc000Enabled) {
        // The flag has to change before the second pass and stays changed afterwards, since
        // MakeResult takes level and score from it.
        readsEcc000To140 = !readsEcc000To140;
        isRead = ReadOnePass(images, reading);
    }
    if (isRead) {
        out = MakeResult(reading);
    } else if (!triedSizes.empty()) {
        const auto info = MakeOVRefOfObject<DataMatrixDecodeInfo>();
        // The latest size wins, so after two failed passes it may come from the second family.
        info->columns = triedSizes.back().columns;
        info->rows = triedSizes.back().rows;
        out = MakeOVRefOfObject<Result>(info);
    }
}

}  // namespace orvane::lvx
