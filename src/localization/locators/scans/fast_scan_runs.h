#pragma once

#include <span>
#include <vector>

#include "platform/imaging/ink.h"
#include "platform/imaging/probe_line.h"

// Bars and spaces on the lines of a fast scan.
namespace orvane::lvx {

using RunList = std::vector<SegmentInfo>;

constexpr int kBlockRuns = 8;
constexpr int kProfileRuns = 16;
inline bool IsSpace(const SegmentInfo& run) { return run.colour == kPaper; }

// Whether eight runs from `first` on may belong to a linear code. `wideRuns` (may be null) receives an element that is
// wider than those of most codes.
bool IsBarBlock(const RunList& runs, int first, std::vector<int>* wideRuns = nullptr);
// The runs of the code that covers a column; empty when there is none.
RunList FindBarcodeSpan(const RunList& runs, int targetX);

// Likeness of two profiles of the same number of widths, 0 to 1; the outermost don't count. Without `allowsScale` their
// lengths must be about equal.
float CalcRunProfileSimilarity(std::span<const int> reference, std::span<const int> other, bool allowsScale);
// The same after specks were joined with their surroundings; 0 when there are none.
float CalcMergedProfileSimilarity(std::span<const int> reference, std::span<const int> other, bool haveSameColours);

// Bars lean: x grows by `slope` for each row upwards.
// Where the eight runs from `first` on begin on another line, or -1.
int MatchRunBlock(const RunList& other, const RunList& line, int first, float slope);
// The run of a line that belongs to the same bar or space as a run of the reference, or -1.
int MatchRunOnLine(const RunList& line, const RunList& reference, int index, float slope, float tolerance,
                   bool isLenient);

// 0 to 100, from the mean deviation from the median width.
float CalcWidthAgreement(std::vector<int> widths);

std::vector<int> LengthsOf(std::span<const SegmentInfo> runs);

}  // namespace orvane::lvx
