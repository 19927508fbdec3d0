#pragma once

#include <cstdint>
#include <vector>

#include "main/lvx_barcodezoneformatdetection/edges/pixel_path.h"
#include "platform/base/ovlinesegment.h"
#include "platform/base/ovpoint.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

// The ink on one line beside an edge. Halves share the middle pixel of an odd number.
struct NeighbourRecord {
    static constexpr int kNoValue = 128;
    OVPoint_<int> start{-1, -1}, end{-1, -1};
    int ink = 0;
    int firstHalfInk = 0, secondHalfInk = 0;
    int firstThirdInk = 0, middleThirdInk = 0, lastThirdInk = 0;
    float firstHalfRatio = 0, secondHalfRatio = 0;
    float firstThirdRatio = 0, middleThirdRatio = 0, lastThirdRatio = 0;
    int firstHalfChanges = 0, secondHalfChanges = 0;  // of colour
    int runCount = 0;
    float meanRunLength = 0;
    std::vector<int> runLengths;  // when the probe collects runs
    int firstValue = kNoValue;    // of the first pixel inside the image
};

// Where an edge candidate lies.
enum BoundLineStatus : int {
    BLS_UNKNOWN = 0,
    BLS_ON_BORDER = 1,
    BLS_INSIDE = 2,
    BLS_OUTSIDE = 3,
    BLS_DATAMATRIX_FINDER = 4,
};

// A candidate for an edge of a code on a binary image, with parallel lines inside and outside of it. These are
// measured when they are asked for, and kept until the candidate is placed anew.
class BdProbeLineWithNeighbour : public OV_LineSegmentEnhanced {
public:
    // Records that every placed probe has, by offset in units; positive offsets lead out of the code.
    enum Neighbour : int {
        kOneInside = 0,
        kOneOutside = 1,
        kTwoInside = 2,
        kFourInside = 3,
        kEightInside = 4,
        kTwoOutside = 5,
        kFourOutside = 6,
        kEightOutside = 7,
        kOnLine = 8,
    };

    explicit BdProbeLineWithNeighbour(bool collectRuns = false) : mCollectRuns(collectRuns) {}
    BdProbeLineWithNeighbour(const OV_LineSegmentEnhanced& line, uint32_t sideCode, int width, const OVMatrix* image,
                             bool collectRuns);
    void Reset(const OVPoint_<int>& start, const OVPoint_<int>& end, uint32_t sideCode, int width,
               const OVMatrix* image, int unit);

    void MarkNeeded(int index) {
        if (mStates[index] == RecordState::kIdle) mStates[index] = RecordState::kNeeded;
    }
    void ComputeNeededRecords();
    int GetRecordIndex(int offsetPixels);                    // measured, and added when it is new
    OV_LineSegment GetLineOfRecord(int offsetPixels) const;  // with just the pixels that are measured
    bool IsComputed(int index) const { return mStates[index] == RecordState::kComputed; }
    // Empty before it is computed.
    const NeighbourRecord& GetRecord(int index) const { return IsComputed(index) ? mRecords[index] : kEmptyRecord; }
    // Ink at a position when any of these lines has it there.
    NeighbourRecord MeasureBand(const std::vector<int>& indexes) const;

    int GetWidth() const { return mWidth; }            // units from the line to the outer measure
    int GetWidthIndex() const { return mWidthIndex; }  // its record
    int GetPixelStep() const { return mPath.GetStep(); }
    int GetPixelCount() const { return mPath.GetCount(); }
    int GetFirstHalfLength() const { return GetPixelCount() / 2; }
    int GetSecondHalfLength() const { return GetPixelCount() - GetFirstHalfLength(); }
    int GetMiddleThirdLength() const { return GetPixelCount() - GetPixelCount() / 3 * 2; }

    int status = BLS_UNKNOWN;
    int rotation = 0;  // suggested: -1, 0, 1
    int score = 0;     // sideScore + outerScore
    int sideScore = 0, outerScore = 0;
    int dataMatrixScore = -1;         // -1 = not computed
    float dataMatrixModuleSize = -1;  // pixels
    int fixedEnd = -1;                // end that already lies on the border: 0 start, 1 end, -1 none

private:
    enum class RecordState : uint8_t { kIdle, kNeeded, kComputed };
    static inline const NeighbourRecord kEmptyRecord;

    void Init(uint32_t sideCode);
    void ComputeRecord(int index);
    bool IsInsideWithWidth(const OVPoint_<int>& point) const;

    bool mCollectRuns;
    const OVMatrix* mImage = nullptr;
    int mAxis = 0;      // on which the neighbours are moved: 0 x, 1 y
    int mOutward = 1;   // sense of positive offsets on it
    double mSlope = 0;  // of the other axis against it
    int mWidth = 0, mWidthIndex = 9;
    int mUnit = 1;              // pixels
    PixelPath mPath;            // of the line itself, empty until the first record is computed
    std::vector<int> mOffsets;  // pixels
    std::vector<RecordState> mStates;
    std::vector<NeighbourRecord> mRecords;  // some more may be left from earlier places
};

}  // namespace orvane::lvx
