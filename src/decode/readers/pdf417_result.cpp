/*
 * Completes an existing result with what a decoded PDF417 symbol tells beside its text.
 */
#include "decode/readers/pdf417_result.h"

#include <algorithm>

#include "pdf417/pdf417_module_matrix.h"

namespace orvane::lvx {

void AddPDF417Structure(matrixcore::Result& result, const matrixcore::DecoderResult& decoded,
                        const PDF417Structure& structure) {
    const matrixcore::CodewordVector& codewords = structure.codewords;
    CPDF417Details details(structure.rows, structure.dataColumns, structure.ecLevel, structure.hasLeft,
                           structure.hasRight);
    // codewordsCount has to match the length of this array; without codewords the array has length
    // zero but isn't null.
    details.codewords = new int[codewords.size()];
    details.codewordsCount = static_cast<int>(codewords.size());
    // The first of each pair goes into the details. The second is left out here, but
    // BuildPDF417ModuleMatrix below gets the pairs whole.
    std::transform(codewords.begin(), codewords.end(), details.codewords,
                   [](const std::pair<int, int>& codeword) { return codeword.first; });
    result.pdf417Details = details;
    result.setErrorCorrectionLevel(structure.ecLevel);
    result.setConfidence(static_cast<int>(decoded.score));
    result.setModuleMatrix(matrixcore::pdf417::BuildPDF417ModuleMatrix(
        structure.detection, structure.votes, codewords, structure.dataColumns, structure.rows, structure.ecLevel));
    result.decoderFlag = decoded.decoderFlag;
}

}  // namespace orvane::lvx
