#pragma once

#include <optional>
#include <vector>

#include "dpm/standardizer_helpers.h"
#include "platform/base/ovlinesegment.h"
#include "platform/imaging/ov_matrix.h"

// Turns what was measured around dots into borders between modules. Axis 0 means columns, borders of constant x, axis 1
// rows; lines run from one side of the code to the other and may be tilted.
namespace orvane::lvx {

using GridLines = std::vector<OV_LineSegmentEnhanced>;

// A line through the empty places around each of the positions.
GridLines FitGapLines(const OVMatrix& image, const std::vector<int>& positions,
                      const std::vector<OVPoint_<int>>& gapPoints, int axis, const PointsExtent& code, float pitch);

// Adds missing lines between the given ones and, on demand, up to the borders of the code. False when the lines don't
// belong to a grid of that pitch.
bool CompleteGapLines(const OVMatrix& image, GridLines& lines, int axis, const PointsExtent& code, float pitch,
                      bool extends);

float MedianLineSpacing(const GridLines& lines);  // of two lines or more

// Borders around rows of dots; none for fewer than four.
std::vector<int> CentresToBoundaries(const std::vector<int>& centres);

// Adds rows of dots in wide gaps and up to the borders of the code, where the grey picture shows them.
void CompleteBoundaryPositions(const OVMatrix& grey, std::vector<int>& positions, int axis, const PointsExtent& code,
                               float pitch);

// The dots of the border with alternating modules, and positions moved onto and between them.
class TimingDots {
public:
    // The border lies at the low or at the high side of the code. Pitches: columns, rows.
    TimingDots(const OVMatrix& binary, const PointsExtent& code, bool atHighSide, const std::array<float, 2>& pitches)
        : mBinary(binary), mCode(code), mAtHighSide(atHighSide), mPitches(pitches) {}
    void Snap(std::vector<int>& positions, int axis);

private:
    void Find(int axis);
    std::optional<OVPoint_<int>> Centre(OVPoint_<int> point, int axis) const;

    const OVMatrix& mBinary;
    const PointsExtent mCode;
    const bool mAtHighSide;
    const std::array<float, 2> mPitches;
    std::vector<OVPoint_<int>> mDots;
};

}  // namespace orvane::lvx
