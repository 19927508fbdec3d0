#include "platform/imaging/contour_line.h"

#include <algorithm>
#include <cmath>

namespace orvane {
namespace {

// Distances on one side of a line.
struct SideDistances {
    float sum = 0, largest = 0;
    int32_t count = 0, farthest = -1;

    void Add(float distance, int32_t point) {
        ++count;
        sum += distance;
        if (distance <= largest) return;
        largest = distance;
        farthest = point;
    }
    uint8_t Mean() const { return count == 0 ? 0 : ToByte(sum / static_cast<float>(count)); }
    uint8_t Largest() const { return ToByte(largest); }
    static uint8_t ToByte(float distance) { return static_cast<uint8_t>(std::min(distance + 0.5f, 255.0f)); }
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

    const float x = mSecond.x - mFirst.x, y = mSecond.y - mFirst.y, length = std::sqrt(x * x + y * y);
    if (length == 0) return;
    const float unitX = x / length, unitY = y / length;
    SideDistances positive, negative;
    const auto addPoints = [&](int32_t first, int32_t last) {
        for (int32_t i = first; i <= last; ++i) {
            const float distance = unitX * (contour[i].y - mFirst.y) - unitY * (contour[i].x - mFirst.x);
            if (distance >= 0) {
                positive.Add(distance, i);
            } else {
                negative.Add(-distance, i);
            }
        }
    };
    if (mStartIndex <= mEndIndex) {
        addPoints(mStartIndex, mEndIndex);
    } else {
        addPoints(mStartIndex, static_cast<int32_t>(contour.size()) - 1);
        addPoints(0, mEndIndex);
    }
    deviation.meanPositive = positive.Mean();
    deviation.maxPositive = positive.Largest();
    deviation.positiveSplitIndex = positive.farthest;
    deviation.meanNegative = negative.Mean();
    deviation.maxNegative = negative.Largest();
    deviation.negativeSplitIndex = negative.farthest;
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
