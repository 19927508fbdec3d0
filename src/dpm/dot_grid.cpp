/*
 * Finds the grid lines of a code printed as separate dots and stores the strips between
 * neighbouring lines in the context. Fit runs the steps in a fixed order, each reading members the
 * earlier ones filled: dot size, axes to probe, pitches, then for each side gap counts, peaks and
 * lines. Where gaps can't be seen along an axis, FindBorders derives its lines from the dots'
 * centres instead. Strips are written only at the very end, so an early return leaves the
 * context's strips as they were.
 */
#include "dpm/dot_grid.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <optional>
#include <utility>

#include "dpm/dot_grid_helpers.h"
#include "platform/base/mathutils.h"
#include "platform/base/ovstatisticalindicator.h"
#include "platform/imaging/contour.h"
#include "platform/imaging/ink.h"
#include "platform/imaging/ov_blur.h"
#include "platform/imaging/probe_line.h"

namespace orvane::lvx {
namespace {

// Eight lines bound seven strips; a smaller grid is dropped.
constexpr size_t kFewestLines = 8;

// What lies on one side of the dots: above, below, to the left or to the right.
struct GapSide {
    // Indexed by the pixel row for the sides above and below, by the column for left and right. On
    // an axis that isn't probed, the first side of the pair counts dots' centres here instead of
    // gaps.
    std::vector<int> counts;               // by position
    std::vector<OVPoint_<int>> gapPoints;  // where the background begins
    std::vector<int> peaks;                // positions with many
    GridLines lines;
};

// Rows are ordered by y. Columns come out in order of x as long as their start points share one y.
void SortLines(GridLines& lines) {
    std::sort(lines.begin(), lines.end(), [](const OV_LineSegmentEnhanced& a, const OV_LineSegmentEnhanced& b) {
        const OVPoint_<int>&p = a.GetStartPoint(), &q = b.GetStartPoint();
        return std::pair(p.y, p.x) < std::pair(q.y, q.x);
    });
}

// Works on references into the context, so it mustn't outlive it. The pitches are a copy:
// correcting them here doesn't change the context.
class DotGrid {
public:
    explicit DotGrid(DPMDecodeContext& context)
        : mContext(context),
          mBinary(context.Binary()),
          mCode(context.code.boundingBox),
          mPitches{static_cast<float>(context.pitches[0][0]), static_cast<float>(context.pitches[1][0])} {}

    void Fit() {
        // From here on both pitches are at least 1, which the later divisions and steps rely on.
        if (!MeasureDots() || std::min(mPitches[0], mPitches[1]) < 1) return;
        ChooseProbedAxes();
        // Judged on the pitches as they came in. The next line must also run before
        // CorrectPitches, which reads from it at which end the alternating border lies.
        const bool isSuspect = IsPitchSuspect();
        mHasTimingAtHighSide = IsFirstBandDenser(mIsProbed[1] ? 1 : 0);
        if (isSuspect) CorrectPitches();
        ProbeGaps();
        // Runs for sides that aren't probed too, because FindBorders takes the peaks of the dots'
        // centres from them.
        for (int side = 0; side < 4; ++side) FindPeaks(side);
        for (int side = 0; side < 4; ++side) FitLines(side);
        // Set before the loop, in which ExtendToBorders may only lower it; FindBorders then uses
        // the result of all sides.
        mCommonPitch = std::min(mPitches[0], mPitches[1]);
        for (int side = 0; side < 4; ++side) {
            if (!ExtendToBorders(side)) return;
        }
        FindBorders();
        MakeStrips();
    }

private:
    // Sides 0 and 1, above and below, have positions along y; 2 and 3, left and right, along x.
    static int AxisOf(int side) { return side < 2 ? 1 : 0; }
    int Extent(int axis) const { return axis == 0 ? mBinary.GetCols() : mBinary.GetRows(); }
    float SmallerPitch() const { return std::min(mPitches[0], mPitches[1]); }
    float LargerPitch() const { return std::max(mPitches[0], mPitches[1]); }

