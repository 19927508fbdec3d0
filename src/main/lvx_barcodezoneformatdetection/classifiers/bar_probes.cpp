/*
 * Passes the settings of a bar probe and of a run comparison on to OV_BinaryImageProbeLine,
 * turning the enums into the plain integers it takes.
 */
#include "main/lvx_barcodezoneformatdetection/classifiers/bar_probes.h"

namespace orvane::lvx {

OV_BinaryImageProbeLine ProbeBars(const OVMatrix* image, const OV_LineSegment& line, Specks specks, int mostRuns,
                                  bool closesDiagonals) {
    OV_BinaryImageProbeLine::ParameterObject settings(image, line);
    // The number goes on unchanged, so the values of Specks must stay those the probe line works
    // with.
    settings.specks = static_cast<int>(specks);
    settings.mostRuns = mostRuns;
    return OV_BinaryImageProbeLine(settings, closesDiagonals);
}

int CompareRuns(const std::vector<SegmentInfo>& a, const std::vector<SegmentInfo>& b, float countTolerance,
                RunAlignment alignment, bool startsMeet) {
    // Fixed for all callers; they choose just the tolerance for the number of runs.
    constexpr float kWidthTolerance = 0.2f;
    return OV_BinaryImageProbeLine::GetSimilarityScoreForSegmet(a, b, countTolerance, kWidthTolerance,
                                                                static_cast<int>(alignment), startsMeet);
}

}  // namespace orvane::lvx
