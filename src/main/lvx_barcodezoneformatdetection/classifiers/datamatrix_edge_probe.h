#pragma once

#include <map>
#include <utility>
#include <vector>

#include "pipeline/code_area_records.h"
#include "platform/base/ovquad.h"
#include "platform/imaging/ov_matrix.h"
#include "platform/imaging/probe_line.h"

namespace orvane::lvx {

// How many edges are as a finder asks whose solid sides meet at that corner. `statusOf` answers for one edge.
template <class StatusOf>
int CountEdgesOfFinder(int corner, const StatusOf& statusOf) {
    return (statusOf(corner) == DMES_SOLID) + (statusOf((corner + 3) & 3) == DMES_SOLID) +
           (statusOf((corner + 1) & 3) == DMES_ALTERNATING) + (statusOf((corner + 2) & 3) == DMES_ALTERNATING);
}

// Judges the runs along a line of `length` pixels. The ink percentage keeps its largest value over several calls;
// module size and score are left alone where the runs don't tell them.
int AnalyzeAlternatingRuns(const std::vector<SegmentInfo>& runs, bool startsWithInk, int length, float& moduleSize,
                           int& inkPercent, float& score);

struct DataMatrixEdgeFinding {
    int status = DMES_UNDECIDED;
    float moduleSize = -1;  // of a solid edge: how deep the solid band reaches; pixels
    int inkPercent = 0;
    float score = 0;
};

// One edge of a code area, probed along its parallels. Lines and findings are kept by distance.
class DataMatrixEdgeProbe {
public:
    enum Mode : int { kAllRuns = 0, kWithoutSpecks = 1, kWithoutSpecksOnLines = 3 };  // also the probe line's setting

    // The edge is edge 0 of the quad; positive distances lead into the zone.
    DataMatrixEdgeProbe(const OVMatrix* image, const OV_Quad& quad) : mImage(image), mQuad(quad) {}
    void Analyze(int distance, Mode mode, int expectedStatus);
    float MeasureInkRatio(int distance, Mode mode, bool* isInsideImage = nullptr);
    bool IsBandOutsideClear();
    const std::vector<SegmentInfo>& GetTimingRuns(int distance);
    // True where blur has left enough of a timing pattern; that is the finding then.
    bool FindMeltedTiming(int distance, bool startsAtFinder);
    // The farthest one that was laid for a timing pattern; null without one.
    const OV_BinaryImageProbeLine* GetFarthestTimingLine() const;

    DataMatrixEdgeFinding finding;

private:
    OV_BinaryImageProbeLine LayLine(const OV_LineSegment& line, Mode mode, int expectedStatus,
                                    int closeDiagonals) const;
    const OV_BinaryImageProbeLine& GetLine(int distance, int expectedStatus, Mode mode);
    void MeasureSolidBand(const OV_BinaryImageProbeLine& line, int distance, int expectedStatus);
    void TiltToCentre(const OV_BinaryImageProbeLine& line, Mode mode, int expectedStatus);

    const OVMatrix* mImage;
    OV_Quad mQuad;
    Mode mMode = kWithoutSpecks;  // of the latest analysis
    std::map<int, OV_BinaryImageProbeLine> mTimingLines, mSolidLines, mLinesWithAllRuns;
    std::map<std::pair<Mode, int>, DataMatrixEdgeFinding> mFindings;
};

}  // namespace orvane::lvx
