#pragma once

#include <vector>

#include "oned/oned_decoder_base.h"
#include "pipeline/code_area_records.h"

namespace orvane::lvx {

// How sure it is that each group of rows is a printed row of one symbol, 0 to 100.
int ScoreSegmentGroups(const LVXOnedDecoderBase& decoder, const std::vector<LVXOnedDecoderBase::Rows>& groups);
// Adds groups of rows that look alike, and answers how much they do.
int RegroupRowsBySimilarity(const LVXOnedDecoderBase& decoder, std::vector<LVXOnedDecoderBase::Rows>& groups);

// Looks from one end of a range of rows (direction 1 or -1) for one with about as many elements; 0 = none.
int FindRowWithElementCount(LVXOnedDecoderBase& decoder, int from, int to, int direction, int expectedCount,
                            bool reverse);

// Turns the finders of a row that was read from its other end.
void MirrorSegmentRecords(DataBarRowRecord& row);

}  // namespace orvane::lvx
