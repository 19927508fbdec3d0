#pragma once

#include "main/lvx_img_readbarcode/records/decoder_result.h"
#include "main/lvx_img_readbarcode/records/result.h"
#include "pdf417/pdf417_types.h"

namespace orvane::lvx {

// What a PDF417 symbol consists of, beside its text.
struct PDF417Structure {
    int rows = 0, dataColumns = 0, ecLevel = 0;
    bool hasLeft = true, hasRight = true;                  // sides that were located
    const matrixcore::CodewordVector& codewords;           // corrected
    const matrixcore::pdf417::DetectionResult* detection;  // may be null
    const matrixcore::ValueVotes* votes;                   // may be null
};

// Adds details, level, module matrix and confidence to a PDF417 result.
void AddPDF417Structure(matrixcore::Result& result, const matrixcore::DecoderResult& decoded,
                        const PDF417Structure& structure);

}  // namespace orvane::lvx
