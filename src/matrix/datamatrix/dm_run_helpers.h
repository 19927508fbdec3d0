#pragma once

#include <cstdint>
#include <vector>

#include "main/lvx_img_readbarcode/records/result_point.h"
#include "pipeline/geometry_helpers.h"
#include "pipeline/pixel_walk.h"
#include "platform/base/ovlinesegment.h"
#include "platform/base/ovpoint.h"
#include "platform/base/ovref.h"
#include "platform/imaging/ov_matrix.h"

// Small services over the binary image (255 = ink) that DataMatrix and DotCode sampling share.
namespace orvane::lvx {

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

// Where the lines through both segments cross, as SegmentIntersection; `out` stays as it was when they don't.
int ClassifySegmentIntersection(const OV_LineSegmentEnhanced& first, const OV_LineSegmentEnhanced& second,
                                OVPoint_<float>& out);

}  // namespace orvane::lvx
