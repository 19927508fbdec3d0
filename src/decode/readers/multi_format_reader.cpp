/*
 * Builds one reader for each matrix format that the hints ask for and tries them in the order of a
 * fixed table until one gives a result. The constructor hands the same code area, context and
 * hints to each reader, so decoding needs no further setup. A helper for the readers writes
 * sampled modules to the log as a picture.
 */
#include "decode/readers/multi_format_reader.h"

#include "decode/readers/aztec_reader.h"
#include "decode/readers/datamatrix_reader.h"
#include "decode/readers/dotcode_reader.h"
#include "decode/readers/maxicode_reader.h"
#include "decode/readers/micro_qr_reader.h"
#include "decode/readers/micropdf417_reader.h"
#include "decode/readers/pdf417_reader.h"
#include "decode/readers/qr_reader.h"
#include "pipeline/code_area_helpers.h"
#include "pipeline/format_groups.h"
#include "platform/base/ovlog.h"
#include "platform/imaging/ov_draw.h"
#include "settings/barcode_format.h"
#include "settings/format_specification.h"
#include "settings/partition_modes.h"

namespace orvane::lvx {

namespace {

// Gives every reader type a factory with the same signature, so that plain function pointers can
// stand in the constant table below.
template <class FormatReader>
OVRef<Reader> MakeReader() {
    return MakeOVRefOfObject<FormatReader>();
}

struct ReaderOfFormat {
    uint64_t format;
    OVRef<Reader> (*make)();
    int defaultMirrorMode;
};

// In order of trying.
constexpr ReaderOfFormat kReaders[] = {
    {BF_QR_CODE, MakeReader<QRCodeReader>, MM_BOTH},
    {BF_DATAMATRIX, MakeReader<DataMatrixReader>, MM_BOTH},
    {BF_PDF417, MakeReader<PDF417Reader>, MM_BOTH},
    {BF_AZTEC, MakeReader<AztecReader>, MM_BOTH},
    {BF_MAXICODE, MakeReader<MaxiCodeReader>, MM_NORMAL},
    {BF_MICRO_QR, MakeReader<MicroQRCodeReader>, MM_BOTH},
    {BF_MICRO_PDF417, MakeReader<MicroPDF417Reader>, MM_BOTH},
    {BF_DOTCODE, MakeReader<DotCodeReader>, MM_BOTH},
};
// The format bits of the rows are joined and compared with those of the matrix groups at compile
// time. A format added on one side alone stops the build, where it would otherwise be left unread
// without notice.
static_assert(
    [] {
        uint64_t read = 0;
        for (const ReaderOfFormat& row : kReaders) read |= row.format;
        return read == FormatsOf(kMatrixGroups);
    }(),
    "a matrix code has a group but no reader, or a reader but no group");

}  // namespace

// The hints are dereferenced here and must not be null. Code area and hints are kept as plain
// pointers, so they have to outlive the readers.
MultiFormatReader::MultiFormatReader(LVX_CodeArea* codeArea, OVContourImg* decodeContext, DecodeHints* hints) {
    this->hints = hints;
    const LVX_BarcodeFormatSpecification* specification = hints->specification;
    for (const ReaderOfFormat& entry : kReaders) {
        if (!(hints->formats & entry.format)) continue;
        const OVRef<Reader> reader = entry.make();
        reader->decodeContext = decodeContext;
        reader->codeArea = codeArea;
        reader->hints = hints;
        // A specification overrides the mirror mode of the table, even for MaxiCode, whose default
        // is the one that differs from the others.
        reader->mirrorMode = specification ? specification->GetMirrorModeValue() : entry.defaultMirrorMode;
        reader->partitionMask = PartitionMaskOf(specification);
        readers.push_back(reader);
    }
}

void MultiFormatReader::decode(OVRef<matrixcore::Result>& out, OVRef<OVMatrix> binaryImage, OVRef<OVMatrix> grayImage,
                               OVRef<OVMatrix>& moduleSamples) {
    out.Reset();
    // If the hints name no matrix format, the list is empty and so is the result.
    for (const OVRef<Reader>& reader : readers) {
        reader->decode(out, binaryImage, grayImage, moduleSamples);
        if (out) return;
    }
}

void LogSampledModules(const OVRef<matrixcore::BitMatrix>& modules, const char* nameFormat, int index) {
    constexpr int kLevel = 5, kModulePixels = 5;
    // The check comes first so that no picture is built when it wouldn't be written.
    if (!AllowLogging(kLevel, LOG_MODE_IMAGE)) return;
    OVLog::m_instance.WriteTextLog(kLevel, "%s", OVLog::m_instance.MakeImagePath(nameFormat, index).c_str());
    WriteImgLog(OVMatrixWrite(), *ModuleMatrixToImage(modules, kModulePixels), kLevel, nameFormat, index);
}

}  // namespace orvane::lvx
