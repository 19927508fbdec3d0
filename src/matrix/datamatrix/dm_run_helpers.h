#pragma once

#include <cstdint>
#include <cstdlib>
#include <vector>

#include "main/lvx_img_readbarcode/result_point.h"
#include "platform/base/ovlinesegment.h"
#include "platform/base/ovpoint.h"
#include "platform/base/ovref.h"
#include "platform/imaging/ov_matrix.h"

// Small services over the binary image (255 = ink) that DataMatrix and DotCode sampling share.
namespace orvane::lvx {

// Pixels of a straight line, one for each step of its longer axis. `visit` gets their coordinates; the last pixel is
// left out unless it is asked for.
template <class Visit>
void WalkPixels(OVPoint_<int> from, const OVPoint_<int>& to, bool withEnd, Visit visit) {
    const int axis = std::abs(int64_t{to.y} - from.y) > std::abs(int64_t{to.x} - from.x) ? 1 : 0, other = 1 - axis;
    const int64_t length = std::abs(int64_t{to[axis]} - from[axis]),
                  sideways = std::abs(int64_t{to[other]} - from[other]);
    const int forward = to[axis] > from[axis] ? 1 : -1, aside = to[other] > from[other] ? 1 : -1;
    int64_t error = -(length + 1) / 2;
    for (int64_t i = 0; i < length + withEnd; ++i) {
        visit(from.x, from.y);
        error += sideways;
        if (error > 0) {
            from[other] += aside;
            error -= length;
        }
        from[axis] += forward;
    }
}

OVPoint_<int> ClampIntoImage(const OVMatrix& image, const matrixcore::ResultPoint& point);  // truncated
OVPoint_<int> ClampIntoImage(const OVMatrix& image, const OVPoint_<int>& point);
bool IsInsideImage(const OVMatrix& image, const matrixcore::ResultPoint& point);  // the first row counts as outside

// Changes between ink and paper on the way. `runs` gets the runs between the first and the last change, `startColour`
// the colour that the way starts with.
int CountTransitionsBetween(const OVMatrix& image, const matrixcore::ResultPoint& from,
                            const matrixcore::ResultPoint& to, std::vector<int>* runs = nullptr,
                            uint8_t* startColour = nullptr);

// The corner opposite the solid L, from a rough one that lies a module too far in; empty when there is no such place.
OVRef<matrixcore::ResultPoint> CorrectTopRight(const OVMatrix& image, const matrixcore::ResultPoint& bottomLeft,
                                               const matrixcore::ResultPoint& bottomRight,
                                               const matrixcore::ResultPoint& topLeft,
                                               const matrixcore::ResultPoint& topRight, int dimension);
OVRef<matrixcore::ResultPoint> CorrectTopRightRectangular(const OVMatrix& image,
                                                          const matrixcore::ResultPoint& bottomLeft,
                                                          const matrixcore::ResultPoint& bottomRight,
                                                          const matrixcore::ResultPoint& topLeft,
                                                          const OVRef<matrixcore::ResultPoint>& topRight,
                                                          int dimensionTop, int dimensionRight);

// Joins specks with their neighbours where that makes about a module. `firstColour` turns when the first run goes.
void MergeShortRuns(std::vector<int>& runs, int maxShortRun, float moduleSize, uint8_t* firstColour);

enum SegmentIntersection : int {
    SI_ON_FIRST = 0,
    SI_ON_SECOND = 1,
    SI_ON_BOTH = 2,
    SI_ON_NEITHER = 3,
    SI_PARALLEL = 4,
    SI_SAME_LINE = 5,
};
// Where the lines through both segments cross; `out` stays as it was when they don't.
int ClassifySegmentIntersection(const OV_LineSegmentEnhanced& first, const OV_LineSegmentEnhanced& second,
                                OVPoint_<float>& out);

}  // namespace orvane::lvx
