#pragma once

#include <cstdint>
#include <vector>

#include "main/lvx_img_readbarcode/records/result.h"
#include "oned/oned_decoder.h"
#include "pipeline/decode_hints.h"
#include "platform/imaging/probe_line.h"
#include "settings/settings_forward.h"

// Reading linear codes whose bars and spaces are measured already.
namespace orvane::lvx {

// Tries the formats of the hints one after the other on runs given in modules, a bar first. The statistics learn how
// well the ends fit each format; a result adds a record that tells its range of runs.
OVRef<matrixcore::Result> DecodeRunsByFormatTable(const std::vector<SegmentInfo>& runs, int totalWidth,
                                                  const std::vector<DeblurredElementInfo>& edges, bool reversed,
                                                  std::vector<FormatDecodeStat>& statistics, DecodeHints& hints);

// Reads the runs forwards (direction 1), backwards (-1) or both ways (0). Reading backwards leaves the list reversed.
// With `checksEan` runs that are no EAN-13 digits take EAN-13 and UPC-A from the hints.
OVRef<matrixcore::Result> DecodeRunWidths(std::vector<SegmentInfo>& runs, int totalWidth,
                                          const std::vector<DeblurredElementInfo>& edges,
                                          std::vector<FormatDecodeStat>& statistics, int direction, DecodeHints& hints,
                                          bool checksEan);

// Reads the scan rows of a zone, widths and length in pixels, as the first of the candidate formats that fits. The
// count is raised to the elements of the longest sequence found.
OVRef<matrixcore::Result> DecodeDirectScanRows(const std::vector<std::vector<int>>& rows,
                                               const std::vector<int>& rowLengths,
                                               const std::vector<uint64_t>& candidates, bool reversed,
                                               const std::vector<LVX_BarcodeFormatSpecification*>& specifications,
                                               int& decodedElements);

}  // namespace orvane::lvx
