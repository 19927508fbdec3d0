/*
 * Rates candidate lines as borders between dark and light. The constructor measures the image once
 * for all places in the given range, and Score then walks through that table alone, so rating many
 * lines costs no further image access. The table has a row for each across position and a column
 * for each sample along, and a line's two ends must lie within the across range given to the
 * constructor.
 */
#include "deblur/boundary_line_scorer.h"

#include <algorithm>
#include <cstdlib>
#include <limits>

#include "platform/base/mathutils.h"

namespace orvane::lvx {
namespace {

constexpr int kMostSamples = 512;  // roughly; longer lines are sampled in steps

}  // namespace

// Members are initialised in the order the class declares them, so mLength and mStep have to come
// before those that read them. A length of 1300 gives a step of 3 and 434 samples.
BoundaryLineScorer::BoundaryLineScorer(const OVMatrix& image, const BoundaryAxes& axes, int alongFrom, int alongTo,
                                       int acrossFrom, int acrossTo, int threshold, Contrast contrast, int width)
    : mLength(alongTo - alongFrom),
      mStep(std::max(MathUtils::round(float(mLength) / kMostSamples), 1)),
      mSampleCount(mLength < 1 ? 0 : mLength / mStep + 1),
      mAcrossFrom(acrossFrom),
      mThreshold(threshold),
      mContrast(contrast) {
    mSamples.resize(size_t(mSampleCount) * size_t(std::max(acrossTo - acrossFrom + 1, 0)));
    Sample* sample = mSamples.data();
    for (int across = acrossFrom; across <= acrossTo; ++across) {
        for (int i = 0; i < mSampleCount; ++i) *sample++ = Measure(image, axes, alongFrom + i * mStep, across, width);
    }
}

BoundaryLineScorer::Sample BoundaryLineScorer::Measure(const OVMatrix& image, const BoundaryAxes& axes, int along,
                                                       int across, int width) const {
    const auto levelAt = [&](int place, int& level) {
        const OVPoint_<int> point = axes.PointAt(along, place);
        if (!image.isValidPoint(point)) return false;
        level += image.ptr(point.y)[point.x];
        return true;
    };
    Sample sample;
    int before = 0, after = 0;
    const bool hasBefore = levelAt(across - 1, before), hasAfter = levelAt(across + 1, after);
    if (hasBefore) sample.isBeforeLight = before > mThreshold;
    if (hasAfter) sample.isAfterLight = after > mThreshold;
    if (!hasBefore || !hasAfter) return sample;
    for (int k = 2; mContrast == Contrast::kSummed && k <= width; ++k) {
        levelAt(across - k, before);
        levelAt(across + k, after);
    }
    // For levels up to 255 the sum fits into 16 bits as long as width is at most 128.
    sample.contrast = int16_t(after - before);
    return sample;
}

int64_t BoundaryLineScorer::Score(int acrossAtFrom, int acrossAtTo, bool lightAtLargerCoordinate,
                                  bool isLenient) const {
    if (mSampleCount == 0) return std::numeric_limits<int>::min();
    int64_t contrast = 0;
    int darkSideLight[2] = {}, lightSideLight[2] = {};  // samples of each half that are light on that side
    const int rise = acrossAtTo - acrossAtFrom, direction = rise < 0 ? -1 : 1;
    int64_t error = 0;
    const Sample* sample = mSamples.data() + size_t(acrossAtFrom - mAcrossFrom) * size_t(mSampleCount);
    for (int i = 0; i < mSampleCount; ++i, ++sample) {
        contrast += sample->contrast;
        const int half = 2 * i * mStep < mLength ? 0 : 1;
        darkSideLight[half] += lightAtLargerCoordinate ? sample->isBeforeLight : sample->isAfterLight;
        lightSideLight[half] += lightAtLargerCoordinate ? sample->isAfterLight : sample->isBeforeLight;
        error += 2LL * mStep * std::abs(rise);
        // With a length of 100, a step of 1 and a rise of 10, error grows by 20 a sample, and the
        // line moves to the next row after 5, 15 and so on up to 95 samples. After the last sample
        // a move could lead out of the table.
        if (error >= mLength && i + 1 < mSampleCount) {
            sample += direction * mSampleCount;
            error -= 2LL * mLength;
        }
    }
    constexpr int kUnsureDivisor = 5;  // a line that doesn't part dark from light all along counts less
    if (mContrast == Contrast::kSummed) return contrast / kUnsureDivisor;

    const int mostDarkSide = isLenient ? 7 : 2, mostDarkDifference = isLenient ? 3 : 1;  // tenths of the samples
    const int lightSide = lightSideLight[0] + lightSideLight[1], darkSide = darkSideLight[0] + darkSideLight[1];
    // Of 100 samples more than 70 must be light on the light side and fewer than 20 on the dark
    // one, or 70 when lenient. The halves may differ by less than 10, on the dark side by less
    // than 30 when lenient.
    const bool partsDarkFromLight =
        std::abs(lightSideLight[0] - lightSideLight[1]) * 10 < mSampleCount && lightSide * 10 > 7 * mSampleCount &&
        darkSide * 10 < mostDarkSide * mSampleCount &&
        std::abs(darkSideLight[0] - darkSideLight[1]) * 10 < mostDarkDifference * mSampleCount;
    // The sign stays that of after minus before, whichever side is to be light. With 90 of 100
    // samples light, a sum of 5000 scores 4500; a line that fails the test gets 1000.
    return partsDarkFromLight ? lightSide * contrast / mSampleCount : contrast / kUnsureDivisor;
}

}  // namespace orvane::lvx
