/*
 * Measures how far the lines of modules tilt towards the four sides of a symbol. Rows are measured
 * in the image as it is, slanting lines in copies turned by 60 degrees either way, where they run
 * nearly level. For a band above and one below the bull's-eye, EdgeProfiles adds up brightness
 * changes along lines of eleven slopes, and ChooseSlope takes one that shows most edges more
 * strongly. A band that is too thin or can't be drawn counts as level.
 */
#include "matrix/maxicode/maxicode_tilts.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <cstdlib>
#include <numeric>
#include <vector>

#include "platform/base/mathutils.h"
#include "platform/base/ovlinesegment.h"
#include "platform/imaging/ov_transform.h"

namespace orvane::lvx {
namespace {

// Slopes run from -5 to 5 and are stored at kLargestSlope + slope, so index 5 is level.
constexpr int kLargestSlope = 5, kSlopes = 2 * kLargestSlope + 1;
constexpr int kPeaks = 5;

// Columns, up to `end`, at which a line has risen by so many rows.
struct LevelStretch {
    int end, rise;
};
using SlopeSteps = std::array<std::vector<LevelStretch>, kSlopes>;

SlopeSteps BuildSlopeSteps(int width) {
    // Close to the tangents of 0 to 5 degrees, so one step is about one degree.
    constexpr int kRise[kLargestSlope + 1] = {0, 17, 35, 52, 70, 87};  // thousandths
    SlopeSteps steps;
    steps[kLargestSlope] = {{width, 0}};
    for (int64_t slope = 1, segments = 1; slope <= kLargestSlope; ++slope) {
        // The odd count leaves a level stretch in the middle. 600 columns at slope 1 give 2 * 5 +
        // 1 = 11 stretches with rises from 5 down to -5, and an empty one at the end. In narrow
        // images, where the division yields 0, two stretches more than before keep the slopes
        // distinct.
        segments = std::max(segments + 2, 2 * (int64_t{width} * kRise[slope] / 2000) + 1);
        std::vector<LevelStretch>&up = steps[kLargestSlope + slope], &down = steps[kLargestSlope - slope];
        for (int64_t passed = 0; passed <= segments; ++passed) {
            const int end = static_cast<int>(passed < segments ? (passed + 1) * width / segments + 1 : width);
            const int rise = static_cast<int>(segments / 2 - passed);
            up.push_back({std::min(end, width), rise});
            down.push_back({std::min(end, width), -rise});
        }
    }
    return steps;
}

struct Band {
    int firstRow, rows;
};
Band MakeBand(bool isAbove, int imageRows, int centreY, double pitch, int reachAbove, int reachBelow) {
    constexpr int kClear = 9;  // modules from the bull's-eye
    if (isAbove) {
        // The upper reach counts from the bull's-eye, the lower one from the start of its band, so
        // 17 and 8 both make bands eight modules high. With the bull's-eye at 200 and pitch 10
        // they start at rows 30 and 290. Near the top of the image the number of rows can turn
        // negative.
        const int first = std::max(0, MathUtils::truncate(centreY - reachAbove * pitch));
        return {first, std::min(imageRows - first, MathUtils::truncate(centreY - kClear * pitch - first))};
    }
    const int first = std::clamp(MathUtils::truncate(centreY + kClear * pitch), 0, imageRows - 1);
    return {first, std::min(imageRows - first - 1, MathUtils::truncate(reachBelow * pitch))};
}

// The pixels strictly between the limits of a row belong to the image before it was turned.
struct RowSpan {
    int left, right;
};

std::vector<RowSpan> ComputeRotatedRowSpans(const Band& band, const OVQuadPoints& corners, int sense) {
    const OV_LineSegmentEnhanced top(corners[0], corners[1]), right(corners[1], corners[2]),
        bottom(corners[3], corners[2]), left(corners[0], corners[3]);
    const bool isCounterClockwise = sense > 0;
    // Rows where the leftmost and rightmost corners lie and the outline passes to another side of
    // the image. Turned counter-clockwise these are the old upper left and lower right corners,
    // turned clockwise the lower left and upper right.
    const int leftBend = corners[isCounterClockwise ? 0 : 3].y, rightBend = corners[isCounterClockwise ? 2 : 1].y;
    const auto [upperLeft, lowerLeft] = isCounterClockwise ? std::pair(&top, &left) : std::pair(&left, &bottom);
    const auto [upperRight, lowerRight] = isCounterClockwise ? std::pair(&right, &bottom) : std::pair(&top, &right);
    std::vector<RowSpan> spans(std::max(band.rows, 0));
    int y = band.firstRow;
    for (RowSpan& span : spans) {
        span.left = MathUtils::truncate((y < leftBend ? upperLeft : lowerLeft)->CalcX(y) + 1.0);
        span.right = MathUtils::truncate((y < rightBend ? upperRight : lowerRight)->CalcX(y) - 1.0);
        ++y;
    }
    return spans;
}

using Profile = std::vector<int64_t>;
using EdgeValues = std::array<int64_t, 2 * kPeaks>;  // rising, falling

// The five strongest rows that lie apart from each other; missing ones repeat the first.
void PickPeaks(const Profile& profile, int distance, int64_t* values) {
    std::vector<int> order(profile.size());
    std::iota(order.begin(), order.end(), 0);
    std::stable_sort(order.begin(), order.end(), [&](int a, int b) { return profile[a] > profile[b]; });
    // Goes from the strongest row down. With distance 5, rows 20, 22 and 40 in falling strength
    // leave 20 and 40.
    int peaks[kPeaks] = {}, count = 0;
    for (int row : order) {
        const bool isApart =
            std::all_of(peaks, peaks + count, [&](int peak) { return std::abs(peak - row) > distance; });
        if (isApart) peaks[count++] = row;
        if (count == kPeaks) break;
    }
    for (int i = 0; i < kPeaks; ++i) values[i] = profile[peaks[i < count ? i : 0]];
}

class EdgeProfiles {
public:
    EdgeProfiles(const OVMatrix& image, const SlopeSteps& steps, const std::vector<RowSpan>& spans, const Band& band,
                 double pitch) {
        constexpr int kLeastRows = 5;
        // The values stay zero, from which ChooseSlope makes slope 0.
        if (band.rows < kLeastRows) return;
        std::array<Profile, kSlopes> rising, falling;
        for (int i = 0; i < kSlopes; ++i) {
            rising[i].assign(band.rows, 0);
            falling[i].assign(band.rows, 0);
        }
        std::vector<int> rises(image.GetCols() + 1), falls(image.GetCols() + 1);  // sums up to a column
        for (int row = 0; row < band.rows - 1; ++row) {
            const int y = band.firstRow + row;
            // Spans are looked up by image row, so they need a band that starts at row 0, as the
            // turned copies have. They keep the turned image's own border from counting as an
            // edge.
            const int begin = spans.empty() ? 0 : std::max(0, spans[y].left + 1);
            const int end = spans.empty() ? image.GetCols() : std::min(image.GetCols(), spans[y].right);
            const uint8_t *pixels = image.ptr(y), *below = image.ptr(y + 1);
            for (int x = begin; x < end; ++x) {
                // Positive where the pixel has a higher value than the one below it.
                const int change = pixels[x] - below[x];
                rises[x + 1] = (x == begin ? 0 : rises[x]) + std::max(change, 0);
                falls[x + 1] = (x == begin ? 0 : falls[x]) + std::max(-change, 0);
            }
            for (int i = 0; i < kSlopes; ++i) {
                int rise = 0, fall = 0;  // before the stretch
                for (const LevelStretch& stretch : steps[i]) {
                    // Gathers a sloping line in one bin: with rises from 5 to -5, bin 50 takes row
                    // 45 at the left end and row 55 at the right, so positive slopes descend to
                    // the right.
                    const int last = std::min(stretch.end, end), bin = row + stretch.rise;
                    if (last <= begin) continue;
                    if (bin >= 0 && bin <= band.rows - 2) {
                        rising[i][bin] += rises[last] - rise;
                        falling[i][bin] += falls[last] - fall;
                    }
                    // Moves on even when the bin was out of range, or the next stretch would count
                    // these columns again.
                    rise = rises[last];
                    fall = falls[last];
                }
            }
        }
        const int distance = static_cast<int>(pitch * 0.5);
        for (int i = 0; i < kSlopes; ++i) {
            PickPeaks(rising[i], distance, &mValues[i][0]);
            PickPeaks(falling[i], distance, &mValues[i][kPeaks]);
        }
    }

