#pragma once

#include "main/lvx_img_readbarcode/records/result.h"
#include "platform/base/ovpoint.h"
#include "platform/base/threadpoolmanager.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

// Cuts the units into one slice a thread and returns when the work on all slices has ended.
void SplitDecodeUnitsOverThreads(int threadCount, int unitCount, const FuncTask::Function& work);

// Maps a point and truncates it; a null transform leaves the target alone. 2 x 3 or 3 x 3.
void PerspectiveTransformPoint(const OVPoint_<int>& source, OVPoint_<int>& target, const OVMatrix* transform);

// Negative coordinates become 0 in a result that had no points.
void SetResultCornerPoints(matrixcore::Result& result, const OVQuadPoints& points);

}  // namespace orvane::lvx
