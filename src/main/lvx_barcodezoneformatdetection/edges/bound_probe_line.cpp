#include "main/lvx_barcodezoneformatdetection/edges/bound_probe_line.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>

#include "platform/base/mathutils.h"

namespace orvane::lvx {
namespace {

// Pixels are counted by words. Ink has all bits set, paper none.
constexpr int kPixelsOfWord = PixelPath::kPixelsOfWord;
constexpr uint64_t kOneInEach = 0x0101010101010101;
static_assert(std::endian::native == std::endian::little, "the first pixel of a word is its lowest byte");

uint64_t InkAt(const uint8_t* values) {
    uint64_t word;
    std::memcpy(&word, values, kPixelsOfWord);
    return word & kOneInEach;
}

// How many marked pixels lie before each place, modulo 256: no part that is asked for is as long.
class PlaceCounts {
public:
    PlaceCounts() { mBefore[0] = 0; }
    // Adds eight pixels at a time: in the product with a one in each byte, every byte is the sum of those up to it.
    void AddWord(int begin, uint64_t marks) {
        mSums = (marks + (mSums >> kBitsBeforeLast)) * kOneInEach;
        std::memcpy(mBefore + 1 + begin, &mSums, kPixelsOfWord);
    }
    int Count(int begin, int end) const { return static_cast<uint8_t>(mBefore[end] - mBefore[begin]); }

    static constexpr int kBitsBeforeLast = 56;  // pixel of a word

private:
    uint64_t mSums = 0;
    uint8_t mBefore[1 + PixelPath::kMostPixels + kPixelsOfWord];
};

float ShareOf(int part, int whole) { return whole > 0 ? static_cast<float>(part) / whole : 0.0f; }

void MeasureRuns(const uint8_t* values, ReadableSpan span, int count, std::vector<int>& lengths) {
    int run = 0, start = 0;
    for (int i = span.begin + 1; i < span.end; i += kPixelsOfWord) {
        uint64_t changes = InkAt(values + i) ^ InkAt(values + i - 1);
        if (i + kPixelsOfWord > span.end) changes &= (uint64_t{1} << kPixelsOfWord * (span.end - i)) - 1;
        for (; changes != 0; changes &= changes - 1) {
            const int end = i + std::countr_zero(changes) / kPixelsOfWord;
            lengths[run++] = end - start;
            start = end;
        }
    }
    lengths[run] = count - start;
}

// The values outside of the span are no ink.
void Measure(const uint8_t* values, int count, ReadableSpan span, bool collectRuns, NeighbourRecord& record) {
    PlaceCounts ink, changes;
    uint64_t previous = values[0] & 1;
    for (int i = 0; i < count; i += kPixelsOfWord) {
        const uint64_t word = InkAt(values + i);
        ink.AddWord(i, word);
        changes.AddWord(i, word ^ (word << 8 | previous));
        previous = word >> PlaceCounts::kBitsBeforeLast;
    }
    const int half = (count + 1) / 2, third = count / 3;
    record.firstHalfInk = ink.Count(0, half);
    record.secondHalfInk = ink.Count(count - half, count);
    record.firstThirdInk = ink.Count(0, third);
    record.middleThirdInk = ink.Count(third, count - third);
    record.lastThirdInk = ink.Count(count - third, count);
    record.ink = record.firstThirdInk + record.middleThirdInk + record.lastThirdInk;

    const auto countChanges = [&](int begin, int end) {
        begin = std::max(begin, span.begin + 1);
        end = std::min(end, span.end);
        return begin < end ? changes.Count(begin, end) : 0;
    };
    constexpr int kEndOfLine = 1;  // counts as a change
    record.firstHalfChanges = countChanges(0, half);
    record.secondHalfChanges = countChanges(half + 1, count) + kEndOfLine;
    record.runCount = record.firstHalfChanges + countChanges(half, half + 1) + record.secondHalfChanges;
    record.meanRunLength = static_cast<float>(count) / record.runCount;
    if (collectRuns) {
        record.runLengths.resize(record.runCount);
        MeasureRuns(values, span, count, record.runLengths);
    }
    record.firstValue = span.begin < span.end ? values[span.begin] : NeighbourRecord::kNoValue;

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
    mPath.Clear();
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
    mStates.assign(mOffsets.size(), RecordState::kIdle);
    if (mRecords.size() < mOffsets.size()) mRecords.resize(mOffsets.size());
}

bool BdProbeLineWithNeighbour::IsInsideWithWidth(const OVPoint_<int>& point) const {
    const int64_t outer = int64_t{point[mAxis]} + mOutward * mWidth;
    return outer >= 0 && outer < (mAxis == 1 ? mImage->GetRows() : mImage->GetCols());
}

void BdProbeLineWithNeighbour::ComputeNeededRecords() {
    for (size_t i = 0; i < mStates.size(); ++i) {
        if (mStates[i] == RecordState::kNeeded) ComputeRecord(static_cast<int>(i));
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
    mStates[index] = RecordState::kComputed;

    if (mPath.GetCount() == 0) mPath.Draw(*this, *mImage);
    PixelPath::Values values;
    const ReadableSpan span = mPath.Read(*mImage, mAxis, offset, values);
    Measure(values, GetPixelCount(), span, mCollectRuns, record);
}

int BdProbeLineWithNeighbour::GetRecordIndex(int offsetPixels) {
    const size_t index = std::find(mOffsets.begin(), mOffsets.end(), offsetPixels) - mOffsets.begin();
    if (index == mOffsets.size()) {
        mOffsets.push_back(offsetPixels);
        mStates.push_back(RecordState::kIdle);
        if (mRecords.size() < mOffsets.size()) mRecords.emplace_back();
    }
    if (!IsComputed(static_cast<int>(index))) ComputeRecord(static_cast<int>(index));
    return static_cast<int>(index);
}

OV_LineSegment BdProbeLineWithNeighbour::GetLineOfRecord(int offsetPixels) const {
    OVPoint_<int> start = mFirst, end = mSecond;
    start[mAxis] += offsetPixels * mOutward;
    end[mAxis] += offsetPixels * mOutward;
    return {start, end};
}

NeighbourRecord BdProbeLineWithNeighbour::MeasureBand(const std::vector<int>& indexes) const {
    PixelPath::Values band = {}, values;
    for (int index : indexes) {
        mPath.Read(*mImage, mAxis, mOffsets[index] * mOutward, values);
        for (int i = 0; i < GetPixelCount(); ++i) band[i] |= values[i];
    }
    NeighbourRecord record;
    Measure(band, GetPixelCount(), {0, GetPixelCount()}, false, record);
    return record;
}

}  // namespace orvane::lvx