    // Mean width and height, with dots that barely touch taken apart.
    bool MeasureDots() {
        // The sizes are measured on the eroded image and so come out a little smaller than the
        // printed dots. A dot without a contour there is left out of the mean.
        const auto thinned = OVBlur::Morphology(mBinary, OVMORPH_ERODE, OVMORPH_ELLIPSE, 2, 2);
        int count = 0;
        float width = 0, height = 0;
        for (const OVPoint_<int>& dot : mContext.code.dots) {
            OVRect_<int> blob;
            if (!OVContour::FindAndGetOneContourRect(thinned.get(), dot, blob, -1, nullptr, 3, 1, false)) continue;
            width += blob.width;
            height += blob.height;
            ++count;
        }
        if (count > 0) mDotSize = {width / count, height / count};
        return count > 0;
    }

    // Between dots that run together along an axis there are no gaps to be seen; of a long code the short side is left
    // to the dots' centres.
    void ChooseProbedAxes() {
        constexpr float kMostElongated = 1.4f;
        // Dots of 15 by 10 run together sideways: 15 isn't below 14, so columns aren't probed,
        // while rows are. Sizes above zero can't fail both tests, so at least one axis stays
        // probed.
        mIsProbed = {mDotSize[0] < kMostElongated * mDotSize[1], mDotSize[1] < kMostElongated * mDotSize[0]};
        if (!mIsProbed[0] || !mIsProbed[1]) return;
        // A code 100 wide and 40 high keeps only its rows probed.
        if (2 * mCode.Height() < mCode.Width()) {
            mIsProbed[0] = false;
        } else if (2 * mCode.Width() < mCode.Height()) {
            mIsProbed[1] = false;
        }
    }

    bool IsPitchSuspect() const {
        constexpr int kFewestModules = 7;
        const float smaller = SmallerPitch();
        // Three signs, each enough alone: dots small for the pitch (10 at a pitch of 15), fewer
        // than seven modules across (60 pixels at 10), or pitches far apart (10 and 14).
        return smaller >= 1.4f * std::min(mDotSize[0], mDotSize[1]) ||
               std::min(mCode.Width(), mCode.Height()) / smaller < kFewestModules || 1.3f * smaller <= LargerPitch();
    }

    // Compares the outermost modules at both ends of the axis. The border of alternating modules is the sparser one.
    bool IsFirstBandDenser(int axis) const {
        // The band is one module of the smaller pitch deep, rounded down, and is cut to the image
        // when counted.
        const int depth = MathUtils::truncate(SmallerPitch());
        const auto countInk = [&](int first) {
            PointsExtent band{mCode.minX, mCode.maxX - 1, mCode.minY, mCode.maxY - 1};
            (axis == 0 ? band.minX : band.minY) = first;
            (axis == 0 ? band.maxX : band.maxY) = first + depth - 1;
            int count = 0;
            for (int y = std::max(band.minY, 0); y <= std::min(band.maxY, mBinary.GetRows() - 1); ++y) {
                const uint8_t* row = mBinary.ptr(y);
                for (int x = std::max(band.minX, 0); x <= std::min(band.maxX, mBinary.GetCols() - 1); ++x) {
                    count += row[x] == kInk;
                }
            }
            return count;
        };
        // Both bands have the same depth: from 10 to 110 with depth 5 they are 10 to 14 and 105 to
        // 109. Equal counts give false, which places the alternating border at the low end.
        return countInk(mCode.Low(axis)) > countInk(mCode.High(axis) - depth);
    }

