#pragma once

#include "pipeline/code_area_records.h"

namespace orvane::lvx {

// Turns the finders of a row that was read from its other end.
void MirrorSegmentRecords(DataBarRowRecord& row);

}  // namespace orvane::lvx
