/*
 * Fits single lines to a zone: one function shifts a line and cuts it at two edges, the other
 * gives a run's place as a share of the line.
 */
#include "main/lvx_barcodezoneformatdetection/edges/zone_lines.h"

#include "pipeline/geometry_helpers.h"

namespace orvane::lvx {

OV_LineSegmentEnhanced TranslateAndClipLine(OV_LineSegmentEnhanced line, const OV_LineSegment& startEdge,
                                            const OV_LineSegment& endEdge, int offset) {
    line.TranslateBasedOnDirection(LSTD_RIGHT, offset);
    OVPoint_<int> start, end;
    // Both crossings must exist before an end is set, so a line parallel to either edge comes back
    // shifted but not cut.
    if (CalcLinesIntersection(line, startEdge, start) && CalcLinesIntersection(line, endEdge, end)) {
        line.SetVertices(start, end);
    }
    return line;
}

int GetStartOnLine(const OV_BinaryImageProbeLine& line, const SegmentInfo& run) {
    const int axis = line.GetLineDirectionStatus();
    const OVPoint_<int> runStart(run.startX, run.startY);
    const int64_t pixels = int64_t{runStart[axis]} - line.GetStartPoint()[axis];
    const bool runsBackward = line.GetEndPoint()[axis] < line.GetStartPoint()[axis];
    // A run 30 pixels from the start of a line with a pixel length of 120 gives 30 * 10000 / 120 =
    // 2500, whichever way the line runs. The 64 bits hold the product.
    return static_cast<int>((runsBackward ? -pixels : pixels) * kWholeLine / line.GetPixelLength());
}

}  // namespace orvane::lvx
