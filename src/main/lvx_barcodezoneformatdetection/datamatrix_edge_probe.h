#pragma once

#include <map>
#include <vector>

#include "platform/base/ovquad.h"
#include "platform/imaging/ov_matrix.h"
#include "platform/imaging/probe_line.h"

namespace orvane::lvx {

// What lies along a DataMatrix edge.
enum DataMatrixEdgeStatus : int {
    DMES_SOLID = 0,        // finder side
    DMES_ALTERNATING = 1,  // timing pattern
    DMES_UNEVEN = 2,       // alternating, with modules of very different widths; only found by comparing two edges
    DMES_MORE_AFTER = 3,   // alternating, with more runs after the middle of the line
    DMES_MORE_BEFORE = 4,
    DMES_UNDECIDED = 5,
};

// Judges the runs along a line of `length` pixels. The ink percentage keeps its largest value over several calls;
// module size and score stay as they were for lines that show neither ink nor enough runs.
int AnalyzeAlternatingRuns(const std::vector<SegmentInfo>& runs, bool startsWithInk, int length, float& moduleSize,
                           int& inkPercent, float& score);

// One edge of a code area, probed along parallels. Lines and findings are kept by distance.
class DataMatrixEdgeProbe {
public:
    struct Finding {
        int status = DMES_UNDECIDED;
        float moduleSize = -1;  // of a solid edge: how deep the solid band reaches, pixels
        int inkPercent = 0;
        float score = 0;
    };

    // Which specks the lines overlook, and which findings are shared.
    enum Mode : int { kAllRuns = 0, kWithoutSpecks = 1, kWithoutSpecksFromLines = 3 };

    // The edge is edge 0 of the quad; positive distances lead into the zone.
    DataMatrixEdgeProbe(const OVMatrix* image, const OV_Quad& quad) : mImage(image), mQuad(quad) {}
    void AnalyzeAtDistance(int distance, int mode, int expectedStatus);
    float MeasureInkRatio(int distance, int mode, bool& isInsideImage);
    bool IsBandOutsideClear();
    // Of the farthest line that was probed for a timing pattern; null when there is none.
    const OV_BinaryImageProbeLine* GetFarthestTimingLine() const;

    Finding finding;
    int distance = 0, mode = 0;  // of the latest analysis

private:
    using LinesByDistance = std::map<int, OV_BinaryImageProbeLine>;

    OV_BinaryImageProbeLine ProbeAlong(const OV_LineSegment& line, int mode, int expectedStatus, int closeDiagonals);
    const OV_BinaryImageProbeLine& GetProbeLine(int distance, int expectedStatus, int mode);
    void MeasureSolidBand(const OV_BinaryImageProbeLine& line, int distance, int expectedStatus);
    void TiltUntilCentred(const OV_BinaryImageProbeLine& line, int mode, int expectedStatus);

    const OVMatrix* mImage;
    OV_Quad mQuad;
    LinesByDistance mTimingLines, mSolidLines, mLinesWithAllRuns;
    std::map<int, std::map<int, Finding>> mFindings;  // by mode and distance
};

}  // namespace orvane::lvx
