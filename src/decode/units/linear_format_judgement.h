#pragma once

#include <cstdint>
#include <vector>

#include "decode/units/unit_building.h"

namespace orvane::lvx {

// Refreshes what the zone knows of its linear formats with a quick scan of the mode's image. False when the scan shows
// that no unit of the mode is worth while.
bool JudgeOnedPossibleFormats(const PreparedMode& mode, UnitBuildingState& state, uint64_t formats);

// What an earlier mode made of a format counts as well, in the direction that reads better now.
void BlendWithEarlierRecords(const std::vector<FormatDecodeStat>& earlier, std::vector<FormatDecodeStat>& records);

}  // namespace orvane::lvx
