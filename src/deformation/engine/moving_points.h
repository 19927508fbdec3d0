#pragma once

#include <vector>

#include "platform/base/mathutils.h"
#include "platform/base/ovpoint.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

inline OVPoint_<float> MapPoint(const OVMatrix& transform, const OVPoint_<float>& p) {
    const double* h = transform.GetMat();
    const double d = h[6] * p.x + h[7] * p.y + h[8];
    return {float((h[0] * p.x + h[1] * p.y + h[2]) / d), float((h[3] * p.x + h[4] * p.y + h[5]) / d)};
}

inline OVPoint_<int> TruncatePoint(const OVPoint_<float>& p) {
    return {MathUtils::truncate(p.x), MathUtils::truncate(p.y)};
}

// Points that move with a picture while it is drawn cell by cell: each goes with the first cell that holds it.
class MovingPoints {
public:
    explicit MovingPoints(std::vector<OVPoint_<int>>& points) : mPoints(points), mIsMoved(points.size()) {}
    // `isInside` is asked with the place before and after.
    template <class IsInside>
    void MoveWith(const OVMatrix& transform, const IsInside& isInside) {
        for (size_t i = 0; i < mPoints.size(); ++i) {
            if (mIsMoved[i]) continue;
            const OVPoint_<float> moved = MapPoint(transform, {float(mPoints[i].x), float(mPoints[i].y)});
            if (!isInside(mPoints[i], moved)) continue;
            mPoints[i] = TruncatePoint(moved);
            mIsMoved[i] = true;
        }
    }

private:
    std::vector<OVPoint_<int>>& mPoints;
    std::vector<bool> mIsMoved;
};

}  // namespace orvane::lvx
