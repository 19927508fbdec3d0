/*
 * Reads a Data Matrix symbol in up to two passes, one for ECC 200 and one for the older symbols. A
 * pass locates and samples the grid, decodes the modules, and falls back to other ways of sampling
 * when that fails. Reading carries the grid and the decoded data from step to step, and
 * readsEcc000To140 tells the steps which family the pass is for. If no pass decodes, the last size
 * that was tried is reported instead.
 */
#include "decode/readers/datamatrix_reader.h"

#include "decode/readers/multi_format_reader.h"
#include "main/lvx_img_readbarcode/matrix_result.h"
#include "main/lvx_img_readbarcode/records/datamatrix_decode_info.h"
#include "matrix/datamatrix/dm_decoder.h"
#include "matrix/datamatrix/dm_grid_locator.h"
#include "matrix/datamatrix/dm_ortho_sampler.h"
#include "matrix/datamatrix/dm_result.h"
#include "matrix/datamatrix/ecc000_140.h"
#include "platform/base/mathutils.h"
#include "settings/barcode_format.h"

namespace orvane::lvx {

using namespace matrixcore;

// Returns null when nothing was sampled. The family flag picks the decoder, so it must be set
// before any sampling starts.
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

bool DataMatrixReader::SampleAndDecode(const DMSampler& sampler, const Images& images, Reading& reading) {
    // A stop or a spent time limit after sampling counts as failure, which saves the decoding.
    if (!SampleSamplerResultGrid(sampler, reading.sampled, images.moduleSamples) || IsStopped() ||
        IsTimeUp(decodeContext))
        return false;
    LogSampledModules(reading.sampled->GetBitMatrix(), "DataMatrix_SAMPLE_IMAGE.png");
    reading.decoded = DecodeModules(*reading.sampled);
    return bool(reading.decoded);
}

// Locates the grid, then samples region by region, so that a region may lie off the common grid.
// It notes no tried size when it fails.
bool DataMatrixReader::ReadByRegions(DMSampler& sampler, Reading& reading) {
    reading.sampled = LocateDataMatrixGrid(sampler, *codeArea);
    if (IsStopped() || !reading.sampled) return false;
    if (!SampleDataMatrixRegions(sampler, reading.sampled) || IsStopped()) return false;
    reading.decoded = DecodeModules(*reading.sampled);
    return bool(reading.decoded);
}

bool DataMatrixReader::ReadOnePass(const Images& images, Reading& reading) {
    images.moduleSamples.Reset();
    // Holds only when regions are the sole partition asked for; the older symbols take the path
    // below whatever the mask says.
    if (!readsEcc000To140 && partitionMask == PM_ALIGNMENT_PARTITION) {
        DMSampler sampler(images.binary, images.grey, hints, decodeContext, false);
        return ReadByRegions(sampler, reading);
    }
    DMOrthoSampler sampler(images.binary, images.grey, hints, decodeContext, readsEcc000To140);
    reading.sampled = sampler.SupplementLocationInfo(*codeArea);
    if (SampleAndDecode(sampler, images, reading)) return true;
    // Running out of time ends the pass before its size is noted and before the costlier retries.
    if (IsTimeUp(decodeContext)) return false;
    if (reading.sampled && reading.sampled->GetBitMatrix()) NoteTriedSize(*reading.sampled);
    return RetryDataMatrixSampling(images, reading);
}

// Needs both parts of the reading, so it may run only after a pass has returned true.
OVRef<Result> DataMatrixReader::MakeResult(const Reading& reading) const {
    const LVXSamplerResult& sampled = *reading.sampled;
    const int columns = sampled.GetModuleColumns(), rows = sampled.GetModuleRows();
    const OVRef<Result> result = MakeMatrixResult(*reading.decoded, sampled.GetCornerPoints(), BF_DATAMATRIX,
                                                  MathUtils::round(sampled.GetModuleSize()), sampled.GetWidth(),
                                                  sampled.GetHeight(), codeArea->GetAngle());
    datamatrix::CompleteDataMatrixResult(*result, *reading.decoded, columns, rows, readsEcc000To140,
                                         sampled.GetConfidence());
    result->setModuleMatrix(sampled.GetBitMatrix());
    return result;
}

void DataMatrixReader::decode(OVRef<Result>& out, OVRef<OVMatrix> binaryImage, OVRef<OVMatrix> grayImage,
                              OVRef<OVMatrix>& moduleSamples) {
    out.Reset();
    if (!binaryImage || binaryImage->empty()) return;
    // Images keeps a reference to moduleSamples, so the reset at the start of each pass reaches
    // the caller's matrix.
    const Images images{binaryImage, grayImage, moduleSamples};
    Reading reading;
    // The likelier family comes first.
    readsEcc000To140 = codeArea->ecc000Enabled && codeArea->ecc000Candidate;
    bool isRead = ReadOnePass(images, reading);
    if (!isRead && codeArea->ecc000Enabled) {
        // The flag stays as the successful pass had it, because MakeResult hands it on.
        readsEcc000To140 = !readsEcc000To140;
        isRead = ReadOnePass(images, reading);
    }
    if (isRead) {
        out = MakeResult(reading);
    } else if (!triedSizes.empty()) {
        // The result then holds only decode information, with the size from the latest entry.
        const auto info = MakeOVRefOfObject<DataMatrixDecodeInfo>();
        info->columns = triedSizes.back().columns;
        info->rows = triedSizes.back().rows;
        out = MakeOVRefOfObject<Result>(info);
    }
}

}  // namespace orvane::lvx
