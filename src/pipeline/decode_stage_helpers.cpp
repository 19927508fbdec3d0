#include "pipeline/decode_stage_helpers.h"

#include <algorithm>
#include <memory>

#include "pipeline/geometry_helpers.h"
#include "platform/base/mathutils.h"

namespace orvane::lvx {

void SplitDecodeUnitsOverThreads(int threadCount, int unitCount, const FuncTask::Function& work) {
    std::vector<std::unique_ptr<Task>> tasks;
    for (int thread = 0; thread < threadCount; ++thread) {
        int begin = 0, end = 0;
        ThreadPoolManager::GetTaskBeginEndId(thread, threadCount, unitCount, begin, end);
        if (begin >= unitCount) break;
        tasks.push_back(std::make_unique<FuncTask>(begin, end, work));
    }
    ThreadPoolManager::Instance().ExecuteOpencvParalTasks(tasks);
}

void PerspectiveTransformPoint(const OVPoint_<int>& source, OVPoint_<int>& target, const OVMatrix* transform) {
    OVPoint_<float> mapped(static_cast<float>(target.x), static_cast<float>(target.y));
    TransformPointF({static_cast<float>(source.x), static_cast<float>(source.y)}, mapped, transform);
    target = {MathUtils::truncate(mapped.x), MathUtils::truncate(mapped.y)};
}

void SetResultCornerPoints(matrixcore::Result& result, const OVQuadPoints& points) {
    std::vector<OVRef<matrixcore::ResultPoint>>& corners = result.getResultPoints();
    if (corners.empty()) {
        for (const OVPoint_<int>& point : points) {
            corners.push_back(MakeOVRefOfObject<matrixcore::ResultPoint>(point.x, point.y));
        }
        return;
    }
    for (size_t i = 0; i < std::min(corners.size(), points.size()); ++i) {
        corners[i]->setX(static_cast<float>(points[i].x));
        corners[i]->setY(static_cast<float>(points[i].y));
    }
}

}  // namespace orvane::lvx
