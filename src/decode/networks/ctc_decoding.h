#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "main/lvx_img_readbarcode/records/result.h"
#include "pipeline/code_area.h"
#include "platform/base/ovref.h"
#include "platform/imaging/ov_matrix.h"
#include "platform/imaging/ov_model.h"
#include "settings/model_wrappers.h"
#include "settings/settings_forward.h"

// Reading linear codes with networks that name the width of one bar or space after the other.
namespace orvane::lvx {

// A bar or a space with the two likeliest widths. Probabilities are tenths: 10 is certain.
struct CTCElement {
    int width = 0;  // modules
    float probability = 0;
    int secondWidth = 0;  // 0 = none
    float secondProbability = 0;
    int frame = 0;  // of the network's output, left to right
};
using CTCElements = std::vector<CTCElement>;

// The elements of one head. Its first label is the blank one, the others stand for these widths. Values are turned into
// probabilities in place; a head of another shape gives nothing.
CTCElements DecodeCTCBestPath(OV_CTCModel::Head& head, const std::vector<int>& widths);

// Gives Code 128 characters in the middle, and EAN/UPC digits and guards, that can't be right the second likeliest
// width of one element. True when something was changed.
bool RepairCode128Widths(CTCElements& elements);
bool RepairEanUpcWidths(CTCElements& elements);

// Brings the heads to the 30 bars and 29 spaces of an EAN-13 code by the order of their frames; false when it can't be
// done.
bool AlignEanUpcElements(CTCElements& bars, CTCElements& spaces, const OV_CTCModel::Head& barHead,
                         const OV_CTCModel::Head& spaceHead);

// Reads a cut of a zone, whose vertices lie in it. The formats of the model choose the way; `candidates` narrows them.
OVRef<matrixcore::Result> DecodeBarcodeByCTC(uint64_t modelFormats, uint64_t candidates, const OVRef<OVMatrix>& image,
                                             const LVX_CodeArea& area, const LVX_CTCModelWrapper& wrapper,
                                             const std::vector<LVX_BarcodeFormatSpecification*>& specifications);

}  // namespace orvane::lvx
