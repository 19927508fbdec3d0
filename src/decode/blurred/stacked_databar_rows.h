#pragma once

#include <cstdint>
#include <vector>

#include "main/lvx_img_readbarcode/records/result.h"
#include "pipeline/decode_hints.h"
#include "platform/base/ovref.h"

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

}  // namespace orvane::lvx
