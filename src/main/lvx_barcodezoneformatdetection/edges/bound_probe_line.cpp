#include "main/lvx_barcodezoneformatdetection/edges/bound_probe_line.h"

#include <algorithm>
#include <cmath>
#include <cstddef>

#include "platform/base/mathutils.h"

namespace orvane::lvx {
namespace {

constexpr int kUnreadable = -1;
constexpr int kInk = 255;

float ShareOf(int part, int whole) { return whole > 0 ? static_cast<float>(part) / whole : 0.0f; }

// Reads `count` positions; `valueAt` answers kUnreadable for those that don't count.
template <class ValueAt>
void Measure(int count, bool collectRuns, ValueAt valueAt, NeighbourRecord& record) {
    constexpr size_t kUsualRuns = 64;
    const int half = (count + 1) / 2, third = count / 3;
    if (collectRuns) record.runLengths.reserve(kUsualRuns);
    int previous = kUnreadable, runStart = 0;
    int64_t runSum = 0;
    const auto closeRun = [&](int end) {
        ++record.runCount;
        runSum += end - runStart;
        if (collectRuns) record.runLengths.push_back(end - runStart);
        runStart = end;
    };

    // Between these places nothing has to be told apart but ink and its changes.
    const auto walk = [&](int begin, int end) {
        int ink = 0;
        for (int i = begin; i < end; ++i) {
            const int value = valueAt(i);
            if (value == kUnreadable) continue;
            ink += value == kInk;
            if (value == previous) continue;
            if (previous == kUnreadable) {
                record.firstValue = value;
            } else {
                closeRun(i);
                record.firstHalfChanges += i < half;
                record.secondHalfChanges += i > half;
            }
            previous = value;
        }
        record.ink += ink;
        return record.ink;
    };
    record.firstThirdInk = walk(0, third);
    const int inkBeforeSecondHalf = walk(third, count - half);
    record.firstHalfInk = walk(count - half, half);
    record.middleThirdInk = walk(half, count - third) - record.firstThirdInk;
    record.lastThirdInk = walk(count - third, count) - record.firstThirdInk - record.middleThirdInk;
    record.secondHalfInk = record.ink - inkBeforeSecondHalf;
    closeRun(count);
    ++record.secondHalfChanges;

    record.meanRunLength = static_cast<float>(runSum) / record.runCount;
    record.firstHalfRatio = ShareOf(record.firstHalfInk, half);
    record.secondHalfRatio = ShareOf(record.secondHalfInk, half);
    record.firstThirdRatio = ShareOf(record.firstThirdInk, third);
    record.middleThirdRatio = ShareOf(record.middleThirdInk, third);
    record.lastThirdRatio = ShareOf(record.lastThirdInk, third);
}

OVPoint_<int> Shifted(OVPoint_<int> point, int axis, int offset) {
    point[axis] += offset;
    return point;
}

int ReadPixel(const OVMatrix& image, const OVPoint_<int>& listed, int axis, int offset) {
    const OVPoint_<int> point = Shifted(listed, axis, offset);
    return image.isValidPoint(point) ? image.ptr(point.y)[point.x] : kUnreadable;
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

    const auto isInside = [&](const OVPoint_<int>& p) { return mImage->isValidPoint(Shifted(p, mAxis, offset)); };
    const OVPoint_<int>* const pixels = mPixels.data();
    if (mPixels.empty() || !isInside(mPixels.front()) || !isInside(mPixels.back())) {
        Measure(
            GetPixelCount(), mCollectRuns, [&](int i) { return ReadPixel(*mImage, pixels[i], mAxis, offset); }, record);
        return;
    }
    // What lies between two places in the image lies there too.
    const uint8_t* const values = mImage->ptr(0);
    const auto step = static_cast<std::ptrdiff_t>(mImage->GetStep());
    const std::ptrdiff_t shift = mAxis == 1 ? offset * step : offset;
    Measure(
        GetPixelCount(), mCollectRuns, [=](int i) { return int(values[pixels[i].y * step + pixels[i].x + shift]); },
        record);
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
    NeighbourRecord record;
    const auto anyInk = [&](int i) {
        const bool hasInk = std::any_of(indexes.begin(), indexes.end(), [&](int index) {
            return ReadPixel(*mImage, mPixels[i], mAxis, mOffsets[index] * mOutward) == kInk;
        });
        return hasInk ? kInk : kUnreadable;
    };
    Measure(GetPixelCount(), mCollectRuns, anyInk, record);
    return record;
}

}  // namespace orvane::lvx
