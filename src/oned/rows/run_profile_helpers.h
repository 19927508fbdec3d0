#pragma once

#include <vector>

#include "oned/oned_records.h"
#include "platform/base/ovlinesegment.h"
#include "platform/base/ovpoint.h"
#include "platform/imaging/ov_matrix.h"
#include "platform/imaging/probe_line.h"

namespace orvane::lvx {

// How far a width of `modules` modules may be off.
inline int GetModuleTolerance(int modules, int moduleWidth) {
    const int tenths = modules >= 1 && modules <= 3 ? 6 + modules : modules < 10 ? 10 : 100;
    return tenths * moduleWidth / 10;
}

// The same, and the eighths of that error that count. The weight is left as it was where the count has none of its own.
inline void GetFormatModuleThreshold(int modules, int moduleWidth, int* tolerance, int* weight) {
    *tolerance = GetModuleTolerance(modules, moduleWidth);
    if (modules >= 1 && modules <= 3) {
        *weight = 4 + modules;
    } else if (modules >= 10 && modules <= 30 && modules % 5 == 0) {
        constexpr int kLongWeights[] = {8, 9, 10, 12, 14};
        *weight = kLongWeights[modules / 5 - 2];
    }
}

// GS1 DataBar finders: five run widths against five module counts. A match fills the pattern's mValues, mScore,
// mMatchScore, mAuxValue (finder) and mAuxFlags (module width).
using DataBarFinderTable = const int (*)[5];
int DataBarWidthHelper(int moduleWidth, const int widths[5], const int modules[5]);  // 0..100
int MatchDataBarFinderPattern(DataBarFinderTable table, int rows, int moduleWidth, const int widths[5],
                              OnedPattern& pattern);  // row, -1 none
bool MatchDataBarFinderWidths(DataBarFinderTable table, int rows, int moduleWidth, const int widths[5],
                              int widthRatioScore, OnedPattern& pattern, bool noRescore);
bool DataBarEdgeHelper(DataBarFinderTable table, int rows, int moduleWidth, const int widths[5], OnedPattern& pattern,
                       bool evenIndex, bool& reversed, bool noRescore);

// Runs of a probe line or plain widths; the runs hold when both are given. Keeps its histogram for the next call.
struct RunWidthSource {
    const std::vector<SegmentInfo>* runs = nullptr;
    const std::vector<int>* widths = nullptr;
    std::vector<int> histogram;
};

struct RunWidthEstimate {
    int score = 0;  // 0..100
    float regularWidth = 0;
    int first = -1, last = -1;  // longest stretch of regular runs
    OVPoint_<int> start, end;   // its ends, for runs of a probe line
};

// The width that most runs share, and how well they keep to it. Negative indices take all runs; a factor of 0 or less
// allows 0.3 widths + 0.5. An external histogram that is too small isn't used.
void ProbeGrayProfile(RunWidthSource& source, RunWidthEstimate& estimate, int first, int last, float toleranceFactor,
                      int minCount, bool smallCountFlag, std::vector<int>* externalHistogram = nullptr);
int ProbeEdgeProfile(const std::vector<int>& widths, int first, int last, float toleranceFactor, int minCount,
                     float* regularWidth, bool smallCountFlag, std::vector<int>* externalHistogram = nullptr);

// Percentage of ink in a run list, 0 unless one run of ink makes up half of it or nearly all is ink.
int EdgeProfileHelper(const std::vector<int>& widths, bool firstIsInk);

// Largest share of pixels of one value on 2 * halfBand + 1 parallel lines, `step` pixels apart. The line that has it is
// wanted or null, and stays as it was when there is none.
float SampleAlongLineBand(const OVMatrix& image, const OV_LineSegmentEnhanced& line, int value, int halfBand, int step,
                          OV_LineSegmentEnhanced* best = nullptr);

}  // namespace orvane::lvx
