#pragma once

#include <vector>

#include "localization/shapes/bar_block_group.h"
#include "platform/base/ovlinesegment.h"
#include "platform/base/ovpoint.h"
#include "platform/base/ovrotatedrect.h"
#include "platform/imaging/code_conn_block.h"
#include "platform/imaging/probe_line.h"

namespace orvane::lvx {

bool IsClockwiseTurn(const OVPoint_<int>& a, const OVPoint_<int>& b, const OVPoint_<int>& c);

// A negative half-width makes the rectangle ten times as high, on each side, as the segment is long.
void BuildRectAroundSegment(const OV_LineSegmentEnhanced& segment, OVQuadPoints& out, float halfWidth);

// The side line of a bar that stands for it: its marked side, or the long side nearer to (kind 0) or farther from the
// point.
void CalcBarSideLines(const CodeConnBlock& block, OV_LineSegmentEnhanced& out, const OVPoint_<int>& point);

// Where two lines across a row of bars meet the outer sides of its first and last bar: one with first, one with last,
// other with last, other with first. False when some of the corners lie far outside of the image.
bool FindRowCorners(const OV_LineSegmentEnhanced& one, const OV_LineSegmentEnhanced& other,
                    const OV_LineSegmentEnhanced& first, const OV_LineSegmentEnhanced& last, int imageWidth,
                    int imageHeight, OVQuadPoints& out);

OVRotatedRect CalcMinAreaRectOfPoints(const std::vector<OVPoint_<int>>& points);
void GetRotatedRectVertices(const OVRotatedRect& rect, OVQuadPoints& out);

// By offset; equal ones in any order.
void SortByKeyAscending(std::vector<GroupMember>::iterator first, std::vector<GroupMember>::iterator last);

// For convex quadrilaterals of either winding; the border belongs to them.
bool IsPointInQuad(const OVPoint_<int>& point, const OVQuadPoints& quad);

// A band of the given width across a line that runs along or against the reference angle; false for other lines.
// Anchor kind: the line's middle 0, first vertex 1, second vertex 2.
bool BuildBandQuadAroundLine(const OV_LineSegmentEnhanced& line, OVQuadPoints& out, int width, int length,
                             int referenceAngle, int crossAngle, int anchorKind, bool wideTolerance);

// Likeness of the first runs of two probe lines, 1 = same proportions.
float CalcSegmentListSimilarity(const std::vector<SegmentInfo>& a, const std::vector<SegmentInfo>& b, int count);

}  // namespace orvane::lvx
