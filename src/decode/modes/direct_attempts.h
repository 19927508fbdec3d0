#pragma once

#include <cstdint>
#include <utility>
#include <vector>

#include "main/lvx_img_readbarcode/records/result.h"
#include "pipeline/code_area.h"
#include "platform/base/ovref.h"
#include "platform/imaging/contour_image.h"
#include "platform/imaging/ov_matrix.h"
#include "settings/settings_forward.h"

// Ways of reading a zone that need no deblur mode.
namespace orvane::lvx {

// Appends the DataMatrix or QR code marked on a part, if the zone is one.
void TryDecodeDPM(const OVRef<OVMatrix>& binaryImage, const OVRef<OVMatrix>& greyImage, OVContourImg* contourImage,
                  const OVRef<LVX_CodeArea>& codeArea, std::vector<OVRef<matrixcore::Result>>& results);

// Reads the scan lines that the zone was found by: linear codes of the formats, then GS1 DataBar in any case. The
// zone's edges move onto the code.
OVRef<matrixcore::Result> DecodeDirectScanOned(const OVMatrix* image, LVX_CodeArea& codeArea, uint64_t formats,
                                               const std::vector<LVX_BarcodeFormatSpecification*>& specifications);

// The linear formats that scan lines show, best first: read forwards, and backwards.
std::pair<std::vector<uint64_t>, std::vector<uint64_t>> ClassifyDirectScanOnedFormats(
    const std::vector<std::vector<int>>& scanLines, const std::vector<LVX_BarcodeFormatSpecification*>& specifications);

}  // namespace orvane::lvx
