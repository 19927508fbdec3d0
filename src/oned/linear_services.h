#pragma once

#include <cstdint>
#include <vector>

#include "main/lvx_img_readbarcode/records/result.h"
#include "pipeline/code_area.h"
#include "pipeline/decode_hints.h"
#include "platform/base/ovref.h"
#include "platform/imaging/ov_matrix.h"

// What the module function table offers of linear decoding.
namespace orvane::lvx {

struct CandidateGroup;
struct ModuleCountEntry;

// Reads a stacked GS1 DataBar symbol whose printed rows an earlier stage turned into module counts. The format is
// BF_GS1_DATABAR_STACKED_OMNIDIRECTIONAL or BF_GS1_DATABAR_EXPANDED_STACKED. Out stays as it is when nothing is read;
// `sequence` receives the units that were tried last.
void DecodeStackedDataBarFromSegments(OVRef<matrixcore::Result>& out, std::vector<int>& sequence, uint64_t,
                                      std::vector<std::vector<ModuleCountEntry>>& rows,
                                      std::vector<std::vector<CandidateGroup>>& candidates, int format,
                                      DecodeHints* hints);

// Elements and pixels of ink on a few rows of a binary image.
void MeasureScanRowProfile(std::vector<int>& elementCounts, std::vector<int>& barWidths, int& rowCount,
                           OVMatrix* binaryImage, uint64_t);

void CreateAndDestroyOnedDecoder(uint64_t, OVMatrix* image, LVX_CodeArea* codeArea);

}  // namespace orvane::lvx
