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
    struct Sums {
        int contrast = 0;
        int lightBefore = 0, lightAfter = 0;  // samples; outside the image counts as light
    };
    void SumInside(const OVMatrix& image, const BoundaryStrip& strip, int reach);
    void AddSample(Sums& sums, const OVMatrix& image, const BoundaryAxes& axes, int along, int across, int width) const;
    Sums SumBetween(int across, int from, int to) const;

    int mLength;
    int mStep;
    int mSampleCount;
    int mAcrossFrom;
    int mThreshold;
    Contrast mContrast;
    std::vector<Sums> mSums;  // a row for each across value, one entry longer than the samples
};

}  // namespace orvane::lvx
