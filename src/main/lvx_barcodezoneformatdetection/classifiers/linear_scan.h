#pragma once

#include <array>
#include <climits>
#include <cstdint>
#include <limits>
#include <vector>

#include "main/lvx_barcodezoneformatdetection/classifiers/bar_probes.h"
#include "main/lvx_barcodezoneformatdetection/classifiers/bar_sequence.h"
#include "platform/base/ovquad.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

// Five lines across a quadrilateral: they cross the same bars when it holds a linear code.
struct OneDScanRecord {
    // The public formats that are asked for soften the tests that their codes don't pass.
    OneDScanRecord(const OVMatrix* image, const OV_Quad& quad, bool looseMatching, uint64_t enabledFormats);

    void LayProbeLines();
    bool HasBars();  // on enough of the lines, for an evaluation
    void Evaluate(bool enableSequenceTest);

    const OVMatrix* image;  // binary, borrowed
    OV_Quad quad;
    std::array<bool, 4> edgeSettled{};  // edges known to lie on the code's border
    std::vector<OV_BinaryImageProbeLine> probeLines;
    int badLineCount = INT_MIN;     // lines that can't cross bars
    int sparseLineCount = INT_MIN;  // cache of CountSparseScanLines
    bool looseMatching;             // rows of a zone that the locator took for a linear code
    uint64_t enabledFormats;

    bool isOned = false;
    BarSequenceVerdict barSequenceResult = BSV_ACCEPTED;
    LinearClassificationState twoDState = LCS_NOT_CLASSIFIED;
    int averageRunCount = INT_MIN;  // of the two neighbouring lines that agree best
    int averageBarCount = INT_MIN;
    float moduleSize = std::numeric_limits<float>::min();  // pixels
    float averageSimilarity = 0;
    bool isEven = false;        // nearly all bars have one width, and all spaces
    uint64_t formatFilter = 0;  // the only formats that such even bars may have; 0 = any

private:
    float ProbeForThinPrint();
    bool HasThinSpecks() const;
    void CompareNeighbours();
    bool MatchesBestLines() const;
    void TestSequence(float narrowEstimate, bool enableSequenceTest);
    void TestWindows(const std::vector<const OV_BinaryImageProbeLine*>& lines, const OV_BinaryImageProbeLine& longest,
                     float narrowEstimate, bool enableSequenceTest);
    void TestWholeLines(const std::vector<const OV_BinaryImageProbeLine*>& lines, int runCount, float narrowEstimate,
                        bool enableSequenceTest);
    void JudgeWidths(RunWidthHistogram& bars, RunWidthHistogram& spaces, int runCount, float narrowEstimate,
                     uint64_t uniformFormats, bool enableSequenceTest);
    float CountTolerance() const { return looseMatching ? kLooseCount : kStrictCount; }

    std::array<int, 4> mSimilarities{};  // of lines k and k + 1
    int mBestSimilarity = -1, mBestLine = -1;
};

}  // namespace orvane::lvx