    // The steepest slopes are tried last: they have to show most of the edges better.
    int ChooseSlope() const {
        constexpr int kBetterEdges = 6;
        EdgeValues best{};
        int slope = 0;
        // Level comes first, and a candidate replaces the last accepted one only by beating at
        // least six of its ten edge values; five better ones change nothing.
        for (int candidate : {0, 1, 2, 3, 4, 5, -5, -4, -3, -2, -1}) {
            const EdgeValues& values = mValues[kLargestSlope + candidate];
            int better = 0;
            for (size_t i = 0; i < values.size(); ++i) better += values[i] > best[i];
            if (better < kBetterEdges) continue;
            best = values;
            slope = candidate;
        }
        return slope;
    }

private:
    std::array<EdgeValues, kSlopes> mValues{};
};

struct TwoSlopes {
    int above = 0, below = 0;
};

TwoSlopes MeasureRows(const OVMatrix& grey, const OVPoint_<int>& centre, double pitch) {
    // Depends on the width alone, so both bands share it.
    const SlopeSteps steps = BuildSlopeSteps(grey.GetCols());
    const auto measure = [&](bool isAbove) {
        const Band band = MakeBand(isAbove, grey.GetRows(), centre.y, pitch, 17, 8);
        return EdgeProfiles(grey, steps, {}, band, pitch).ChooseSlope();
    };
    return {measure(true), measure(false)};
}

// Only the rows to measure are drawn of the turned image.
TwoSlopes MeasureSlantingLines(const OVMatrix& grey, const OVPoint_<int>& centre, double pitch, int sense) {
    const int columns = grey.GetCols(), rows = grey.GetRows();
    const OVRef<OVMatrix> rotation = OVTransform::CalRotateTransformMat(columns, rows, 60 * sense);
    const double* m = rotation->GetMat();
    const int turnedColumns = MathUtils::round(m[0] * columns + m[1] * rows + 2 * m[2]);  // the middle stays the middle
    const int turnedRows = MathUtils::round(m[3] * columns + m[4] * rows + 2 * m[5]);
    const auto map = [m](int x, int y) {
        return OVPoint_<int>(MathUtils::truncate(m[0] * x + m[1] * y + m[2]),
                             MathUtils::truncate(m[3] * x + m[4] * y + m[5]));
    };
    const OVQuadPoints corners{map(0, 0), map(columns - 1, 0), map(columns - 1, rows - 1), map(0, rows - 1)};
    const SlopeSteps steps = BuildSlopeSteps(turnedColumns);
    const auto measure = [&](bool isAbove) {
        const Band band = MakeBand(isAbove, turnedRows, map(centre.x, centre.y).y, pitch, 23, 14);
        const OVRef<OVMatrix> toBand = OVTransform::GetIdentityMatrix();
        OVTransform::AddRotateMatToOperateMat(*toBand, *rotation);
        // The shift after the rotation makes the band's first row row 0 of the drawn image.
        OVTransform::AddShiftToOperateMat(*toBand, 0, band.firstRow);
        OVMatrix turned;
        if (!OVTransform::OVWarpPerspective(grey, turned, *toBand, turnedColumns, band.rows)) return 0;
        return EdgeProfiles(turned, steps, ComputeRotatedRowSpans(band, corners, sense), {0, band.rows}, pitch)
            .ChooseSlope();
    };
    return {measure(true), measure(false)};
}

}  // namespace

BorderTilts MeasureBorderTilts(const OVMatrix& grey, const OVPoint_<int>& centre, const OVPoint_<float>& pitch) {
    // Distance between neighbouring slanting lines, square to them. Columns 10 apart and rows 8.66
    // apart give 173.2 / 20 = 8.66, the same as the rows, as in a regular hexagonal grid.
    const double slantingPitch = 2 * pitch.x * pitch.y / std::hypot(pitch.x, 2 * pitch.y);
    const TwoSlopes rows = MeasureRows(grey, centre, pitch.y);
    const TwoSlopes turnedLeft = MeasureSlantingLines(grey, centre, slantingPitch, 1);
    const TwoSlopes turnedRight = MeasureSlantingLines(grey, centre, slantingPitch, -1);
    // Above in the copy turned right was the upper left, and below in the one turned left was the
    // lower left, so the third value belongs to the left side and the fourth to the right. The
    // integer mean drops halves: 2 and 3 give 2.
    return {rows.above, rows.below, (turnedRight.above + turnedLeft.below) / 2,
            (turnedLeft.above + turnedRight.below) / 2};
}

}  // namespace orvane::lvx
