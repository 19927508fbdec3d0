#pragma once

#include <vector>

#include "platform/base/ovquad.h"
#include "platform/imaging/probe_line.h"

// Lines across the bars of a zone.
namespace orvane::lvx {

// What becomes of specks as thin as a pixel.
enum class Specks { kKept = 0, kFolded = 1, kFoldedAndListed = 2 };

constexpr int kMostBarRuns = 200;

// From the quad's edge 3 to its edge 1; `v` runs from 0 on edge 0 to 1 on edge 2.
inline OV_LineSegmentEnhanced LineAcrossQuad(const OV_Quad& quad, double v) {
    return {quad.CalcPointFromRelativeCoord(0, v), quad.CalcPointFromRelativeCoord(1, v)};
}

OV_BinaryImageProbeLine ProbeBars(const OVMatrix* image, const OV_LineSegment& line, Specks specks,
                                  int mostRuns = kMostBarRuns, bool closesDiagonals = false);

// How alike two lists of runs are, 0 to 100. The tolerance is the largest difference of their numbers as a share of
// the larger one.
constexpr float kStrictCount = 0.25f, kLooseCount = 1.0f;
enum class RunAlignment { kFree = 0, kEndsMeet = 1, kNear = 2 };
int CompareRuns(const std::vector<SegmentInfo>& a, const std::vector<SegmentInfo>& b, float countTolerance,
                RunAlignment alignment, bool startsMeet = false);

}  // namespace orvane::lvx
