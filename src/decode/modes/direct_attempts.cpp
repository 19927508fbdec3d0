/*
 * Connects a localized zone to the decoders that read it straight from its images or scan lines.
 * The three functions share no state: each sets up its own decoder for the call. The DPM decoder
 * comes from the module table and may be absent, the scan line decoder is followed by two GS1
 * DataBar attempts, and the classifier only names candidates for a caller that decodes the rows
 * itself.
 */
#include "decode/modes/direct_attempts.h"

#include "decode/module_function_table.h"
#include "decode/units/decode_unit.h"
#include "dpm/code_area_standardizer.h"
#include "oned/scans/scan_decoder.h"
#include "pipeline/function_log.h"

namespace orvane::lvx {

void TryDecodeDPM(const OVRef<OVMatrix>& binaryImage, const OVRef<OVMatrix>& greyImage, OVContourImg* contourImage,
                  const OVRef<LVX_CodeArea>& codeArea, std::vector<OVRef<matrixcore::Result>>& results) {
    const FunctionLog log(5, "TryDecodeDPM");
    const auto decode = LVXModuleLoader::Instance().Table().DecodeDPMCode;
    // Without the decoder in the table the results stay as they were, just as when nothing is
    // found.
    if (!decode) return;
    CodeAreaStandardizer standardizer(binaryImage, greyImage, contourImage, codeArea);
    OVRef<matrixcore::Result> result;
    decode(standardizer, result);
    if (result) results.push_back(result);
}

OVRef<matrixcore::Result> DecodeDirectScanOned(const OVMatrix* image, LVX_CodeArea& codeArea, uint64_t formats,
                                               const std::vector<LVX_BarcodeFormatSpecification*>& specifications) {
    // The decoders move the zone's edges.
    const std::vector<std::vector<int>> lines = codeArea.scanRunLists;
    const ScanLineEnds ends = codeArea.scanLineEnds;
    DecodeHints hints;
    hints.specifications = &specifications;
    // Formats and their specification have to change together. The decoder below holds a pointer
    // to these hints, so they must outlive it.
    const auto ask = [&](uint64_t wanted) {
        hints.formats = wanted;
        hints.specification = FindUnitFormatSpecification(wanted, specifications);
    };

    ask(formats);
    LVXOnedDecoder linear(&codeArea);
    linear.mHints = &hints;
    linear.mAltImagePtr = image;
    OVRef<matrixcore::Result> result = DecodeOnedScanLinesAllFormats(linear, lines, ends, formats);
    // The requested formats aren't consulted here, so a task for Code 128 alone can get a DataBar
    // result from this function. The first format that reads ends the loop.
    for (uint64_t format : {BF_GS1_DATABAR_OMNIDIRECTIONAL, BF_GS1_DATABAR_EXPANDED}) {
        if (result) break;
        ask(format);
        result = WithScanDecoder(format, hints, &codeArea, [&](LVXOnedDecoder& decoder) {
            decoder.mAltImagePtr = image;
            const auto read = DecodeOnedScanLinesOneFormat(decoder, lines, ends, format, false, nullptr);
            // The second pass, with the flag set, runs only when the first gave nothing.
            return read ? read : DecodeOnedScanLinesOneFormat(decoder, lines, ends, format, true, nullptr);
        });
    }
    return result;
}

std::pair<std::vector<uint64_t>, std::vector<uint64_t>> ClassifyDirectScanOnedFormats(
    const std::vector<std::vector<int>>& scanLines,
    const std::vector<LVX_BarcodeFormatSpecification*>& specifications) {
    LVXOnedMultiFormatDecoder decoder;
    decoder.mFormatSpecifications = &specifications;
    return decoder.DecodeOnedByScanLines(scanLines);
}

}  // namespace orvane::lvx
