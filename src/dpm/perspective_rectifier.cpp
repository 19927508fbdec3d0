#include <algorithm>
#include <cmath>
#include <iterator>
#include <numeric>

#include "dpm/code_area_standardizer.h"
#include "dpm/mark_statistics.h"
#include "dpm/standardizer_helpers.h"
#include "dpm/upright_transform.h"
#include "platform/base/mathutils.h"
#include "platform/imaging/ov_transform.h"

// Draws the code upright and finds from its grey projections how far it reaches.
namespace orvane::lvx {
namespace {

struct UprightCode {
    OVRef<OVMatrix> transform;  // frame to image
    OVMatrix image;             // the code alone
    bool runsDown;              // from edge 0 to edge 2
};

bool DrawUpright(const OVMatrix& frame, const OVQuadPoints& vertices, UprightCode& code) {
    constexpr int kLeastSide = 5, kGreatestSide = 10000;
    const OVQuadPoints laidOut = LayOutRectangle(vertices[1], vertices[0], vertices[2]);
    OVQuadPoints target = {laidOut[1], laidOut[0], laidOut[3], laidOut[2]};
    code.runsDown = target[2].y >= target[0].y;
    const PointsExtent extent = GetPointsExtent(target);
    for (OVPoint_<int>& p : target) p = {p.x - std::min(extent.minX, 0), p.y - std::min(extent.minY, 0)};
    code.transform = OVTransform::GetPerspectiveTransform(vertices, target);

    const PointsExtent whole = GetExtentOfMappedImage(frame, *code.transform), quad = GetPointsExtent(target);
    const int right = std::min(std::clamp(whole.maxX, kLeastSide, kGreatestSide), quad.maxX) - 1;
    const int bottom = std::min(std::clamp(whole.maxY, kLeastSide, kGreatestSide), quad.maxY) - 1;
    const int width = right - quad.minX + 1, height = bottom - quad.minY + 1;
    if (std::min(width, height) < 2) return false;
    OVTransform::AddShiftToOperateMat(*code.transform, quad.minX, quad.minY);
    return OVTransform::OVWarpPerspective(frame, code.image, *code.transform, width, height);
}

std::vector<double> Differentiate(const std::vector<double>& profile) {
    std::vector<double> steps(profile.size() - 1);
    for (size_t i = 0; i < steps.size(); ++i) steps[i] = profile[i + 1] - profile[i];
    return steps;
}

float MeanOfPart(const std::vector<double>& sorted, size_t first, size_t end) {
    if (first >= end) return 0;
    return static_cast<float>(std::accumulate(sorted.begin() + first, sorted.begin() + end, 0.0) / (end - first));
}

// Between the steep rises and the steep falls, without the steepest ones; 0 with too few of them.
float MeasureStepContrast(const std::vector<double>& steps) {
    const auto [falls, rises] = std::minmax_element(steps.begin(), steps.end());
    const ProfileExtremes extremes =
        FindProfilePeaksAndValleys(steps, static_cast<float>(std::max(2.0, 0.1 * (*rises - *falls))), 1);
    const auto levelsAt = [&](const std::vector<int>& positions) {
        std::vector<double> levels;
        for (int position : positions) levels.push_back(steps[position]);
        std::sort(levels.begin(), levels.end());
        return levels;
    };
    const std::vector<double> peaks = levelsAt(extremes.peaks), valleys = levelsAt(extremes.valleys);
    if (peaks.size() < 2 || valleys.size() < 2) return 0;
    constexpr float kShare = 0.6f;
    return std::abs(MeanOfPart(peaks, static_cast<size_t>((1 - kShare) * peaks.size()), peaks.size() - 1) -
                    MeanOfPart(valleys, 1, static_cast<size_t>(kShare * valleys.size())));
}

int FindFirstStep(const std::vector<double>& steps, float contrast) {
    const ProfileExtremes extremes = FindProfilePeaksAndValleys(steps, 0.2f * contrast, 1);
    if (extremes.peaks.empty() || extremes.valleys.empty()) return 0;
    const int first = std::min(extremes.peaks.front(), extremes.valleys.front());
    const bool isRamp =
        first >= 5 && steps[first] > 0.75 * contrast && steps[first] - steps[first - 3] > 0.5 * contrast;
    return isRamp ? first - 3 : first;
}

// Means of the gaps between neighbours; -1 without any.
float CalcMeanSpacing(const std::vector<int>& positions) {
    std::vector<int> spacings;
    for (size_t i = 1; i < positions.size(); ++i) spacings.push_back(positions[i] - positions[i - 1]);
    return CalcLeadingPartMean(spacings);
}

struct Range {
    int first, last;
};

// The places along an axis where modules begin or end.
class Transitions {
public:
    Transitions(const ProfileExtremes& steps, int length) {
        std::merge(steps.peaks.begin(), steps.peaks.end(), steps.valleys.begin(), steps.valleys.end(),
                   std::back_inserter(mPositions));
        const int leastGap = std::max(2, length / 50);
        std::vector<int> gaps;
        for (size_t i = 1; i < mPositions.size(); ++i) {
            const int gap = mPositions[i] - mPositions[i - 1];
            if (gap > leastGap) gaps.push_back(gap);
        }
        mMeanGap = gaps.empty() ? leastGap : CalcMeanAndStdDev(gaps).mean;
    }

