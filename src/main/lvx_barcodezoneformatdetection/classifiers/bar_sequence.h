#pragma once

#include <vector>

#include "main/lvx_barcodezoneformatdetection/classifiers/run_width_histogram.h"
#include "pipeline/code_area_records.h"
#include "platform/imaging/probe_line.h"

namespace orvane::lvx {

struct OneDScanRecord;

// Adds the runs from index `first` to `last` of a line.
void AccumulateRunWidths(const OV_BinaryImageProbeLine& line, int first, int last, RunWidthHistogram& bars,
                         RunWidthHistogram& spaces);

// Pixels of the narrow elements; -1 for fewer than thirty runs.
float EstimateNarrowWidth(const std::vector<OV_BinaryImageProbeLine>& lines);

// Linear codes mix a few widths; stripes and screens repeat one. The record may be null: then `threshold` says how
// large a share of the runs one width may have. A record gets its module size, and is no linear code when refused.
BarSequenceVerdict AnalyzeBarSequence(RunWidthHistogram& bars, RunWidthHistogram& spaces, int runCount,
                                      float narrowEstimate, OneDScanRecord* record, float threshold, bool skipFirstTest,
                                      bool enable);

}  // namespace orvane::lvx
