#include "platform/imaging/contour_line.h"

#include <algorithm>
#include <cmath>

namespace orvane {
namespace {

// Distances on one side of a line.
class SideDistances {
public:
    void Add(double distance, int32_t point) {
        ++mCount;
        mSum += distance;
        if (distance <= mLargest) return;
        mLargest = distance;
        mFarthest = point;
    }
    uint8_t Mean() const { return mCount == 0 ? 0 : ToByte(mSum / mCount); }
    uint8_t Largest() const { return ToByte(mLargest); }
    int32_t FarthestPoint() const { return mFarthest; }

private:
    static uint8_t ToByte(double distance) { return static_cast<uint8_t>(std::min(distance + 0.5, 255.0)); }

    double mSum = 0, mLargest = 0;
    int32_t mCount = 0, mFarthest = -1;
};

}  // namespace

void OV_ContourLine::InitContourStrLine(OVPoint_<int> first, OVPoint_<int> second, int start, int end,
                                        int contourPoints, int status) {
    *this = OV_ContourLine();
    SetVertices(first, second);
    mStartIndex = start;
    mEndIndex = end;
    mPointCount = (end < start ? end + contourPoints : end) - start + 1;
    mStatus = status;
}

void OV_ContourLine::GetStartEndIndexsOfContour(int& start, int& end) const {
    start = mStartIndex;
    end = mEndIndex;
}

void OV_ContourLine::SetStartEndContourIds(int start, int end) {
    mStartContour = start;
    mEndContour = end;
}

void OV_ContourLine::MeasureDeviation(ContourPoints contour) {
    deviation = {};
    deviation.startContourId = mStartContour;
    deviation.endContourId = mEndContour;
    if (mStartIndex < 0 || mEndIndex < 0 || std::max(mStartIndex, mEndIndex) >= static_cast<int>(contour.size()))
        return;

    const double x = double(mSecond.x) - mFirst.x, y = double(mSecond.y) - mFirst.y, length = std::hypot(x, y);
    if (length == 0) return;
    const double unitX = x / length, unitY = y / length;
    SideDistances positive, negative;
    int point = mStartIndex;
    for (int left = mPointCount; left > 0; --left) {
        const double distance = unitX * (contour[point].y - mFirst.y) - unitY * (contour[point].x - mFirst.x);
        if (distance >= 0) {
            positive.Add(distance, point);
        } else {
            negative.Add(-distance, point);
        }
        if (++point == static_cast<int>(contour.size())) point = 0;
    }
    deviation.meanPositive = positive.Mean();
    deviation.maxPositive = positive.Largest();
    deviation.positiveSplitIndex = positive.FarthestPoint();
    deviation.meanNegative = negative.Mean();
    deviation.maxNegative = negative.Largest();
    deviation.negativeSplitIndex = negative.FarthestPoint();
}

void OV_ContourLine::ReverseLine() {
    SwapVertices();
    std::swap(mChainPlaces[0], mChainPlaces[1]);
    std::swap(deviation.meanPositive, deviation.meanNegative);
    std::swap(deviation.maxPositive, deviation.maxNegative);
    std::swap(deviation.positiveSplitIndex, deviation.negativeSplitIndex);
}

std::pair<int, int> ContourChain::operator[](int point) const {
    const auto end = std::lower_bound(mEnds.begin(), mEnds.end(), point,
                                      [](const LineEnd& lineEnd, int wanted) { return lineEnd.point < wanted; });
    if (end == mEnds.end() || end->point != point) return {-1, -1};
    return {end->ending, end->starting};
}

}  // namespace orvane
