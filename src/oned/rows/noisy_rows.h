#pragma once

namespace orvane::lvx {

class LVXOnedDecoderBase;

// Whether specks tear the elements of the rows apart: there are too many, and no two rows have as many.
bool AreScanRowsNoisy(const LVXOnedDecoderBase& decoder);
bool ArePlannedRowsNoisy(const LVXOnedDecoderBase& decoder, int maxRows);  // before they are built

// Closes the gaps that specks tear into bars, and builds the scan rows from what comes of it.
void CleanRowsByMorphology(LVXOnedDecoderBase& decoder, bool reversed, int maxRows);

// Weighted sums over windows of 2 * radius + 1 values: weight 1 in the centre, `edgeWeight` at the ends (negative =
// 0.5). Positions outside are mirrored; the sums aren't divided by the weights.
void SmoothCountProfile(const int* input, int* output, int count, int radius, float edgeWeight);

}  // namespace orvane::lvx
