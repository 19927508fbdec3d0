/*
 * Samples the pixels on lines parallel to a segment and sums up for each line how its ink and its
 * runs are spread. The constructor or Reset sets up a table of offsets; GetRecordIndex then marks
 * one as needed, has the shared positions laid out once, and measures that line unless this has
 * been done. mOffsets, mRecords, mNeeded and mComputed share one index, so they must grow
 * together. MeasureBand merges several of these lines into a single record.
 */
#include "main/lvx_barcodezoneformatdetection/bound_probe_line.h"

#include <algorithm>
#include <cmath>

#include "platform/base/mathutils.h"

namespace orvane::lvx {
namespace {

// Pixels are bytes, so no pixel value can equal this.
constexpr int kUnreadable = -1;
constexpr int kInk = 255;

float ShareOf(int part, int whole) { return whole > 0 ? static_cast<float>(part) / whole : 0.0f; }

// Reads `count` positions; `valueAt` answers kUnreadable for those that don't count.
template <class ValueAt>
void Measure(int count, bool collectRuns, ValueAt valueAt, NeighbourRecord& record) {
    constexpr size_t kUsualRuns = 64;
    // With an odd count the halves share the middle position, and the middle third takes what the
    // division leaves: 7 positions give halves 0-3 and 3-6, and thirds 0-1, 2-4 and 5-6.
    const int half = (count + 1) / 2, third = count / 3;
    if (collectRuns) record.runLengths.reserve(kUsualRuns);
    int previous = kUnreadable, runStart = 0;
    int stretchValue = kUnreadable, stretchStart = 0;  // unreadable positions part stretches, but not runs
    int64_t runSum = 0;
    const auto closeRun = [&](int end) {
        ++record.runCount;
        runSum += end - runStart;
        if (collectRuns) record.runLengths.push_back(end - runStart);
        runStart = end;
    };

    const auto closeStretch = [&](int end) {
        if (stretchValue != kInk) return;
        const auto countWithin = [&](int from, int to) {
            return std::max(std::min(end, to) - std::max(stretchStart, from), 0);
        };
        record.ink += end - stretchStart;
        record.firstHalfInk += countWithin(0, half);
        record.secondHalfInk += countWithin(count - half, count);
        record.firstThirdInk += countWithin(0, third);
        record.middleThirdInk += countWithin(third, count - third);
        record.lastThirdInk += countWithin(count - third, count);
    };

    // For ink at 0-2, an unreadable position 3, ink at 4 and paper at 5-6, the runs are 5 and 2
    // long, as the gap doesn't end the first. The ink is 3 + 1 = 4, as the gap isn't counted.
    for (int i = 0; i < count; ++i) {
        const int value = valueAt(i);
        if (value == stretchValue) continue;
        closeStretch(i);
        stretchValue = value;
        stretchStart = i;
        if (value == kUnreadable) continue;
        if (previous == kUnreadable) {
            record.firstValue = value;
        } else if (value != previous) {
            closeRun(i);
            // A change exactly at `half` counts for neither side.
            record.firstHalfChanges += i < half;
            record.secondHalfChanges += i > half;
        }
        previous = value;
    }
    closeStretch(count);
    // Closes the last run even if nothing was readable, so runCount is at least 1 when the mean
    // divides by it. The runs cover all positions without gaps, which makes the mean count /
    // runCount.
    closeRun(count);
    ++record.secondHalfChanges;

    record.meanRunLength = static_cast<float>(runSum) / record.runCount;
    record.firstHalfRatio = ShareOf(record.firstHalfInk, half);
    record.secondHalfRatio = ShareOf(record.secondHalfInk, half);
    record.firstThirdRatio = ShareOf(record.firstThirdInk, third);
    record.middleThirdRatio = ShareOf(record.middleThirdInk, third);
    record.lastThirdRatio = ShareOf(record.lastThirdInk, third);
}

int ReadPixel(const OVMatrix& image, OVPoint_<int> point, int axis, int offset) {
    point[axis] += offset;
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
    // The vertices, width, image and unit must be in place before Init, which derives the slope
    // and the offsets from them.
    SetVertices(start, end);
    mWidth = width;
    mImage = image;
    mUnit = unit;
    Init(sideCode);
}

void BdProbeLineWithNeighbour::Init(uint32_t sideCode) {
    mPixelStep = 1;
    mPixels.clear();
    // Codes 0 and 1 move the line along y, others along x; an odd code means that outward is
    // towards larger coordinates.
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
    // Searches all but the last slot, which is kept for a width that isn't in the list: 4 is found
    // at index 6, while 3 goes to index 9. Negative offsets lie inward.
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
    // Keeps long lines to roughly 256 positions: 600 pixels give a step of 3. Run lengths
    // therefore count positions, not pixels.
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
    // Only the reported ends move like this: with a slope of 0.5 and an offset of 4 they also go 2
    // back along the line. The pixels are read with a shift along mAxis alone.
    const auto moved = [&](OVPoint_<int> point) {  // at right angles to the line
        point[mAxis] += offset;
        point[1 - mAxis] = MathUtils::truncate(point[1 - mAxis] - offset * mSlope);
        return point;
    };
    NeighbourRecord& record = mRecords[index];
    record.start = moved(mFirst);
    record.end = moved(mSecond);
    mComputed[index] = true;
    const auto liesInside = [&](OVPoint_<int> point) {
        point[mAxis] += offset;
        return mImage->isValidPoint(point);
    };
    // One end outside the image is enough to need the slower reader, which checks every position.
    // The other one adds a fixed shift to the address and relies on both ends being inside.
    if (!liesInside(mPixels.front()) || !liesInside(mPixels.back())) {
        const auto read = [&](int i) { return ReadPixel(*mImage, mPixels[i], mAxis, offset); };
        return Measure(GetPixelCount(), mCollectRuns, read, record);
    }
    // So do all between them.
    const ptrdiff_t step = mImage->GetStep(), shift = offset * (mAxis == 1 ? step : 1);
    const uint8_t* const values = mImage->ptr(0);
    const OVPoint_<int>* const line = mPixels.data();
    const auto read = [=](int i) -> int { return values[line[i].y * step + line[i].x + shift]; };
    Measure(GetPixelCount(), mCollectRuns, read, record);
}

int BdProbeLineWithNeighbour::GetRecordIndex(int offsetPixels) {
    // Looks among offsets already multiplied by mUnit, so the argument is in pixels. An unlisted
    // offset is appended once and found again later; indexes given out before stay right until
    // Init rebuilds the table.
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

// Reads mPixels but can't fill it, being const. Taking the indexes from GetRecordIndex ensures
// that the positions exist.
NeighbourRecord BdProbeLineWithNeighbour::MeasureBand(const std::vector<int>& indexes) const {
    NeighbourRecord record;
    const auto anyInk = [&](int i) {
        const bool hasInk = std::any_of(indexes.begin(), indexes.end(), [&](int index) {
            return ReadPixel(*mImage, mPixels[i], mAxis, mOffsets[index] * mOutward) == kInk;
        });
        // Positions without ink count as unreadable, not as paper, so they never part runs: the
        // record has a single run, and its amounts of ink are what tells bands apart.
        return hasInk ? kInk : kUnreadable;
    };
    Measure(GetPixelCount(), mCollectRuns, anyInk, record);
    return record;
}

}  // namespace orvane::lvx
