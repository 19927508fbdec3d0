#pragma once

#include <cstdint>
#include <vector>

#include "platform/base/ovlinesegment.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

// The two axes of a boundary line: it runs along one and is moved across the other.
struct BoundaryAxes {
    explicit BoundaryAxes(const OV_LineSegmentEnhanced& line) : along(line.GetLineDirectionStatus() == 0 ? 0 : 1) {}
    int Across() const { return 1 - along; }
    int ExtentAlong(const OVMatrix& image) const { return along == 0 ? image.GetCols() : image.GetRows(); }
    int ExtentAcross(const OVMatrix& image) const { return along == 0 ? image.GetRows() : image.GetCols(); }
    OVPoint_<int> PointAt(int alongValue, int acrossValue) const {
        return along == 0 ? OVPoint_<int>(alongValue, acrossValue) : OVPoint_<int>(acrossValue, alongValue);
    }

    int along;  // 0 = x
};

// Where lines are moved: each runs the whole way along and stays within the rows or columns across.
struct BoundaryStrip {
    BoundaryAxes axes;
    int alongFrom, alongTo;
    int acrossFrom, acrossTo;
};

// Grey steps across many lines that share both ends' places along the code's side. The image is looked at once, in a
// strip that holds all of these lines.
class BoundaryLineScorer {
public:
    enum class Contrast {
        kSummed,   // of several pixels on both sides
        kOnePixel  // and the line is judged by how much of it lies between dark and light
    };
    BoundaryLineScorer(const OVMatrix& image, const BoundaryStrip& strip, int threshold, Contrast contrast, int width);

    // The further from 0 the better; above 0 when the light side has the larger coordinate.
    int64_t Score(int acrossAtFrom, int acrossAtTo, bool lightAtLargerCoordinate, bool isLenient) const;

private:
    // Of all samples of a row up to a place, so that a stretch of a line costs two look-ups.
    using Sums = std::vector<int>;

    template <class ValueOf>
    void SumInside(Sums& sums, const OVMatrix& image, const BoundaryStrip& strip, const ValueOf& valueOf) const;
    void SumContrastInside(const OVMatrix& image, const BoundaryStrip& strip, int reach);
    void SumAtBorder(const OVMatrix& image, const BoundaryStrip& strip, int width);
    // Calls visit(across, from, to) for each stretch of samples that a line spends on one across value.
    template <class Visit>
    void VisitStretches(int acrossAtFrom, int acrossAtTo, const Visit& visit) const;
    size_t IndexOf(int across, int sample) const {
        return size_t(across - mAcrossFrom) * mAcrossStride + size_t(sample) * mSampleStride;
    }
    int SumBetween(const Sums& sums, int across, int from, int to) const {
        return sums[IndexOf(across, to)] - sums[IndexOf(across, from)];
    }

    int mLength;
    int mStep;
    int mSampleCount;
    int mAcrossFrom;
    int mThreshold;
    Contrast mContrast;
    size_t mAcrossStride, mSampleStride;  // as the pixels lie in the image
    Sums mSteps;
    Sums mLightBefore, mLightAfter;  // samples; outside the image counts as light; for one pixel's contrast only
};

}  // namespace orvane::lvx
