#pragma once

#include <cstdint>
#include <vector>

#include "main/lvx_img_readbarcode/records/result.h"
#include "pipeline/code_area.h"
#include "platform/base/ovlinesegment.h"
#include "platform/base/ovpoint.h"
#include "platform/base/ovrect.h"
#include "platform/base/ovref.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

// Boxes that hold the given pixels: max - min + 1 wide.
void GetBoundingRectOfPoints(OVRect_<int>& out, const OVPoint_<int>* points, int count);

enum SegmentIntersection : int {
    SI_ON_FIRST = 0,
    SI_ON_SECOND = 1,
    SI_ON_BOTH = 2,
    SI_ON_NEITHER = 3,
    SI_PARALLEL = 4,
    SI_SAME_LINE = 5,  // the point isn't written
};
int IntersectLineSegments(const OV_LineSegmentEnhanced& a, const OV_LineSegmentEnhanced& b, OVPoint_<int>& out,
                          int tolerance = 0);

// Crossing of two infinite lines, rounded or as it is; false and nothing written when they are parallel. A width and
// height other than -1 also refuse a crossing (already written) more than marginRatio image sizes outside the image.
bool CalcLinesIntersection(const OV_LineSegment& a, const OV_LineSegment& b, OVPoint_<int>& out, int width = -1,
                           int height = -1, float marginRatio = 0);
bool CalcLinesIntersection(const OV_LineSegment& a, const OV_LineSegment& b, OVPoint_<float>& out, int width = -1,
                           int height = -1, float marginRatio = 0);

// A null matrix leaves the output alone.
void TransformPointF(const OVPoint_<float>& in, OVPoint_<float>& out, const OVMatrix* matrix);
float GetTransformScale(const OVMatrix* matrix);  // length of a unit step along x in the target; 1 without a matrix

// The result's corners in an image that is `scale` times smaller; matrix codes get a few pixels around them.
void ResultPointsToQuad(const OVRef<matrixcore::Result>& result, OVPoint_<int> out[4], float scale, int width,
                        int height);

// Appends the positions of peaks and valleys of a grey profile (0..255). Both lists may be the same one.
void FindProfileExtremes(const double* profile, int count, std::vector<int>& peaks, std::vector<int>& valleys);

}  // namespace orvane::lvx
