#include "main/lvx_barcodezoneformatdetection/classifiers/bar_probes.h"

#include <algorithm>

namespace orvane::lvx {
namespace {

std::vector<SegmentInfo> LongestFirst(std::vector<SegmentInfo> runs) {
    std::stable_sort(runs.begin(), runs.end(),
                     [](const SegmentInfo& a, const SegmentInfo& b) { return a.length > b.length; });
    return runs;
}

}  // namespace

OV_BinaryImageProbeLine ProbeBars(const OVMatrix* image, const OV_LineSegment& line, Specks specks, int mostRuns,
                                  bool closesDiagonals) {
    OV_BinaryImageProbeLine::ParameterObject settings(image, line);
    settings.specks = static_cast<int>(specks);
    settings.mostRuns = mostRuns;
    return OV_BinaryImageProbeLine(settings, closesDiagonals);
}

int CompareRuns(const std::vector<SegmentInfo>& a, const std::vector<SegmentInfo>& b, float countTolerance,
                RunAlignment alignment, bool startsMeet) {
    constexpr float kWidthTolerance = 0.2f;
    return OV_BinaryImageProbeLine::GetSimilarityScoreForSegmet(a, b, LongestFirst(a), LongestFirst(b), countTolerance,
                                                                kWidthTolerance, static_cast<int>(alignment),
                                                                startsMeet, false);
}

}  // namespace orvane::lvx
