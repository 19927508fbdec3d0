#pragma once

#include <cmath>

#include "platform/base/exported.h"
#include "platform/base/ovpoint.h"

namespace ORVANE_EXPORTED orvane {
// The line with the least squares of its distances to the added points: steep lines fit as well as flat ones.
class LineFit {
public:
    template <class T>
    void Add(const OVPoint_<T>& point) {
        if (mCount == 0) mOrigin = point.Real();
        const OVPoint_<double> p = point.Real() - mOrigin;
        ++mCount;
        mSum = mSum + p;
        mSquares += p.x * p.x - p.y * p.y;
        mProducts += p.x * p.y;
    }

    OVPoint_<double> GetCentre() const { return mOrigin + mSum / mCount; }
    OVPoint_<double> GetDirection() const {  // of length 1, to the right or straight up or down
        const OVPoint_<double> mean = mSum / mCount;
        const double squares = mSquares / mCount - mean.x * mean.x + mean.y * mean.y;
        const double angle = std::atan2(2 * (mProducts / mCount - mean.x * mean.y), squares) / 2;
        return {std::cos(angle), std::sin(angle)};
    }

private:
    int mCount = 0;
    OVPoint_<double> mOrigin, mSum;  // sums count from the first point, so that they stay exact
    double mSquares = 0, mProducts = 0;
};

}  // namespace orvane
