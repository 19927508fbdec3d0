/*
 * Judges how well candidate lines follow an edge between dark and light in a grey image. The
 * constructor reads the pixels once and fills tables of running sums, a series for each place
 * across the strip; near the image's border it checks each pixel, further inside it uses loops
 * without checks. A score then needs no pixels: the line is cut into stretches that stay on one
 * across value, and each stretch is the difference of two table entries. The look-ups aren't
 * checked, so both ends of a scored line must lie within the strip given to the constructor.
 */
#include "deblur/grid/boundary_line_scorer.h"

#include <algorithm>
#include <cstddef>
#include <cstdlib>
#include <limits>

#include "platform/base/mathutils.h"

namespace orvane::lvx {
namespace {

// A length of 1300 gives round(2.54) = 3 as the step and 1300 / 3 + 1 = 434 samples; up to a
// length of 767 the step is 1.
constexpr int kMostSamples = 512;  // roughly; longer lines are sampled in steps
constexpr int kUnsureDivisor = 5;  // a line that doesn't part dark from light all along counts less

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
    const size_t places = size_t(std::max(acrossTo - acrossFrom + 1, 0));
    // For a line along x a table row holds one across value, for a line along y it holds one
    // sample. With 101 samples and 9 places the next sample is 1 entry away in the first case and
    // 9 in the second.
    mAcrossStride = axes.along == 0 ? size_t(mSampleCount) + 1 : 1;
    mSampleStride = axes.along == 0 ? 1 : places;
    // The tables stay empty then. Without samples Score returns before it looks anything up, and
    // without places there is no across value that may be scored.
    if (mSampleCount == 0 || places == 0) return;
    // One entry more than there are samples at each place: entry 0 stays 0, and entry i is the sum
    // of samples 0 to i - 1.
    mSteps.resize((size_t(mSampleCount) + 1) * places);
    if (mContrast == Contrast::kOnePixel) {
        mLightBefore.resize(mSteps.size());
        mLightAfter.resize(mSteps.size());
    }
    const int reach = mContrast == Contrast::kSummed ? std::max(width, 1) : 1;
    BoundaryStrip inside = strip;
    // Places closer to the edge than the reach would read beyond it. With a reach of 3 and 100
    // pixels across, places 3 to 96 remain.
    inside.acrossFrom = std::max(acrossFrom, reach);
    inside.acrossTo = std::min(acrossTo, axes.ExtentAcross(image) - 1 - reach);
    // If the samples leave the image along the line, or no place is far enough from its edge, the
    // checked way does the whole strip.
    if (alongFrom < 0 || alongTo >= axes.ExtentAlong(image) || inside.acrossFrom > inside.acrossTo) {
        SumAtBorder(image, strip, width);
        return;
    }
    // These two parts and the inside cover each place of the strip once; a part is empty where
    // nothing had to be cut off.
    SumAtBorder(image, {axes, alongFrom, alongTo, acrossFrom, inside.acrossFrom - 1}, width);
    SumAtBorder(image, {axes, alongFrom, alongTo, inside.acrossTo + 1, acrossTo}, width);
    SumContrastInside(image, inside, reach);
    if (mContrast == Contrast::kSummed) return;
    SumInside(mLightBefore, image, inside,
              [=](const uint8_t* sample, std::ptrdiff_t across) { return int(sample[-across] > threshold); });
    SumInside(mLightAfter, image, inside,
              [=](const uint8_t* sample, std::ptrdiff_t across) { return int(sample[across] > threshold); });
}

// Well inside the image no sample needs a check, and neighbours in the image are added together.
template <class ValueOf>
void BoundaryLineScorer::SumInside(Sums& sums, const OVMatrix& image, const BoundaryStrip& strip,
                                   const ValueOf& valueOf) const {
    const auto rowStep = static_cast<std::ptrdiff_t>(image.GetStep());
    const int places = strip.acrossTo - strip.acrossFrom + 1;
    if (strip.axes.along == 1) {
        for (int i = 0; i < mSampleCount; ++i) {
            const uint8_t* const samples = image.ptr(strip.alongFrom + i * mStep) + strip.acrossFrom;
            // The sums so far lie one table row back, so all places move on together with each
            // image row.
            const int* const before = sums.data() + IndexOf(strip.acrossFrom, i);
            int* const row = sums.data() + IndexOf(strip.acrossFrom, i + 1);
            for (int place = 0; place < places; ++place) row[place] = before[place] + valueOf(samples + place, 1);
        }
        return;
    }
    for (int place = 0; place < places; ++place) {
        const uint8_t* const samples = image.ptr(strip.acrossFrom + place) + strip.alongFrom;
        // The bare values are written first, from entry 1 on; the last loop turns them into
        // running sums in place.
        int* const row = sums.data() + IndexOf(strip.acrossFrom + place, 0);
        if (mStep == 1) {
            for (int i = 0; i < mSampleCount; ++i) row[i + 1] = valueOf(samples + i, rowStep);
        } else {
            for (int i = 0; i < mSampleCount; ++i) row[i + 1] = valueOf(samples + i * mStep, rowStep);
        }
        int sum = 0;  // not read back from the list, which a processor is slow at right after it was written
        for (int i = 1; i <= mSampleCount; ++i) row[i] = sum += row[i];
    }
}

// The usual reaches are written out: without an inner loop, the compiler adds many places at once.
void BoundaryLineScorer::SumContrastInside(const OVMatrix& image, const BoundaryStrip& strip, int reach) {
    // Positive when the pixel at the larger coordinate is the lighter one, which gives Score its
    // sign.
    const auto stepAt = [](const uint8_t* sample, std::ptrdiff_t distance) {
        return sample[distance] - sample[-distance];
    };
    switch (reach) {
        case 1:
            return SumInside(mSteps, image, strip, stepAt);
        case 2:
            return SumInside(mSteps, image, strip, [=](const uint8_t* sample, std::ptrdiff_t across) {
                return stepAt(sample, across) + stepAt(sample, 2 * across);
            });
        case 3:
            return SumInside(mSteps, image, strip, [=](const uint8_t* sample, std::ptrdiff_t across) {
                return stepAt(sample, across) + stepAt(sample, 2 * across) + stepAt(sample, 3 * across);
            });
        default:
            return SumInside(mSteps, image, strip, [=](const uint8_t* sample, std::ptrdiff_t across) {
                int sum = 0;
                for (int k = 1; k <= reach; ++k) sum += stepAt(sample, k * across);
                return sum;
            });
    }
}

// Adds up as it goes and stores the running sums directly. The results must mean the same as those
// of the loops inside the image, because one line can have stretches in both.
void BoundaryLineScorer::SumAtBorder(const OVMatrix& image, const BoundaryStrip& strip, int width) {
    for (int across = strip.acrossFrom; across <= strip.acrossTo; ++across) {
        int steps = 0, lightBefore = 0, lightAfter = 0;
        for (int i = 0; i < mSampleCount; ++i) {
            const auto addLevelAt = [&](int place, int& level) {
                const OVPoint_<int> point = strip.axes.PointAt(strip.alongFrom + i * mStep, place);
                if (!image.isValidPoint(point)) return false;
                level += image.ptr(point.y)[point.x];
                return true;
            };
            int before = 0, after = 0;
            const bool hasBefore = addLevelAt(across - 1, before), hasAfter = addLevelAt(across + 1, after);
            // A pixel outside the image counts as light, so a code that touches the edge can still
            // have a light side there.
            lightBefore += !hasBefore || before > mThreshold;
            lightAfter += !hasAfter || after > mThreshold;
            // A step needs both direct neighbours. Where one is missing the sample adds nothing
            // and the sum is carried on unchanged.
            if (hasBefore && hasAfter) {
                for (int k = 2; mContrast == Contrast::kSummed && k <= width; ++k) {
                    addLevelAt(across - k, before);
                    addLevelAt(across + k, after);
                }
                steps += after - before;
            }
            const size_t index = IndexOf(across, i + 1);
            mSteps[index] = steps;
            if (mContrast == Contrast::kSummed) continue;
            mLightBefore[index] = lightBefore;
            mLightAfter[index] = lightAfter;
        }
    }
}

template <class Visit>
void BoundaryLineScorer::VisitStretches(int acrossAtFrom, int acrossAtTo, const Visit& visit) const {
    const int rise = std::abs(acrossAtTo - acrossAtFrom), direction = acrossAtTo < acrossAtFrom ? -1 : 1;
    int from = 0;
    if (rise > 0) {
        // A stretch ends where the line is half a pixel farther, at the rounded up (k + 1/2) length / (step rise).
        const int divisor = 2 * mStep * rise;
        const int samples = 2 * mLength / divisor, rest = 2 * mLength % divisor;
        // With length 10, step 1 and rise 2 the divisor is 4: the first stretch ends at 13 / 4 = 3
        // and the next one 20 / 4 = 5 later, which gives samples 0 to 2, 3 to 7 and 8 to 10. The
        // remainders are carried along in whole numbers, so no rounding error builds up.
        int end = (mLength + divisor - 1) / divisor, endRest = (mLength + divisor - 1) % divisor;
        for (int k = 0; k < rise && from < mSampleCount; ++k) {
            const int to = std::min(end, mSampleCount);
            visit(acrossAtFrom + k * direction, from, to);
            from = to;
            end += samples;
            endRest += rest;
            if (endRest >= divisor) {
                endRest -= divisor;
                ++end;
            }
        }
    }
    if (from < mSampleCount) visit(acrossAtTo, from, mSampleCount);
}

int64_t BoundaryLineScorer::Score(int acrossAtFrom, int acrossAtTo, bool lightAtLargerCoordinate,
                                  bool isLenient) const {
    if (mSampleCount == 0) return std::numeric_limits<int>::min();
    int64_t contrast = 0;
    if (mContrast == Contrast::kSummed) {
        VisitStretches(acrossAtFrom, acrossAtTo,
                       [&](int across, int from, int to) { contrast += SumBetween(mSteps, across, from, to); });
        // All lines of this scorer are divided alike, so their order holds, though sums less than
        // 5 apart can become equal.
        return contrast / kUnsureDivisor;
    }

    const int middle = (mLength + 2 * mStep - 1) / (2 * mStep);  // first sample of the second half
    int darkSideLight[2] = {}, lightSideLight[2] = {};           // samples of each half that are light on that side
    const Sums& darkSideSums = lightAtLargerCoordinate ? mLightBefore : mLightAfter;
    const Sums& lightSideSums = lightAtLargerCoordinate ? mLightAfter : mLightBefore;
    VisitStretches(acrossAtFrom, acrossAtTo, [&](int across, int from, int to) {
        contrast += SumBetween(mSteps, across, from, to);
        // Only a stretch across the middle is really split; for the others the split falls on one
        // end and one of the two parts is empty.
        const int split = std::clamp(middle, from, to);
        darkSideLight[0] += SumBetween(darkSideSums, across, from, split);
        darkSideLight[1] += SumBetween(darkSideSums, across, split, to);
        lightSideLight[0] += SumBetween(lightSideSums, across, from, split);
        lightSideLight[1] += SumBetween(lightSideSums, across, split, to);
    });
    // Of 200 samples, fewer than 40 may be light on the dark side, or fewer than 140 when lenient,
    // which leaves room for a side of alternating modules.
    const int mostDarkSide = isLenient ? 7 : 2, mostDarkDifference = isLenient ? 3 : 1;  // tenths of the samples
    const int lightSide = lightSideLight[0] + lightSideLight[1], darkSide = darkSideLight[0] + darkSideLight[1];
    const bool partsDarkFromLight =
        std::abs(lightSideLight[0] - lightSideLight[1]) * 10 < mSampleCount && lightSide * 10 > 7 * mSampleCount &&
        darkSide * 10 < mostDarkSide * mSampleCount &&
        std::abs(darkSideLight[0] - darkSideLight[1]) * 10 < mostDarkDifference * mSampleCount;
    // With 90 of 100 samples light and a contrast of 5000 the line scores 4500 if it parts dark
    // from light and 1000 if not. The sign of the contrast is kept in both cases.
    return partsDarkFromLight ? lightSide * contrast / mSampleCount : contrast / kUnsureDivisor;
}

}  // namespace orvane::lvx
