/*
 * Steps along one edge of a zone and probes, at growing distances inside it, for runs that
 * alternate regularly. Run goes piece by piece: CheckStep tests the straight piece, and RefitStep
 * retries on a newly detected edge piece where that fails. HasRegularRuns judges the runs of a
 * probe and updates the module size, which in turn sets the length of later steps. Slope, module
 * size and weight carry over from step to step, so one object serves one walk.
 */
#include "main/lvx_barcodezoneformatdetection/classifiers/datamatrix_timing_walk.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "main/lvx_barcodezoneformatdetection/edges/pixel_bound_detector.h"
#include "platform/base/mathutils.h"
#include "platform/imaging/ink.h"

namespace orvane::lvx {

// The distances are kept by reference, so the caller's array must outlive the walk.
DataMatrixTimingWalk::DataMatrixTimingWalk(const OVMatrix* image, const OV_LineSegmentEnhanced& edge, int edgeNumber,
                                           const std::array<int, kDistanceCount>& distances)
    : mImage(image), mEdge(edge), mEdgeNumber(edgeNumber), mDistances(distances) {
    // Edges 2 and 3 of a clockwise zone run toward smaller coordinates; once they are swapped, Run
    // only has to add to the position.
    if (edgeNumber >= 2) mEdge.SwapVertices();
    mAxis = mEdge.GetLineDirectionStatus();
    TakeSlopeOf(mEdge);
}

void DataMatrixTimingWalk::TakeSlopeOf(const OV_LineSegment& line) {
    const OVPoint_<int>&start = line.GetStartPoint(), &end = line.GetEndPoint();
    const double along = static_cast<double>(end[mAxis]) - start[mAxis];
    mSlope = along == 0 ? 0 : (static_cast<double>(end[1 - mAxis]) - start[1 - mAxis]) / along;
}

bool DataMatrixTimingWalk::Run() {
    constexpr int kEnoughSteps = 3, kFirstSteps = 5, kModulesOfAStep = 8;
    const int end = mEdge.GetEndPoint()[mAxis];
    OVPoint_<int> place = mEdge.GetStartPoint();
    // At least one pixel, or the loop would never advance. An edge 200 pixels long starts with
    // steps of 40; once a module size of 4 is known, steps are 32.
    int step = std::max(1, (end - place[mAxis]) / kFirstSteps);
    int steps = 0, confirmed = 0;
    while (place[mAxis] + step <= end) {
        OVPoint_<int> next = place;
        next[mAxis] += step;
        next[1 - mAxis] = MathUtils::round(static_cast<float>(place[1 - mAxis] + step * mSlope));
        ++steps;
        bool isLost = false;
        if (CheckStep(place, next) || RefitStep(place, next, isLost)) {
            if (++confirmed == kEnoughSteps) return true;
            step = std::max(1, MathUtils::truncate(kModulesOfAStep * mModuleSize));
        }
        if (isLost) return false;
        mIsFirstStep = false;
        place = next;
    }
    // Reached with fewer than three confirmed steps. The division rounds down: one of three is
    // enough, five need two.
    return confirmed > 0 && confirmed >= steps / 2;
}

// Where the edge bends away, its next piece is looked for beside the line.
bool DataMatrixTimingWalk::RefitStep(const OVPoint_<int>& from, OVPoint_<int>& to, bool& isLost) {
    constexpr float kUnknownModuleSize = 10, kShortestPiece = 4;
    constexpr int kSideOfEdge[4] = {0, 3, 1, 2};
    OV_LineSegmentEnhanced piece(from, to);
    piece.TranslateBasedOnDirection(mAxis == 0 ? LSTD_LEFT : LSTD_RIGHT,
                                    mModuleSize > 0 ? mModuleSize : kUnknownModuleSize);
    float innerRatio;
    uint8_t isConfirmed;
    PixBoundDetectorSet(mImage).DetectEdge(piece, kSideOfEdge[mEdgeNumber], MathUtils::round(mModuleSize), piece,
                                           innerRatio, isConfirmed);
    // No edge is left to follow. This ends the walk, whereas runs that merely fail the check let
    // it go on.
    isLost = piece.GetRealLength() < kShortestPiece;
    if (isLost || piece.GetEndPoint()[mAxis] <= from[mAxis]) return false;
    to = piece.GetEndPoint();
    if (!CheckStep(piece.GetStartPoint(), to)) return false;
    TakeSlopeOf(piece);
    return true;
}

bool DataMatrixTimingWalk::CheckStep(const OVPoint_<int>& from, const OVPoint_<int>& to) {
    constexpr double kLongestLastRun = 0.4;
    constexpr int kAnyColour = 2;
    const int inward = mEdgeNumber < 2 ? LSTD_RIGHT : LSTD_LEFT;
    const int length = std::max(std::abs(to.x - from.x), std::abs(to.y - from.y));
    OV_LineSegmentEnhanced line(from, to);
    int distance = 0;
    for (int next : mDistances) {
        // Distances count from the edge, but the line moves on from where it stands, so only the
        // difference is added.
        line.TranslateBasedOnDirection(inward, next - distance);
        distance = next;
        if (line.IsOutOfBounds(mImage->GetCols(), mImage->GetRows())) continue;
        OV_BinaryImageProbeLine::ParameterObject settings(mImage, line);
        settings.specks = 1;
        settings.firstColour = mIsFirstStep ? kInk : kAnyColour;
        settings.completesLastRun = true;
        const OV_BinaryImageProbeLine probe(settings, 0);
        const std::vector<SegmentInfo>& runs = probe.GetSegmentInfoVector();
        // The last run may take up to 0.4 of the step: in one of 40 pixels, a last run of more
        // than 16 is refused.
        if (!runs.empty() && runs.back().length <= kLongestLastRun * length && HasRegularRuns(runs)) return true;
    }
    return false;
}

bool DataMatrixTimingWalk::HasRegularRuns(const std::vector<SegmentInfo>& runs) {
    constexpr float kTolerance = 0.2f;
    const int count = static_cast<int>(runs.size()) - 1, half = count / 2;
    if (count < 3) return false;
    float mean[2] = {0, 0};  // ink spread widens one colour
    for (int i = 0; i < count; ++i) mean[i % 2] += runs[i].length;
    mean[0] /= count - half;
    mean[1] /= half;
    for (int i = 0; i < count; ++i) {
        if (std::abs(runs[i].length - mean[i % 2]) > kTolerance * mean[i % 2]) return false;
    }

    const float moduleSize = (mean[0] + mean[1]) / 2;
    // Sizes that agree are averaged by run count: 4 from 4 runs and 4.2 from 6 give 4.12. A size
    // that differs replaces the old one only when more runs stand behind it, as at the start, when
    // the weight is 0.
    if (std::abs(moduleSize - mModuleSize) <= kTolerance * moduleSize) {
        mModuleSize = (mWeight * mModuleSize + half * (mean[0] + mean[1])) / (mWeight + 2 * half);
        mWeight += 2 * half;
    } else if (2 * half > mWeight) {
        mModuleSize = moduleSize;
        mWeight = 2 * half;
    }
    return true;
}

}  // namespace orvane::lvx
