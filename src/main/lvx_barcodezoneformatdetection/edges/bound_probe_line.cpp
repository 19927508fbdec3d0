#include "main/lvx_barcodezoneformatdetection/edges/bound_probe_line.h"

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <numeric>

#include "platform/base/mathutils.h"
#include "platform/imaging/ink.h"

namespace orvane::lvx {
namespace {

float ShareOf(int part, int whole) { return whole > 0 ? static_cast<float>(part) / whole : 0.0f; }

// Counts in bytes first: that way many pixels are tested at a time.
template <class Test>
int CountPlaces(int begin, int end, Test test) {
    constexpr int kMostInByte = 255;
    int count = 0;
    while (begin < end) {
        const int stop = std::min(end, begin + kMostInByte);
        uint8_t part = 0;
        for (; begin < stop; ++begin) part += test(begin);
        count += part;
    }
    return count;
}

// The part of a line that lies in the image.
struct ReadableSpan {
    int begin, end;
};

std::vector<int> MeasureRuns(const uint8_t* values, ReadableSpan span, int count, int runCount) {
    std::vector<int> ends(runCount);
    int run = 0;
    for (int i = span.begin + 1; i < span.end; ++i) {
        ends[run] = i;
        run += values[i] != values[i - 1];
    }
    ends.back() = count;
    std::adjacent_difference(ends.begin(), ends.end(), ends.begin());
    return ends;
}

// The values outside of the span are no ink.
void Measure(const uint8_t* values, int count, ReadableSpan span, bool collectRuns, NeighbourRecord& record) {
    const int half = (count + 1) / 2, third = count / 3;
    const auto countInk = [=](int begin, int end) {
        return CountPlaces(begin, end, [=](int i) { return values[i] == kInk; });
    };
    const int middle = countInk(count - half, half);  // a pixel or none
    const int beforeMiddle = countInk(third, count - half), behindMiddle = countInk(half, count - third);
    record.firstThirdInk = countInk(0, third);
    record.middleThirdInk = beforeMiddle + middle + behindMiddle;
    record.lastThirdInk = countInk(count - third, count);
    record.firstHalfInk = record.firstThirdInk + beforeMiddle + middle;
    record.secondHalfInk = middle + behindMiddle + record.lastThirdInk;
    record.ink = record.firstThirdInk + record.middleThirdInk + record.lastThirdInk;

    const auto countChanges = [=](int begin, int end) {
        return CountPlaces(std::max(begin, span.begin + 1), std::min(end, span.end),
                           [=](int i) { return values[i] != values[i - 1]; });
    };
    constexpr int kEndOfLine = 1;  // counts as a change
    record.firstHalfChanges = countChanges(0, half);
    record.secondHalfChanges = countChanges(half + 1, count) + kEndOfLine;
    record.runCount = record.firstHalfChanges + countChanges(half, half + 1) + record.secondHalfChanges;
    record.meanRunLength = static_cast<float>(count) / record.runCount;
    if (collectRuns) record.runLengths = MeasureRuns(values, span, count, record.runCount);
    if (span.begin < span.end) record.firstValue = values[span.begin];

    record.firstHalfRatio = ShareOf(record.firstHalfInk, half);
    record.secondHalfRatio = ShareOf(record.secondHalfInk, half);
    record.firstThirdRatio = ShareOf(record.firstThirdInk, third);
    record.middleThirdRatio = ShareOf(record.middleThirdInk, third);
    record.lastThirdRatio = ShareOf(record.lastThirdInk, third);
}

}  // namespace

BdProbeLineWithNeighbour::BdProbeLineWithNeighbour(const OV_LineSegmentEnhanced& line, uint32_t sideCode, int width,
                                                   const OVMatrix* image, bool collectRuns)
    : mCollectRuns(collectRuns) {
    Reset(line.GetStartPoint(), line.GetEndPoint(), sideCode, width, image, 1);
}

void BdProbeLineWithNeighbour::Reset(const OVPoint_<int>& start, const OVPoint_<int>& end, uint32_t sideCode, int width,
                                     const OVMatrix* image, int unit) {
    SetVertices(start, end);
    mWidth = width;
    mImage = image;
    mUnit = unit;
    Init(sideCode);
}

void BdProbeLineWithNeighbour::Init(uint32_t sideCode) {
    mPixelStep = 1;
    mPixels.clear();
    mAxis = sideCode < 2 ? 1 : 0;
    mOutward = sideCode & 1 ? 1 : -1;
    const double along = static_cast<double>(mSecond[1 - mAxis]) - mFirst[1 - mAxis];
    const double across = static_cast<double>(mSecond[mAxis]) - mFirst[mAxis];
    mSlope = along == 0 ? 0 : across / along;
    score = 0;
    dataMatrixScore = -1;
    dataMatrixModuleSize = -1;

    if (!IsInsideWithWidth(mFirst) || !IsInsideWithWidth(mSecond)) mWidth = 1;
    mOffsets = {-1, 1, -2, -4, -8, 2, 4, 8, 0, 0};
    mWidthIndex = static_cast<int>(std::find(mOffsets.begin(), mOffsets.end() - 1, mWidth) - mOffsets.begin());
    mOffsets[mWidthIndex] = mWidth;
    for (int& offset : mOffsets) offset *= mUnit;
    mRecords.assign(mOffsets.size(), {});
    mNeeded.assign(mOffsets.size(), false);
    mComputed.assign(mOffsets.size(), false);
}

bool BdProbeLineWithNeighbour::IsInsideWithWidth(const OVPoint_<int>& point) const {
    const int64_t outer = int64_t{point[mAxis]} + mOutward * mWidth;
    return outer >= 0 && outer < (mAxis == 1 ? mImage->GetRows() : mImage->GetCols());
}

void BdProbeLineWithNeighbour::Pixelate() {
    if (!mPixels.empty()) return;
    mPixelStep = (GetPixelLength() >> 8) + 1;
    OV_LineSegmentEnhanced::Pixelate(mPixels, 0, mPixelStep);
    mValues.resize(mPixels.size());
}

void BdProbeLineWithNeighbour::ComputeNeededRecords() {
    Pixelate();
    for (size_t i = 0; i < mRecords.size(); ++i) {
        if (mNeeded[i] && !mComputed[i]) ComputeRecord(static_cast<int>(i));
    }
}

void BdProbeLineWithNeighbour::ComputeRecord(int index) {
    const int offset = mOffsets[index] * mOutward;
    const auto moved = [&](OVPoint_<int> point) {  // at right angles to the line
        point[mAxis] += offset;
        point[1 - mAxis] = MathUtils::truncate(point[1 - mAxis] - offset * mSlope);
        return point;
    };
    NeighbourRecord& record = mRecords[index];
    record.start = moved(mFirst);
    record.end = moved(mSecond);
    mComputed[index] = true;

    const auto isOutside = [&](OVPoint_<int> pixel) {
        pixel[mAxis] += offset;
        return !mImage->isValidPoint(pixel);
    };
    ReadableSpan span{0, GetPixelCount()};
    while (span.begin < span.end && isOutside(mPixels[span.begin])) mValues[span.begin++] = 0;
    while (span.begin < span.end && isOutside(mPixels[span.end - 1])) mValues[--span.end] = 0;

    const uint8_t* const image = mImage->ptr(0);
    const auto step = static_cast<std::ptrdiff_t>(mImage->GetStep());
    const std::ptrdiff_t shift = mAxis == 1 ? offset * step : offset;
    for (int i = span.begin; i < span.end; ++i) mValues[i] = image[mPixels[i].y * step + mPixels[i].x + shift];
    Measure(mValues.data(), GetPixelCount(), span, mCollectRuns, record);
}

int BdProbeLineWithNeighbour::GetRecordIndex(int offsetPixels) {
    const size_t index = std::find(mOffsets.begin(), mOffsets.end(), offsetPixels) - mOffsets.begin();
    if (index == mOffsets.size()) {
        mOffsets.push_back(offsetPixels);
        mRecords.emplace_back();
        mNeeded.push_back(false);
        mComputed.push_back(false);
    }
    mNeeded[index] = true;
    ComputeNeededRecords();
    return static_cast<int>(index);
}

NeighbourRecord BdProbeLineWithNeighbour::MeasureBand(const std::vector<int>& indexes) const {
    const auto hasInk = [&](const OVPoint_<int>& pixel) {
        return std::any_of(indexes.begin(), indexes.end(), [&](int index) {
            OVPoint_<int> point = pixel;
            point[mAxis] += mOffsets[index] * mOutward;
            return mImage->isValidPoint(point) && mImage->ptr(point.y)[point.x] == kInk;
        });
    };
    std::vector<uint8_t> values(mPixels.size());
    std::transform(mPixels.begin(), mPixels.end(), values.begin(),
                   [&](const OVPoint_<int>& pixel) { return hasInk(pixel) ? kInk : 0; });
    NeighbourRecord record;
    Measure(values.data(), GetPixelCount(), {0, GetPixelCount()}, false, record);
    return record;
}

}  // namespace orvane::lvx
