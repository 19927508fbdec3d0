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

uint64_t LoadWord(const uint8_t* values) {
    uint64_t word;
    std::memcpy(&word, values, kPixelsOfWord);
    return word;
}

uint64_t InkAt(const uint8_t* values) { return LoadWord(values) & kOneInEach; }
// Pixels that differ from the one before.
uint64_t ChangesAt(const uint8_t* values) { return InkAt(values) ^ InkAt(values - 1); }

// For less than a word.
uint64_t KeepFirst(uint64_t word, int pixels) { return word & ((uint64_t{1} << kPixelsOfWord * pixels) - 1); }

template <uint64_t (&WordAt)(const uint8_t*)>
int Count(const uint8_t* values, int begin, int end) {
    if (begin >= end) return 0;
    uint64_t sums = 0;
    for (; begin + kPixelsOfWord <= end; begin += kPixelsOfWord) sums += WordAt(values + begin);
    sums += KeepFirst(WordAt(values + begin), end - begin);
    return static_cast<int>(sums * kOneInEach >> 56);
}

float ShareOf(int part, int whole) { return whole > 0 ? static_cast<float>(part) / whole : 0.0f; }

void MeasureRuns(const uint8_t* values, ReadableSpan span, int count, std::vector<int>& lengths) {
    int run = 0, start = 0;
    for (int i = span.begin + 1; i < span.end; i += kPixelsOfWord) {
        uint64_t changes = ChangesAt(values + i);
        if (i + kPixelsOfWord > span.end) changes = KeepFirst(changes, span.end - i);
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
    const int half = (count + 1) / 2, third = count / 3;
    const auto countInk = [=](int begin, int end) { return Count<InkAt>(values, begin, end); };
    const int middle = countInk(count - half, half);  // a pixel or none
    const int beforeMiddle = countInk(third, count - half), behindMiddle = countInk(half, count - third);
    record.firstThirdInk = countInk(0, third);
    record.middleThirdInk = beforeMiddle + middle + behindMiddle;
    record.lastThirdInk = countInk(count - third, count);
    record.firstHalfInk = record.firstThirdInk + beforeMiddle + middle;
    record.secondHalfInk = middle + behindMiddle + record.lastThirdInk;
    record.ink = record.firstThirdInk + record.middleThirdInk + record.lastThirdInk;

    const auto countChanges = [=](int begin, int end) {
        return Count<ChangesAt>(values, std::max(begin, span.begin + 1), std::min(end, span.end));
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
