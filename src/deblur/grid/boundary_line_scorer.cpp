#include "deblur/grid/boundary_line_scorer.h"

#include <algorithm>
#include <cstddef>
#include <cstdlib>
#include <limits>

#include "platform/base/mathutils.h"

namespace orvane::lvx {
namespace {

constexpr int kMostSamples = 512;  // roughly; longer lines are sampled in steps

}  // namespace

BoundaryLineScorer::BoundaryLineScorer(const OVMatrix& image, const BoundaryStrip& strip, int threshold,
                                       Contrast contrast, int width)
    : mLength(strip.alongTo - strip.alongFrom),
      mStep(std::max(MathUtils::round(float(mLength) / kMostSamples), 1)),
      mSampleCount(mLength < 1 ? 0 : mLength / mStep + 1),
      mAcrossFrom(strip.acrossFrom),
      mThreshold(threshold),
      mContrast(contrast) {
    const auto& [axes, alongFrom, alongTo, acrossFrom, acrossTo] = strip;
    mSums.resize(size_t(mSampleCount + 1) * size_t(std::max(acrossTo - acrossFrom + 1, 0)));
    const int reach = mContrast == Contrast::kSummed ? std::max(width, 1) : 1;
    const bool isInside = alongFrom >= 0 && alongTo < axes.ExtentAlong(image) && acrossFrom >= reach &&
                          acrossTo + reach < axes.ExtentAcross(image);
    if (mSampleCount > 0 && acrossFrom <= acrossTo && isInside) {
        SumInside(image, strip, reach);
        return;
    }
    Sums* row = mSums.data();
    for (int across = acrossFrom; across <= acrossTo; ++across, row += mSampleCount + 1) {
        Sums sums;  // not read back from the list, which a processor is slow at right after it was written
        for (int i = 0; i < mSampleCount; ++i) {
            AddSample(sums, image, axes, alongFrom + i * mStep, across, width);
            row[i + 1] = sums;
        }
    }
}

// Where the whole strip lies in the image, no sample needs a check.
void BoundaryLineScorer::SumInside(const OVMatrix& image, const BoundaryStrip& strip, int reach) {
    const auto rowStep = static_cast<std::ptrdiff_t>(image.GetStep());
    const std::ptrdiff_t along = strip.axes.along == 0 ? 1 : rowStep, across = strip.axes.along == 0 ? rowStep : 1;
    const uint8_t* const pixels = image.ptr(0);
    Sums* row = mSums.data();
    for (int place = strip.acrossFrom; place <= strip.acrossTo; ++place, row += mSampleCount + 1) {
        Sums sums;
        for (int i = 0; i < mSampleCount; ++i) {
            const uint8_t* const sample = pixels + place * across + (strip.alongFrom + i * mStep) * along;
            sums.lightBefore += sample[-across] > mThreshold;
            sums.lightAfter += sample[across] > mThreshold;
            for (int k = 1; k <= reach; ++k) sums.contrast += sample[k * across] - sample[-k * across];
            row[i + 1] = sums;
        }
    }
}

void BoundaryLineScorer::AddSample(Sums& sums, const OVMatrix& image, const BoundaryAxes& axes, int along, int across,
                                   int width) const {
    const auto addLevelAt = [&](int place, int& level) {
        const OVPoint_<int> point = axes.PointAt(along, place);
        if (!image.isValidPoint(point)) return false;
        level += image.ptr(point.y)[point.x];
        return true;
    };
    int before = 0, after = 0;
    const bool hasBefore = addLevelAt(across - 1, before), hasAfter = addLevelAt(across + 1, after);
    sums.lightBefore += !hasBefore || before > mThreshold;
    sums.lightAfter += !hasAfter || after > mThreshold;
    if (!hasBefore || !hasAfter) return;
    for (int k = 2; mContrast == Contrast::kSummed && k <= width; ++k) {
        addLevelAt(across - k, before);
        addLevelAt(across + k, after);
    }
    sums.contrast += after - before;
}

BoundaryLineScorer::Sums BoundaryLineScorer::SumBetween(int across, int from, int to) const {
    if (from >= to) return {};
    const Sums* row = mSums.data() + size_t(across - mAcrossFrom) * size_t(mSampleCount + 1);
    const Sums &first = row[from], &last = row[to];
    return {last.contrast - first.contrast, last.lightBefore - first.lightBefore, last.lightAfter - first.lightAfter};
}

int64_t BoundaryLineScorer::Score(int acrossAtFrom, int acrossAtTo, bool lightAtLargerCoordinate,
                                  bool isLenient) const {
    if (mSampleCount == 0) return std::numeric_limits<int>::min();
    const int rise = std::abs(acrossAtTo - acrossAtFrom), direction = acrossAtTo < acrossAtFrom ? -1 : 1;
    const int middle = (mLength + 2 * mStep - 1) / (2 * mStep);  // first sample of the second half
    int64_t contrast = 0;
    int darkSideLight[2] = {}, lightSideLight[2] = {};  // samples of each half that are light on that side
    // The line stays on one across value for a stretch, then goes on to the next.
    for (int k = 0, from = 0; k <= rise && from < mSampleCount; ++k) {
        const int64_t stretchEnd =
            k == rise ? mSampleCount : (int64_t{mLength} * (2 * k + 1) + 2 * mStep * rise - 1) / (2 * mStep * rise);
        const int to = int(std::min<int64_t>(stretchEnd, mSampleCount));
        const int across = acrossAtFrom + k * direction;
        for (int half = 0; half < 2; ++half) {
            const Sums sums = half == 0 ? SumBetween(across, from, std::min(to, middle))
                                        : SumBetween(across, std::max(from, middle), to);
            contrast += sums.contrast;
            darkSideLight[half] += lightAtLargerCoordinate ? sums.lightBefore : sums.lightAfter;
            lightSideLight[half] += lightAtLargerCoordinate ? sums.lightAfter : sums.lightBefore;
        }
        from = to;
    }
    constexpr int kUnsureDivisor = 5;  // a line that doesn't part dark from light all along counts less
    if (mContrast == Contrast::kSummed) return contrast / kUnsureDivisor;

    const int mostDarkSide = isLenient ? 7 : 2, mostDarkDifference = isLenient ? 3 : 1;  // tenths of the samples
    const int lightSide = lightSideLight[0] + lightSideLight[1], darkSide = darkSideLight[0] + darkSideLight[1];
    const bool partsDarkFromLight =
        std::abs(lightSideLight[0] - lightSideLight[1]) * 10 < mSampleCount && lightSide * 10 > 7 * mSampleCount &&
        darkSide * 10 < mostDarkSide * mSampleCount &&
        std::abs(darkSideLight[0] - darkSideLight[1]) * 10 < mostDarkDifference * mSampleCount;
    return partsDarkFromLight ? lightSide * contrast / mSampleCount : contrast / kUnsureDivisor;
}

}  // namespace orvane::lvx
