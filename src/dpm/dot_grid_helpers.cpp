/*
 * Does the geometry for the dot grid, in two separate paths. Where gaps were probed, FitGapLines
 * lays straight lines through the gap points and CompleteGapLines adds missing ones between and
 * outside them. Where only dots' centres are known, TimingDots pulls positions onto the
 * alternating border, CompleteBoundaryPositions adds missing rows from the grey image, and
 * CentresToBoundaries turns centres into borders. Lists are expected in ascending order, and added
 * lines are appended unsorted, so callers sort them afterwards.
 */
#include "dpm/dot_grid_helpers.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "dpm/dpm_records.h"
#include "dpm/mark_statistics.h"
#include "dpm/profile_measures.h"
#include "platform/base/mathutils.h"
#include "platform/base/ovlinesegmentalgorithm.h"
#include "platform/imaging/ink.h"
#include "platform/imaging/probe_line.h"

namespace orvane::lvx {
namespace {

int SizeOf(const OVMatrix& image, int axis) { return axis == 0 ? image.GetCols() : image.GetRows(); }

int Round(double value) { return MathUtils::round(static_cast<float>(value)); }

// Drops the farthest points until all lie near the line. False when too little is left.
bool FitWithoutOutliers(std::vector<OVPoint_<int>> points, int width, int height, OV_LineSegmentEnhanced& line) {
    constexpr float kNear = 1;  // pixels
    if (points.size() < 2) return false;
    // Fits anew after each dropped point, since an outlier also pulls the line towards itself.
    // Each round removes one point and two are enough to stop, so the loop ends.
    for (;;) {
        OVLineSegmentAlgorithm::FitLine(line, points, width, height);
        if (line.GetPixelLength() < 2) return false;
        float sum = 0, greatest = -1;
        size_t farthest = 0;
        for (size_t i = 0; i < points.size(); ++i) {
            const float distance = std::abs(line.CalcDistanceToPoint(points[i]));
            sum += distance;
            if (distance <= greatest) continue;
            greatest = distance;
            farthest = i;
        }
        // The farthest point stays if it is near or not far beyond the average. Distances 0, 0, 0,
        // 0 and 5 have a mean of 1, so 5 goes; with 2, 2 and 3 all stay.
        if (greatest <= kNear || greatest <= 2 * sum / points.size() || points.size() <= 2) return true;
        points.erase(points.begin() + farthest);
    }
}

// Where a line crosses the axis at its start and at its end.
struct LineEnds {
    // Kept unrounded so that repeated steps by a fractional pitch don't add up rounding errors.
    double start, end;
    LineEnds(const OV_LineSegment& line, int axis) : start(line.GetStartPoint()[axis]), end(line.GetEndPoint()[axis]) {}
};

// Adds lines outward from an outermost one.
bool ExtendLines(const OVMatrix& image, GridLines& lines, const OV_LineSegment& outermost, int axis,
                 const PointsExtent& code, float pitch, bool toHigh) {
    LineEnds at(outermost, axis);
    const double nearest = toHigh ? std::max(at.start, at.end) : std::min(at.start, at.end);
    // An outermost line already outside the image fails the whole completion.
    if (nearest < 0 || nearest > SizeOf(image, axis) - 1) return false;
    const int border = toHigh ? code.High(axis) : code.Low(axis);
    // The line already serves as the code's border, so nothing is added.
    if (std::abs(nearest - border) <= 0.6 * pitch) return true;
    const double step = toHigh ? pitch : -pitch;
    // A line may lie up to a third of a pitch outside the code, as the code's box is only roughly
    // known.
    const auto isWithin = [&](double position) {
        return toHigh ? position < border + pitch / 3 : position > border - pitch / 3;
    };
    // From 20 down to a border at 0 with pitch 6, lines are added at 14, 8 and 2; -4 lies beyond
    // the tolerance of 2. Both ends move alike, which keeps the slant of the outermost line.
    for (at.start += step, at.end += step; isWithin(at.start); at.start += step, at.end += step) {
        lines.push_back(LineAcross(axis, Round(at.start), Round(at.end), code));
    }
    return true;
}

bool FillGap(GridLines& lines, const OV_LineSegmentEnhanced& lower, const OV_LineSegmentEnhanced& higher, int axis,
             const PointsExtent& code, float pitch) {
    constexpr int kMostPitches = 145;
    const double distance = (lower.GetStartPoint().DistanceTo(higher.GetStartPoint()) +
                             lower.GetEndPoint().DistanceTo(higher.GetEndPoint())) /
                            2;
    // A distance of 31 at a pitch of 10 makes 3 pitches, hence two new lines. Less than one means
    // that the lines nearly coincide.
    const int pitches = Round(distance / pitch);
    if (pitches < 1 || pitches > kMostPitches) return false;
    const LineEnds from(lower, axis), to(higher, axis);
    const int startStep = Round((to.start - from.start) / pitches), endStep = Round((to.end - from.end) / pitches);
    // Also refuses lines that cross or come in the wrong order, as a step is then zero or negative
    // at one end.
    if (startStep < 1 || endStep < 1) return false;
    // The steps are whole pixels, so their rounding adds up; the second condition stops before a
    // new line comes too close to the higher one.
    for (int i = 1; i < pitches && from.start + i * startStep < to.start - pitch / 3; ++i) {
        lines.push_back(LineAcross(axis, Round(from.start + i * startStep), Round(from.end + i * endStep), code));
    }
    return true;
}

// Mean difference of the pixels on both sides of a line; -1 outside the image.
float MeanCrossGradient(const OVMatrix& grey, int position, int axis, const PointsExtent& code) {
    const int last = SizeOf(grey, axis) - 1;
    if (position < 0 || position > last) return -1;
    // At the image's edge the line's own pixel stands in for the missing neighbour.
    const int before = std::max(position - 1, 0), after = std::min(position + 1, last);
    const int first = std::max(0, code.Low(1 - axis)), end = std::min(code.High(1 - axis), SizeOf(grey, 1 - axis) - 1);
    float sum = 0;
    for (int i = first; i < end; ++i) {
        const int difference =
            axis == 0 ? grey.ptr(i)[before] - grey.ptr(i)[after] : grey.ptr(before)[i] - grey.ptr(after)[i];
        sum += static_cast<float>(std::abs(difference));
    }
    return end > first ? sum / (end - first) : -1;
}

}  // namespace

// Lines come in the order of the positions. A position whose points don't make a line is skipped,
// and the hole is left to CompleteGapLines.
GridLines FitGapLines(const OVMatrix& image, const std::vector<int>& positions,
                      const std::vector<OVPoint_<int>>& gapPoints, int axis, const PointsExtent& code, float pitch) {
    // Columns are fitted with both coordinates exchanged, as rows.
    const int width = SizeOf(image, 1 - axis) - 1, height = SizeOf(image, axis) - 1;
    GridLines lines;
    for (int position : positions) {
        // Both limits are exclusive: at position 50 and pitch 10 they are 46 and 53, so points
        // from 47 to 52 belong to the line.
        const int low = MathUtils::truncate(position - pitch / 3), high = MathUtils::truncate(position + pitch / 3);
        std::vector<OVPoint_<int>> near;
        for (const OVPoint_<int>& p : gapPoints) {
            // The coordinate along the line comes first and the one across it second, so even an
            // upright column can be expressed as y over x.
            if (p[axis] > low && p[axis] < high) near.emplace_back(p[1 - axis], p[axis]);
        }
        OV_LineSegmentEnhanced line;
        if (!FitWithoutOutliers(std::move(near), width, height, line)) continue;
        bool exists = false;
        // Read at the code's two borders, so that every line spans the whole code however few
        // points it came from.
        const float start = line.CalcY(code.Low(1 - axis), &exists), end = line.CalcY(code.High(1 - axis));
        if (exists) lines.push_back(LineAcross(axis, MathUtils::round(start), MathUtils::round(end), code));
    }
    return lines;
}

bool CompleteGapLines(const OVMatrix& image, GridLines& lines, int axis, const PointsExtent& code, float pitch,
                      bool extends) {
    // The neighbours are read from a copy, because the calls below append to lines, which may move
    // its elements and would mix new ones in.
    const GridLines given = lines;
    // Written as a negation so that a pitch that isn't a number is refused too.
    if (given.empty() || !(pitch >= 1)) return false;
    // The given lines must ascend: the first is extended to the low border, the last to the high
    // one. After a failure lines may already hold some additions.
    if (extends && (!ExtendLines(image, lines, given.front(), axis, code, pitch, false) ||
                    !ExtendLines(image, lines, given.back(), axis, code, pitch, true))) {
        return false;
    }
    for (size_t i = 1; i < given.size(); ++i) {
        if (!FillGap(lines, given[i - 1], given[i], axis, code, pitch)) return false;
    }
    return true;
}

float MedianLineSpacing(const GridLines& lines) {
    std::vector<float> spacings;
    for (size_t i = 1; i < lines.size(); ++i) {
        spacings.push_back(static_cast<float>((lines[i - 1].GetStartPoint().DistanceTo(lines[i].GetStartPoint()) +
                                               lines[i - 1].GetEndPoint().DistanceTo(lines[i].GetEndPoint())) *
                                              0.5));
    }
    // Fewer than two lines have no spacing, and the caller must expect 0.
    if (spacings.empty()) return 0;
    // With an even number this is the higher of the two middle values.
    const auto middle = spacings.begin() + spacings.size() / 2;
    std::nth_element(spacings.begin(), middle, spacings.end());
    return *middle;
}

std::vector<int> CentresToBoundaries(const std::vector<int>& centres) {
    std::vector<int> spacings;
    for (size_t i = 1; i < centres.size(); ++i) spacings.push_back(centres[i] - centres[i - 1]);
    // The smallest and the largest spacing are dropped below, so at least three are needed, that
    // is four centres.
    if (spacings.size() < 3) return {};
    std::sort(spacings.begin(), spacings.end());
    const float half = CalcLeadingPartMean(std::vector<int>(spacings.begin() + 1, spacings.end() - 1)) / 2;
    std::vector<int> borders = {MathUtils::round(centres.front() - half)};
    // Borders lie midway between centres, and half a typical spacing outside at both ends. Centres
    // 10, 20, 31 and 41 with a half of 5 give 5, 15, 25, 36 and 46, one more than there are
    // centres.
    for (size_t i = 1; i < centres.size(); ++i) borders.push_back((centres[i - 1] + centres[i]) / 2);
    borders.push_back(MathUtils::round(centres.back() + half));
    return borders;
}

void CompleteBoundaryPositions(const OVMatrix& grey, std::vector<int>& positions, int axis, const PointsExtent& code,
                               float pitch) {
    // A pitch below 1 could keep the loops below from advancing.
    if (positions.empty() || !(pitch >= 1)) return;
    const int radius = MathUtils::truncate(0.25 * pitch), low = code.Low(axis), high = code.High(axis);
    const auto contrastAt = [&](int position) {
        return MeasureScanLineContrast(grey, axis, position, code.Low(1 - axis), code.High(1 - axis)).twoClass;
    };
    // Returns the position with the strongest contrast between its two classes of grey. The end
    // offset is exclusive, and among equals the lowest position wins.
    const auto findRow = [&](int position, int firstOffset, int endOffset) {
        int best = position;
        float most = -1;
        for (int offset = firstOffset; offset < endOffset; ++offset) {
            const float contrast = contrastAt(position + offset);
            if (contrast <= most) continue;
            most = contrast;
            best = position + offset;
        }
        return best;
    };
    const int first = positions.front(), last = positions.back();
    // Works outward from the first position, each found row being the start for the next, so a
    // pitch that is slightly off doesn't add up.
    if (std::abs(first - low) > 0.6 * pitch) {
        for (int at = MathUtils::truncate(first - pitch); at > low;) {
            // Too close to the code's border to search without leaving the code, so the expected
            // position is taken as it is.
            at = at - radius <= low ? at : findRow(at, -radius, radius + 1);
            positions.push_back(at);
            at = MathUtils::truncate(at - pitch);
        }
    }
    if (std::abs(last - high) > 0.6 * pitch) {
        for (int at = MathUtils::truncate(last + pitch); at < high;) {
            // The exclusive end keeps the row below the high border.
            at = findRow(at, -radius, std::min(radius, high - at));
            positions.push_back(at);
            at = MathUtils::truncate(at + pitch);
        }
    }
    // Needed here already, as the pass below compares neighbours.
    std::sort(positions.begin(), positions.end());

    // A copy again, since positions grows inside the loop.
    const std::vector<int> present = positions;
    for (size_t i = 1; i < present.size(); ++i) {
        const int end = present[i];
        // Less than one and a half pitches leaves no room for another row.
        if (end - present[i - 1] < 1.5 * pitch) continue;
        // Between 20 and 50 at pitch 10 the search starts at 30. If 31 fits best, the next one
        // starts at 41, and after a best of 40 the loop ends at 50.
        for (int at = MathUtils::truncate(present[i - 1] + pitch); at < end && end - at >= pitch / 3;) {
            int best = at;
            float least = -1;
            for (int offset = -radius; offset < std::min(radius, end - at); ++offset) {
                // Looks for the smallest difference between both sides: through the middle of the
                // dots the neighbours are alike, at their edges they differ most.
                const float gradient = MeanCrossGradient(grey, at + offset, axis, code);
                // While least is negative, the candidate is taken whatever its value.
                if (least >= 0 && gradient >= least) continue;
                least = gradient;
                best = at + offset;
            }
            // A row that drifted close to the next known one would be a duplicate.
            if (std::abs(best - end) > pitch / 3) positions.push_back(best);
            at = MathUtils::truncate(best + pitch);
        }
    }
    std::sort(positions.begin(), positions.end());
}

namespace {

// How far ink reaches from a pixel, in one direction.
int CountInk(const OVMatrix& binary, OVPoint_<int> point, int axis, int direction) {
    // The starting pixel isn't counted, nor is its colour tested. The image's limits are checked
    // before each read.
    int count = 0;
    for (point[axis] += direction; binary.isValidPoint(point) && binary.ptr(point.y)[point.x] == kInk; ++count) {
        point[axis] += direction;
    }
    return count;
}

int MeasureWhiteRun(const OVMatrix& binary, const OVPoint_<int>& point, int axis) {
    // The added 1 is the point itself, so the result is at least 1 even on the background.
    return CountInk(binary, point, axis, -1) + CountInk(binary, point, axis, 1) + 1;
}

}  // namespace

// The middle of the dot around a point, if it isn't longer than a dot either way.
std::optional<OVPoint_<int>> TimingDots::Centre(OVPoint_<int> point, int axis) const {
    constexpr float kLongest = 1.6f;  // pitches
    // Goes across the border first, then along it, so the second measurement passes through the
    // middle already found.
    for (int walk : {1 - axis, axis}) {
        const int before = CountInk(mBinary, point, walk, -1), after = CountInk(mBinary, point, walk, 1);
        // A longer run means that dots have merged, and their common middle would be the centre of
        // none.
        if (1 + before + after > kLongest * mPitches[1 - walk]) return {};
        // Moves by half the difference: 2 pixels before and 5 after shift the point by 1.
        point[walk] += (after - before) / 2;
    }
    return point;
}

void TimingDots::Find(int axis) {
    const int across = 1 - axis;  // the lines lie at positions of the other axis
    // Tries lines from the code's edge inward, over about half a module.
    const int lineCount = MathUtils::round((axis == 0 ? 0.6f : 0.5f) * mPitches[1]);
    // At a pitch of 10, runs of 6 to 12 pixels count as single dots.
    const int shortest = MathUtils::truncate(0.5 * mPitches[1]), longest = MathUtils::truncate(1.3 * mPitches[1]);
    OV_BinaryImageProbeLine::SegmentVec best;
    int most = 0;
    for (int i = 0; i < lineCount; ++i) {
        const int position = mAtHighSide ? mCode.High(across) - i : mCode.Low(across) + i;
        const OV_LineSegmentEnhanced line = LineAcross(across, position, mCode);
        OV_BinaryImageProbeLine::ParameterObject settings(&mBinary, line);
        settings.specks = 3;
        // With ink as the first colour, the runs at even indices are the dots; the loop over best
        // relies on it.
        settings.firstColour = kInk;
        settings.completesFirstRun = true;
        const OV_BinaryImageProbeLine probe(settings, 0);
        const auto& runs = probe.GetSegmentInfoVector();
        const int count = static_cast<int>(std::count_if(runs.begin(), runs.end(), [=](const SegmentInfo& run) {
            return run.length > shortest && run.length < longest;
        }));
        // Of equal counts the line nearest to the edge stays. If no line has a fitting run, mDots
        // stays empty and the next Snap searches again.
        if (count <= most) continue;
        most = count;
        best = runs;
    }
    for (size_t i = 0; i < best.size(); i += 2) {
        const auto dot = Centre({(best[i].startX + best[i].endX) / 2, (best[i].startY + best[i].endY) / 2}, axis);
        if (!dot || MeasureWhiteRun(mBinary, *dot, 0) < 0.5 * mPitches[1]) continue;
        if (axis == 1 && MeasureWhiteRun(mBinary, *dot, 1) < 0.5 * mPitches[0]) continue;
        // Two runs may lead to the same dot once they are centred, so one within half a pitch of
        // the last kept is left out.
        if (mDots.empty() || mDots.back().DistanceTo(*dot) >= 0.5 * mPitches[across]) mDots.push_back(*dot);
    }
}

void TimingDots::Snap(std::vector<int>& positions, int axis) {
    constexpr int kNear = 3, kBeforeAll = -100;
    // The search runs once; later calls use the same dots, whichever axis they pass.
    if (mDots.empty()) Find(axis);
    const float pitch = mPitches[1 - axis];
    const int half = MathUtils::truncate(0.5 * pitch);
    // Up to 3 pixels is near enough to leave alone, and half a pitch or more is too far to be the
    // same module. At a pitch of 20, shifts of 4 to 9 are made.
    const auto isStep = [half](int distance) { return distance > kNear && distance < half; };
    for (size_t i = 0; i < positions.size();) {
        int& position = positions[i];
        const auto next =
            std::find_if(mDots.begin(), mDots.end(), [&](const OVPoint_<int>& dot) { return dot[axis] > position; });
        // Positions ascend, so the remaining ones lie beyond the last dot as well and stay as they
        // are.
        if (next == mDots.end()) return;
        const int after = (*next)[axis];
        const int before = next == mDots.begin() ? kBeforeAll : (*std::prev(next))[axis];
        // Dots of the alternating border are two modules apart, so the midpoint is the centre of
        // the empty module between them. Dots at 30 and 50 pull a position of 35 at pitch 20
        // neither way, as 30 and 40 are equally near, but 36 goes to 40.
        const int middle = next == mDots.begin() ? MathUtils::truncate(after - pitch) : (before + after) / 2;
        const int toBefore = position - before, toMiddle = std::abs(middle - position), toAfter = after - position;
        if (toBefore < toMiddle && toBefore < toAfter) {
            if (isStep(toBefore)) position = before;
        } else if (toMiddle < toBefore && toMiddle < toAfter) {
            if (isStep(toMiddle)) position = middle;
        } else if (toMiddle < toBefore && toAfter < toMiddle) {
            if (isStep(toAfter)) position = after;
        }
        // Two positions pulled to the same place become one. The index stays, because the next
        // position has moved up into it.
        if (i > 0 && std::abs(position - positions[i - 1]) < half) {
            positions.erase(positions.begin() + i);
        } else {
            ++i;
        }
    }
}

}  // namespace orvane::lvx