    // Dots of the alternating border lie two modules apart.
    void CorrectPitches() {
        constexpr int kMostDegrees = 16;
        const int axis = mIsProbed[1] ? 1 : 0, along = 1 - axis;
        if (!mIsProbed[0] && !mIsProbed[1]) return;
        std::vector<OVPoint_<int>> border;
        for (const OVPoint_<int>& dot : mContext.code.dots) {
            // Takes the dots whose centres lie within one smaller pitch of the border chosen by
            // IsFirstBandDenser.
            const bool isInBorder = mHasTimingAtHighSide ? dot[axis] > mCode.High(axis) - SmallerPitch()
                                                         : dot[axis] < mCode.Low(axis) + SmallerPitch();
            if (isInBorder) border.push_back(dot);
        }
        std::sort(border.begin(), border.end(),
                  [along](const OVPoint_<int>& a, const OVPoint_<int>& b) { return a[along] < b[along]; });
        std::vector<float> distances;
        for (size_t i = 0; i < border.size(); ++i) {
            for (size_t j = i + 1; j < border.size(); ++j) {
                const OV_LineSegmentEnhanced line(border[i], border[j]);
                // Turns the angle so that 0 means along the border on either axis. Since 170 is as
                // close to it as 10, the smaller of the angle and its complement is tested.
                const int angle = (line.GetAngle(180) + (axis == 1 ? 0 : 90)) % 180;
                // A partner in a wrong direction is passed over for the next one. The first in the
                // right direction ends the search, even when it is too far away to be recorded.
                if (std::min(angle, 180 - angle) > kMostDegrees) continue;
                if (line.GetRealLength() < 2 * LargerPitch()) distances.push_back(line.GetRealLength());
                break;
            }
        }
        if (distances.empty()) return;
        const auto middle = distances.begin() + distances.size() / 2;
        std::nth_element(distances.begin(), middle, distances.end());
        // The median resists missing dots; half of it is one module, so a distance of 20 means a
        // pitch of 10.
        const float pitch = *middle / 2;
        // A result still large against the dots is no better than what was suspect, so the pitches
        // stay.
        if (pitch >= 1.4f * std::min(mDotSize[0], mDotSize[1])) return;
        // Only lowers a pitch, never raises it.
        for (float& p : mPitches) p = std::min(p, pitch);
    }

    void ProbeGaps() {
        // As long as the image on that axis, so that a pixel position is the index.
        for (int side = 0; side < 4; ++side) mSides[side].counts.resize(Extent(AxisOf(side)));
        const int halfWidth = MathUtils::truncate(0.5 * mPitches[0]),
                  halfHeight = MathUtils::truncate(0.5 * mPitches[1]);
        for (const OVPoint_<int>& dot : mContext.code.dots) {
            // Centres outside the image would index beyond the counts.
            if (!mBinary.isValidPoint(dot)) continue;
            if (mIsProbed[1]) {
                // At a pitch of 10 the line is 11 pixels long and moves up to 6 steps.
                ProbeGap(dot, 0, halfWidth + 1, halfWidth);
                ProbeGap(dot, 1, halfWidth + 1, halfWidth);
            } else {
                // Without gaps to probe, the centre's own position is counted; FindBorders reads
                // the peaks from this side.
                ++mSides[0].counts[dot.y];
            }
            if (mIsProbed[0]) {
                const int reach = MathUtils::round(0.4f * mPitches[1]);
                ProbeGap(dot, 2, halfHeight + 1, reach);
                ProbeGap(dot, 3, halfHeight + 1, reach);
            } else {
                ++mSides[2].counts[dot.x];
            }
        }
    }

    // Moves a short line away from the dot until it lies on the background.
    void ProbeGap(const OVPoint_<int>& dot, int side, int steps, int reach) {
        constexpr float kMostInk = 0.2f;
        // Even sides walk towards lower positions, odd ones towards higher.
        const int axis = AxisOf(side), direction = side % 2 == 0 ? -1 : 1;
        for (int i = 1; i <= steps; ++i) {
            OVPoint_<int> at = dot;
            at[axis] += direction * i;
            // A walk that leaves the image records no gap.
            if (!mBinary.isValidPoint(at)) return;
            OVPoint_<int> first = at, last = at;
            first[1 - axis] -= reach;
            last[1 - axis] += reach;
            OV_BinaryImageProbeLine::ParameterObject settings(&mBinary, first, last);
            settings.wantsRuns = false;
            // White is ink in this image. Of 11 pixels two may still be ink (0.18), three are too
            // many (0.27).
            if (OV_BinaryImageProbeLine(settings, 0).CalcWhitePixelRatio() >= kMostInk) continue;
            ++mSides[side].counts[at[axis]];
            mSides[side].gapPoints.push_back(at);
            return;
        }
    }

