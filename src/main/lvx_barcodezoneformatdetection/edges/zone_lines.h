#pragma once

#include "platform/base/ovlinesegment.h"
#include "platform/imaging/probe_line.h"

// Lines laid across a zone from one edge to another, and places on them in ten-thousandths from the first vertex.
namespace orvane::lvx {

constexpr int kWholeLine = 10000;

// Moves the line to its right and puts its ends on the edges, unless it is parallel to one.
OV_LineSegmentEnhanced TranslateAndClipLine(OV_LineSegmentEnhanced line, const OV_LineSegment& startEdge,
                                            const OV_LineSegment& endEdge, int offset);

// Also for lines that were probed in a part of their length only.
int GetStartOnLine(const OV_BinaryImageProbeLine& line, const SegmentInfo& run);

}  // namespace orvane::lvx