    bool empty() const { return mPositions.empty(); }

    // What lies beyond a wide gap doesn't belong to the code.
    void DropBeyondGaps(float mostMeanGaps) {
        const int half = static_cast<int>(mPositions.size()) / 2;
        for (int i = static_cast<int>(mPositions.size()) - 1; i > 0; --i) {
            if (mPositions[i] - mPositions[i - 1] <= mostMeanGaps * mMeanGap) continue;
            if (i < half) {
                mPositions.erase(mPositions.begin(), mPositions.begin() + i - 1);
                return;
            }
            mPositions.resize(i);
        }
    }

    Range GetReach() const {
        return {MathUtils::truncate(mPositions.front() - mMeanGap), MathUtils::truncate(mPositions.back() + mMeanGap)};
    }

    // An end with a single mark outside its transition, and none just inside, steps inward.
    Range GetReachOfMarks(const std::vector<int>& marks, float dotScale) const {
        Range reach = GetReach();
        const float width = std::min(1.5f * mMeanGap, 2 * dotScale);
        const auto count = [&](int first, int end) {
            return std::count_if(marks.begin(), marks.end(), [=](int mark) { return mark >= first && mark < end; });
        };
        bool isFrontOpen = true, isBackOpen = true;
        for (size_t i = 0; i < mPositions.size() / 2 && (isFrontOpen || isBackOpen); ++i) {
            const size_t fromBack = mPositions.size() - 1 - i;
            const int front = mPositions[i], back = mPositions[fromBack];
            if (isFrontOpen) {
                if (i > 0) reach.first = mPositions[i - 1];
                const auto outside = count(reach.first, front);
                isFrontOpen = outside == 0 || (outside == 1 && count(front, MathUtils::truncate(front + width)) == 0);
            }
            if (isBackOpen) {
                if (i > 0) reach.last = mPositions[fromBack + 1];
                const auto outside = count(back + 1, reach.last + 1);
                isBackOpen = outside == 0 || (outside == 1 && count(MathUtils::truncate(back - width), back) == 0);
            }
        }
        return reach;
    }

private:
    std::vector<int> mPositions;
    float mMeanGap;
};

struct AxisLevels {
    float amplitude, peakLevel;
    int modules;
};

AxisLevels MeasureLevels(const std::vector<double>& profile) {
    std::vector<double> sorted = profile;
    std::sort(sorted.begin(), sorted.end());
    const int quarter = static_cast<int>(sorted.size()) / 4;
    int spread = 0;
    for (int i = 0; i < quarter; ++i) spread = MathUtils::truncate(sorted[sorted.size() - 1 - i] - sorted[i] + spread);
    if (quarter > 0) spread /= quarter;

    const ProfileExtremes extremes = FindProfilePeaksAndValleys(profile, std::max(2.0f, 0.6f * spread), 1);
    const auto meanAt = [&](const std::vector<int>& positions) {
        std::vector<double> levels;
        for (int position : positions) levels.push_back(profile[position]);
        return CalcMeanAndStdDev(levels).mean;
    };
    const float peakLevel = meanAt(extremes.peaks);
    const bool isClear = extremes.peaks.size() > 1 && extremes.valleys.size() > 1;
    return {isClear ? std::abs(peakLevel - meanAt(extremes.valleys)) : 0.6f * spread, peakLevel,
            static_cast<int>(extremes.MoreOfOneKind())};
}

// A sure grid, or one with small marks far apart, knows its pitch better than the projections.
bool IsPitchSettled(const CodeAreaRefinedBounds& bounds) {
    const int smaller = std::min(bounds.pitchA, bounds.pitchB), larger = std::max(bounds.pitchA, bounds.pitchB);
    const int mark = std::min(bounds.peakMarkWidth, bounds.peakMarkHeight);
    const bool isSure = bounds.gridScore >= 100 && smaller > 10 && (larger < 1.1 * smaller || larger - smaller < 2);
    return isSure || (smaller > 2 * mark && smaller - mark > 8);
}

}  // namespace

ProjectionMeasures CodeAreaStandardizer::RectifyCodeAreaByPerspective() {
    constexpr size_t kFewestForPitch = 6;
    CodeAreaRefinedBounds& bounds = codeArea->refinedBounds;
    UprightCode code;
    if (std::min(bounds.peakMarkWidth, bounds.peakMarkHeight) < 1 ||
        !DrawUpright(*secondaryImage, bounds.vertices, code)) {
        return {};
    }
    const bool isPitchSettled = IsPitchSettled(bounds);
    const PointsExtent whole{0, code.image.GetCols() - 1, 0, code.image.GetRows() - 1};
    Range reach[2] = {{0, whole.maxX}, {0, whole.maxY}};
    for (int axis = 0; axis < 2; ++axis) {
        const std::vector<double> steps = Differentiate(ProjectGrey(code.image, whole, axis, markRefinement));
        const float contrast = MeasureStepContrast(steps);
        const ProfileExtremes modules =
            FindProfilePeaksAndValleys(steps, 0.5f * contrast, 1, FindFirstStep(steps, contrast));
        if (modules.peaks.size() >= kFewestForPitch && !isPitchSettled) {
            edgeModuleSizes[1 - axis] =
                MathUtils::round((CalcMeanSpacing(modules.peaks) + CalcMeanSpacing(modules.valleys)) * 0.5f);
        }
        Transitions transitions(modules, static_cast<int>(steps.size()));
        if (transitions.empty()) {
            reach[axis].last = static_cast<int>(steps.size()) - 1;
            continue;
        }
        transitions.DropBeyondGaps(markRefinement ? 4 : 3);
        Range found = transitions.GetReach();
        if (markRefinement) {
            std::vector<int> marks;
            for (OVPoint_<int> mark : bounds.marks) {
                OVTransform::OVPerspectiveTransform(OVPoint_<int>(mark), mark, code.transform.get());
                marks.push_back(mark[axis]);
            }
            found = transitions.GetReachOfMarks(marks, dotScale);
        }
        reach[axis] = {std::max(found.first, 0), std::min(found.last, reach[axis].last)};
    }

    const PointsExtent extent{reach[0].first, reach[0].last, reach[1].first, reach[1].last};
    if (extent.Width() < 1 || extent.Height() < 1) return {};
    const AxisLevels columns = MeasureLevels(ProjectGrey(code.image, extent, 0, markRefinement));
    const AxisLevels rows = MeasureLevels(ProjectGrey(code.image, extent, 1, markRefinement));
    projectionMean = (columns.peakLevel + rows.peakLevel) / 2;

    OVQuadPoints corners = {OVPoint_<int>(extent.minX, extent.minY), OVPoint_<int>(extent.maxX, extent.minY),
                            OVPoint_<int>(extent.maxX, extent.maxY), OVPoint_<int>(extent.minX, extent.maxY)};
    if (!code.runsDown) std::rotate(corners.begin(), corners.begin() + 2, corners.end());
    if (code.transform->Invert()) bounds.vertices = OVTransform::CalOperatePts(corners, code.transform.get());
    return {0.9f * (rows.amplitude + 0.9f * columns.amplitude) / 2, {columns.modules, rows.modules}};
}

}  // namespace orvane::lvx