    void FindPeaks(int side) {
        GapSide& gaps = mSides[side];
        // True for the rows of a wide or square code and for the columns of a tall one; these
        // sides get the larger settings.
        const bool isAlongCode = (mCode.Width() >= mCode.Height()) == (AxisOf(side) == 1);
        OVStatisticalIndicator indicator(gaps.counts.data(), static_cast<int>(gaps.counts.size()), isAlongCode ? 5 : 3);
        for (const auto& [position, count] : indicator.CalcPeaksOrValleys(-1, isAlongCode ? 3 : 2, 0)) {
            gaps.peaks.push_back(position);
        }
        // Two close to each other tell nothing sure.
        const int leastDistance = MathUtils::truncate(0.5 * SmallerPitch());
        // Removes both peaks of the pair, not just one. At a pitch of 10, peaks at 10, 12 and 30
        // leave only 30; CompleteGapLines can add the missing line later.
        for (size_t i = 1; i < gaps.peaks.size(); ++i) {
            if (gaps.peaks[i] - gaps.peaks[i - 1] >= leastDistance) continue;
            gaps.peaks.erase(gaps.peaks.begin() + i - 1, gaps.peaks.begin() + i + 1);
        }
    }

    void FitLines(int side) {
        const int axis = AxisOf(side);
        if (!mIsProbed[axis]) return;
        GapSide& gaps = mSides[side];
        const float pitch = std::round(mPitches[axis]);
        gaps.lines = FitGapLines(mBinary, gaps.peaks, gaps.gapPoints, axis, mCode, pitch);
        // When the gaps between the lines can't be filled evenly, this side is given up and the
        // others go on.
        if (!CompleteGapLines(mBinary, gaps.lines, axis, mCode, pitch, false)) gaps.lines.clear();
        // Filled lines were appended at the end, while neighbours must follow each other for the
        // next steps.
        SortLines(gaps.lines);
    }

    bool ExtendToBorders(int side) {
        const int axis = AxisOf(side);
        GridLines& lines = mSides[side].lines;
        // A side without lines is no failure; MakeStrips chooses among the others.
        if (lines.empty()) return true;
        // A single line has no spacing: the median would be 0, which CompleteGapLines refuses.
        const float pitch = lines.size() > 1 ? MedianLineSpacing(lines) : mPitches[1 - axis];
        if (!CompleteGapLines(mBinary, lines, axis, mCode, pitch, true)) return false;
        SortLines(lines);
        mCommonPitch = std::min(mCommonPitch, pitch);
        return true;
    }

    // Of lines within the radius the one along which most pixels differ on both sides.
    int FindTransitionRichLine(int position, int radius, int axis) const {
        int most = 0, best = position;
        for (int at = position - radius; at <= position + radius; ++at) {
            // Both neighbours of the line must lie in the image. If no line shows a transition,
            // the position asked for is returned.
            if (at < 1 || at > Extent(axis) - 2) continue;
            const int count = CountTransitions(LineAcross(axis, at, mCode), axis, 1);
            // Of equal counts the lowest position stays.
            if (count <= most) continue;
            most = count;
            best = at;
        }
        return best;
    }

    int CountTransitions(const OV_LineSegmentEnhanced& line, int axis, int distance) const {
        std::vector<OVPoint_<int>> pixels;
        line.Pixelate(pixels);
        return static_cast<int>(std::count_if(pixels.begin(), pixels.end(), [&](const OVPoint_<int>& pixel) {
            OVPoint_<int> before = pixel, after = pixel;
            before[axis] -= distance;
            after[axis] += distance;
            return mBinary.isValidPoint(before) && mBinary.isValidPoint(after) &&
                   mBinary.ptr(before.y)[before.x] != mBinary.ptr(after.y)[after.x];
        }));
    }

