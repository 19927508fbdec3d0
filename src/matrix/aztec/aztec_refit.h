#pragma once

#include <optional>
#include <vector>

#include "platform/base/ovpoint.h"
#include "platform/imaging/ov_matrix.h"
#include "platform/imaging/probe_line.h"

namespace orvane::lvx {

enum class RunSelection { kAll, kWithoutEnds };  // of the runs along a line; the ends may lie outside the symbol

// How well the runs of a line fit to single modules of alternating colour.
struct RunRegularity {
    float deviation;  // from the mean width of their colour, pixels
    float moduleSize;
};
std::optional<RunRegularity> MeasureRunRegularity(const std::vector<SegmentInfo>& runs, RunSelection selection);

// The middle one of the lines about the most regular one; nothing when no line was measured.
std::optional<size_t> ChooseRegularLine(const std::vector<std::optional<RunRegularity>>& lines);

struct ModuleLine {
    OV_BinaryImageProbeLine line;
    float moduleSize;
};
// Turns the line about its middle until it runs along a row of modules. Its ends move along the axis, 0 x or 1 y.
std::optional<ModuleLine> FindBestProbeLine(const OVMatrix& image, const OV_LineSegment& line, float moduleSize,
                                            int axis, RunSelection selection);

}  // namespace orvane::lvx
