/*
 * Turns grey pictures into one-dimensional profiles and measures them, and rates how strongly the
 * two sides of a line differ. ProjectGrey delivers one mean per column or row; such a profile can
 * be smoothed in place and searched for peaks and valleys, whose indices can then be narrowed to
 * those lying whole periods apart. MeasureCrossLineContrast reads the picture directly and takes
 * its sideways step from StepAcrossLine. Nothing is kept between calls.
 */
#include "dpm/standardizer_helpers.h"

#include <cmath>
#include <cstdint>
#include <cstdlib>
#include <functional>
#include <numeric>

#include "dpm/mark_statistics.h"
#include "platform/base/mathutils.h"
#include "platform/base/point_bounds.h"
#include "platform/imaging/ov_image_process.h"
#include "platform/imaging/ov_transform.h"

namespace orvane::lvx {
namespace {

// The first extreme value among grey levels; of values beyond them, the first one.
int FindExtreme(const std::vector<double>& profile, int first, int last, bool isPeak) {
    constexpr double kBelowLevels = 0, kAboveLevels = 256;
    double extreme = isPeak ? kBelowLevels : kAboveLevels;
    int position = first;
    for (int i = first; i <= last; ++i) {
        // The comparison is strict, so of equal values the first stays. When nothing beats the
        // starting level, as with a peak among zeros, the result is `first`.
        if (!(isPeak ? profile[i] > extreme : profile[i] < extreme)) continue;
        extreme = profile[i];
        position = i;
    }
    return position;
}

void AppendAlternating(std::vector<int>& kind, const std::vector<int>& otherKind, int position) {
    // A last index beyond the other kind's means that nothing of that kind came in between, so the
    // new position replaces it: with peaks {4} and valleys {2}, a peak at 9 leaves {9}.
    if (!kind.empty() && !otherKind.empty() && kind.back() > otherKind.back()) kind.pop_back();
    kind.push_back(position);
}

int DistanceToNearest(const std::vector<int>& positions, int position) {
    constexpr int kFarthest = 1000;
    int nearest = std::abs(position - positions.front());
    for (int p : positions) {
        const int distance = std::abs(position - p);
        if (distance < std::min(nearest, kFarthest)) nearest = distance;
    }
    return nearest;
}

}  // namespace

ProfileExtremes FindProfilePeaksAndValleys(const std::vector<double>& profile, float leastContrast, int leastSeparation,
                                           int start) {
    constexpr double kSureContrast = 30;
    const auto isClear = [&](double difference, int distance) {
        return std::abs(difference) >= leastContrast &&
               (distance >= leastSeparation || std::abs(difference) >= kSureContrast);
    };
    ProfileExtremes found;
    const int last = static_cast<int>(profile.size()) - 1;
    int previous = start, plateau = start + 1;
    for (int i = start + 1; i < last; ++i) {
        const double before = profile[plateau] - profile[previous], after = profile[plateau] - profile[i + 1];
        // The candidate must differ clearly from the last extreme, and the next value must turn
        // back toward it; otherwise the candidate moves on. On an exactly flat top `after` is 0,
        // so it moves to the last equal value: 0, 50, 50, 50, 0 has its peak at index 3.
        if (!isClear(before, plateau - previous) || !(before * after > 0)) {
            plateau = i + 1;
            continue;
        }
        // The turn is still too small, so the candidate stays. In 0, 30, 28, 60 with a least
        // contrast of 20, the dip of 2 is no turn, and the rise to 60 then moves the candidate on.
        if (!isClear(after, i + 1 - plateau)) continue;

        previous = FindExtreme(profile, plateau, i, before > 0);
        if (before > 0) {
            AppendAlternating(found.peaks, found.valleys, previous);
        } else {
            AppendAlternating(found.valleys, found.peaks, previous);
        }
        plateau = i + 1;
    }
    return found;
}

int GetLeastExtremeSeparation(int length) {
    if (length < 50) return 2;
    return length < 100 ? 3 : std::max(3, length / 50);
}

std::vector<int> SelectPeriodicPositions(const std::vector<int>& positions, int seedIndex, float period) {
    const int whole = MathUtils::round(period), tolerance = std::max(2, MathUtils::round(0.3f * period));
    if (positions.empty()) return {};
    std::vector<int> selected = {positions[seedIndex]};
    // Returning here keeps the remainder below from dividing by zero.
    if (whole < 1) return selected;
    std::vector<bool> isTaken(positions.size());
    // Each new position can bring others within reach, so passes repeat until one adds nothing.
    // The result is in the order found, not sorted.
    for (size_t before = 0; before < selected.size();) {
        before = selected.size();
        for (size_t i = 0; i < positions.size(); ++i) {
            if (isTaken[i]) continue;
            const int distance = DistanceToNearest(selected, positions[i]);
            if (distance == 0) isTaken[i] = true;
            if (distance == 0 || distance <= whole - tolerance) continue;
            const int rest = distance % whole;
            // With period 10 the tolerance is 3: a distance of 14 leaves 4 and is refused, while
            // 11 and 19 are each 1 off and pass. Up to a period of 5 the tolerance of 2 lets every
            // remainder through, and only the distance check above refuses.
            if (std::min(rest, whole - rest) > tolerance) continue;
            selected.push_back(positions[i]);
            isTaken[i] = true;
        }
        if (selected.size() == before) break;
    }
    return selected;
}

void SmoothProfileMovingAverage(std::vector<double>& profile, int window) {
    const int reach = std::max(1, window / 2), size = static_cast<int>(profile.size());
    std::vector<double> sums(size + 1);
    // The running sums are complete before the first value is overwritten, so no mean is built
    // from smoothed neighbours.
    for (int i = 0; i < size; ++i) sums[i + 1] = sums[i] + profile[i];
    for (int i = 0; i < size; ++i) {
        const int first = std::max(i - reach, 0), end = std::min(i + reach + 1, size);
        profile[i] = (sums[end] - sums[first]) / (end - first);
    }
}

OVPoint_<int> StepAcrossLine(int degrees) {
    constexpr int kSteepness = 30;  // up to here a line counts as lying along an axis
    const int quadrant = degrees / 90, beyond = degrees % 90;
    constexpr OVPoint_<int> kAxes[4] = {{0, 1}, {-1, 0}, {0, -1}, {1, 0}};
    const OVPoint_<int>&near = kAxes[quadrant & 3], &next = kAxes[(quadrant + 1) & 3];
    // 30 gives (0, 1), 60 gives (-1, 0) and 45 the diagonal (-1, 1). The mask lets the quadrant
    // after the last wrap to the first.
    if (beyond <= kSteepness) return near;
    if (beyond >= 90 - kSteepness) return next;
    return {near.x + next.x, near.y + next.y};
}

namespace {

// Where both sides of the whole line lie in the picture, pixels need no check of their own.
bool HasBothSides(const OVMatrix& grey, const OV_LineSegmentEnhanced& line, const OVPoint_<int>& reach) {
    const OVPoint_<int>&a = line.GetStartPoint(), &b = line.GetEndPoint();
    return grey.isValidPoint(a - reach) && grey.isValidPoint(a + reach) && grey.isValidPoint(b - reach) &&
           grey.isValidPoint(b + reach);
}

}  // namespace

float MeasureCrossLineContrast(const OVMatrix& grey, const OV_LineSegmentEnhanced& line, int depth, float share) {
    const OVPoint_<int> step = StepAcrossLine(line.GetAngle(180));
    std::vector<OVPoint_<int>> pixels;
    line.Pixelate(pixels);
    std::vector<float> contrasts;
    contrasts.reserve(pixels.size());
    const bool isInside = depth > 0 && HasBothSides(grey, line, step * depth);
    const std::ptrdiff_t across = step.y * static_cast<std::ptrdiff_t>(grey.GetStep()) + step.x;
    for (const OVPoint_<int>& pixel : pixels) {
        int difference = 0, count = 0;
        if (isInside) {
            const uint8_t* const middle = grey.ptr(pixel.y) + pixel.x;
            // Differences are added with their signs, so opposite ones cancel; only the sum loses
            // its sign.
            for (int k = 1; k <= depth; ++k) difference += middle[k * across] - middle[-k * across];
            contrasts.push_back(static_cast<float>(std::abs(difference)) / depth);
            continue;
        }
        ForEachPairAcross(grey, pixel, step, depth, [&](int, int outside, int inside) {
            difference += inside - outside;
            ++count;
        });
        contrasts.push_back(count == 0 ? 0 : static_cast<float>(std::abs(difference)) / count);
    }
    const size_t strongest = static_cast<size_t>(pixels.size() * share);
    // A small share of few pixels can come to none, and nth_element would then be given a place
    // before the start. The share must not exceed 1.
    if (strongest == 0) return 0;
    std::nth_element(contrasts.begin(), contrasts.begin() + static_cast<std::ptrdiff_t>(strongest) - 1, contrasts.end(),
                     std::greater<>());
    contrasts.resize(strongest);
    // nth_element leaves the strongest in no set order, and a sum of floats can depend on the
    // order; sorting fixes it.
    std::sort(contrasts.begin(), contrasts.end(), std::greater<>());
    return CalcMeanAndStdDev(contrasts).mean;
}

PointsExtent GetPointsExtent(const OVQuadPoints& points) {
    const PointBounds<int> box(points);
    return {box.left, box.right, box.top, box.bottom};
}

PointsExtent GetExtentOfMappedImage(const OVMatrix& image, const OVMatrix& transform) {
    const int width = image.GetCols(), height = image.GetRows();
    return GetPointsExtent(
        OVTransform::CalOperatePts(OVQuadPoints{OVPoint_<int>(0, 0), OVPoint_<int>(width, 0),
                                                OVPoint_<int>(width, height), OVPoint_<int>(0, height)},
                                   &transform));
}

std::vector<double> ProjectGrey(const OVMatrix& image, const PointsExtent& region, int axis, bool inverted) {
    if (axis == 0) {
        const auto columns =
            OV_ImageProcess::GetImgGrayProjection(image, region.minX, region.maxX, region.minY, region.maxY, inverted);
        std::vector<double> profile(columns->size());
        for (size_t i = 0; i < profile.size(); ++i) profile[i] = (*columns)[i];
        return profile;
    }
    std::vector<double> profile;
    for (int y = region.minY; y <= region.maxY; ++y) {
        const uint8_t* row = image.ptr(y);
        // Both ends count: columns 10 to 19 have a Width of 9 and are divided by 10. The 1.0 also
        // keeps the fraction.
        const double mean =
            std::accumulate(row + region.minX, row + region.maxX + 1, int64_t{0}) / (region.Width() + 1.0);
        profile.push_back(inverted ? 255 - mean : mean);
    }
    return profile;
}

}  // namespace orvane::lvx