    // For an axis without gap lines: around the rows of the dots' centres.
    void FindBorders() {
        TimingDots timingDots(mBinary, mCode, mHasTimingAtHighSide, mPitches);
        // At most one axis gets past the test below, so the dots that TimingDots finds once and
        // keeps belong to that axis.
        for (int axis : {1, 0}) {
            std::vector<int> centres = mSides[axis == 1 ? 0 : 2].peaks;
            if (mIsProbed[axis] || centres.empty()) continue;
            const int radius = MathUtils::truncate(0.25 * mCommonPitch), low = mCode.Low(axis), high = mCode.High(axis);
            // More than four pitches without a centre means that rows were missed. The code's edge
            // is searched within a quarter pitch, and a centre is set half a pitch inside: an edge
            // at 1 and a pitch of 10 give 6.
            if (centres.front() - low > 4 * mCommonPitch) {
                centres.insert(centres.begin(),
                               MathUtils::round(FindTransitionRichLine(low, radius, axis) + 0.5f * mCommonPitch));
            }
            if (high - centres.back() > 4 * mCommonPitch) {
                centres.push_back(MathUtils::round(FindTransitionRichLine(high, radius, axis) - 0.5f * mCommonPitch));
            }
            // Snapped first so that completing starts from good positions, then again because the
            // added ones haven't been aligned yet.
            timingDots.Snap(centres, axis);
            CompleteBoundaryPositions(mContext.Grey(), centres, axis, mCode, mCommonPitch);
            timingDots.Snap(centres, axis);
            for (int position : CentresToBoundaries(centres)) {
                mBorders[axis].push_back(LineAcross(axis, position, mCode));
            }
        }
    }

    // Takes the first side of a pair, 0 or 2. With equal numbers the second one is returned.
    const GridLines& LongerOf(int side) const {
        const GridLines &first = mSides[side].lines, &second = mSides[side + 1].lines;
        return first.size() > second.size() ? first : second;
    }

    bool HasMoreTransitions(const GridLines& a, const GridLines& b) const {
        constexpr int kDistance = 2;
        const auto count = [this](const GridLines& lines) {
            // Compares the outermost line on the alternating border's side. Neither list may be
            // empty.
            return CountTransitions(mHasTimingAtHighSide ? lines.back() : lines.front(), 1, kDistance);
        };
        return count(a) > count(b);
    }

    void MakeStrips() {
        if (mIsProbed[0] && mIsProbed[1]) {
            MakeStripsBetween(LongerOf(2), LongerOf(0));
            return;
        }
        int best = 1;
        for (int side = 0; side < 4; ++side) {
            if (mSides[side].lines.size() > mSides[best].lines.size()) best = side;
        }
        // Clears the lowest bit: sides 0 and 1 give 0, sides 2 and 3 give 2.
        const int pair = best & ~1;
        const GridLines &first = mSides[pair].lines, &second = mSides[pair + 1].lines;
        // Must precede the comparison below. Equal sizes then mean that both lists have a first
        // and a last line.
        if (mSides[best].lines.empty()) return;
        if (first.size() == second.size()) best = HasMoreTransitions(first, second) ? pair : pair + 1;
        // Gap lines serve for the probed axis, the borders from the dots' centres for the other.
        if (AxisOf(best) == 1) {
            MakeStripsBetween(mBorders[0], mSides[best].lines);
        } else {
            MakeStripsBetween(mSides[best].lines, mBorders[1]);
        }
    }

    void MakeStripsBetween(const GridLines& columnLines, const GridLines& rowLines) {
        // Checked for both axes before anything is stored, so a context never gets strips for one
        // axis alone.
        if (std::min(columnLines.size(), rowLines.size()) < kFewestLines) return;
        for (int axis = 0; axis < 2; ++axis) {
            const GridLines& lines = axis == 0 ? columnLines : rowLines;
            for (size_t i = 1; i < lines.size(); ++i) {
                ModuleStrip strip;
                strip.leadingLine = lines[i - 1];
                strip.trailingLine = lines[i];
                mContext.strips[axis].push_back(strip);
            }
        }
    }

    DPMDecodeContext& mContext;
    const OVMatrix& mBinary;
    const PointsExtent& mCode;
    std::array<float, 2> mPitches;  // columns, rows
    std::array<float, 2> mDotSize = {0, 0};
    // Indexed by the axis of the positions: 0 for columns, 1 for rows.
    std::array<bool, 2> mIsProbed = {false, false};  // gaps are looked for beside the dots, above and below them
    bool mHasTimingAtHighSide = false;
    float mCommonPitch = 0;
    GapSide mSides[4];
    // Filled only for an axis that isn't probed.
    GridLines mBorders[2];
};

}  // namespace

void FitDotGrid(DPMDecodeContext& context) { DotGrid(context).Fit(); }

}  // namespace orvane::lvx
