/*
 * Fits the four sides of an upright rectangle to the edges of a code and gives back the corners
 * where the fitted lines meet. Each side is searched in a band around it: candidate lines are
 * shifted and tilted, a scorer rates them, and the best one replaces the side. One way judges the
 * sides by thresholds and may find that light and dark are swapped; the other repeats shifts and
 * tilts by grey steps until the lines rest. The context carries thresholds, levels and polarity
 * from step to step and back to the caller. A separate function draws a quadrilateral upright
 * together with the picture around it.
 */
#include "deblur/grid/boundary_refiner.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <utility>

#include "deblur/grid/boundary_line_scorer.h"
#include "main/lvx_barcodezoneformatdetection/edges/pixel_bound_detector.h"
#include "pipeline/corner_measures.h"
#include "pipeline/decode_hints.h"
#include "pipeline/format_groups.h"
#include "pipeline/geometry_helpers.h"
#include "platform/base/angles.h"
#include "platform/base/mathutils.h"
#include "platform/base/ovstatisticalindicator.h"
#include "platform/imaging/ov_image_process.h"
#include "platform/imaging/ov_transform.h"

namespace orvane::lvx {
namespace {

// Tilting moves the two ends in opposite directions, so each end needs only half the tangent. A
// side of 200 pixels gives 17 pixels at each end.
constexpr float kHalfTangentOfTenDegrees = 0.0881634903516607f;
// A marker for running out of time, told apart by comparison from a line that was merely not
// found.
const OV_LineSegmentEnhanced kStoppedLine({-1, -1}, {-1, -1});

// Keeps the better of two lines: the first of equals.
class BestLine {
public:
    // Scores are above 0 when light has the larger coordinate; the sign turns them so that for
    // either polarity the largest is the best.
    explicit BestLine(bool lightAtLargerCoordinate) : mSign(lightAtLargerCoordinate ? 1 : -1) {}
    void Offer(int64_t score, const OVPoint_<int>& across) {
        // The first offer is taken whatever its score, even below 0, so one offer is enough for
        // Get to return a line.
        if (mIsOffered && score * mSign <= mScore) return;
        mScore = score * mSign;
        mAcross = across;
        mIsOffered = true;
    }
    // Across values of both ends; null when none was offered.
    const OVPoint_<int>* Get() const { return mIsOffered ? &mAcross : nullptr; }

private:
    int mSign;
    int64_t mScore = 0;
    OVPoint_<int> mAcross;
    bool mIsOffered = false;
};

// Both ends of a line, in the order of their places along the side.
struct SideLine {
    explicit SideLine(const OV_LineSegmentEnhanced& line)
        : axes(line), from(line.GetStartPoint()), to(line.GetEndPoint()) {
        // The scorer needs a strip that runs from the smaller to the larger place along the side.
        if (from[axes.along] > to[axes.along]) std::swap(from, to);
    }
    int AlongFrom() const { return from[axes.along]; }
    int AlongTo() const { return to[axes.along]; }
    int AcrossFrom() const { return from[axes.Across()]; }
    int AcrossTo() const { return to[axes.Across()]; }
    // Here the point is a pair and not a place in the image: x is the across value of the first
    // end, y that of the second.
    OV_LineSegmentEnhanced WithAcross(const OVPoint_<int>& across) const {
        return {axes.PointAt(AlongFrom(), across.x), axes.PointAt(AlongTo(), across.y)};
    }

    BoundaryStrip StripWithin(int acrossFrom, int acrossTo) const {
        return {axes, AlongFrom(), AlongTo(), acrossFrom, acrossTo};
    }

    BoundaryAxes axes;
    OVPoint_<int> from, to;
};

// The direction doesn't matter, because SideLine may have swapped the ends.
bool IsSameLine(const OV_LineSegmentEnhanced& a, const OV_LineSegmentEnhanced& b) {
    return a == b || (a.GetStartPoint() == b.GetEndPoint() && a.GetEndPoint() == b.GetStartPoint());
}

bool ShiftBoundaryLine(const BoundaryRefineContext& context, bool lightAtLarger, const OV_LineSegmentEnhanced& line,
                       int band, int threshold, OV_LineSegmentEnhanced& outLine) {
    const SideLine side(line);
    const int extent = side.axes.ExtentAcross(*context.greyImage);
    // The shifts are cut so that both ends stay in the image: at across value 3 with a band of 8
    // they start at -3. If no shift brings the whole line inside, the range is empty and the line
    // is handed back unchanged.
    const int from = std::max(-band, -std::min(side.AcrossFrom(), side.AcrossTo()));
    const int to = std::min(band, extent - 1 - std::max(side.AcrossFrom(), side.AcrossTo()));
    outLine = line;
    if (from > to) return false;
    const BoundaryStrip strip = side.StripWithin(std::min(side.AcrossFrom(), side.AcrossTo()) + from,
                                                 std::max(side.AcrossFrom(), side.AcrossTo()) + to);
    // With summed contrast neither the threshold nor the scoring mode changes a score; only the
    // grey steps count.
    const BoundaryLineScorer scorer(*context.greyImage, strip, threshold, BoundaryLineScorer::Contrast::kSummed, 1);
    BestLine best(lightAtLarger);
    for (int shift = from; shift <= to; ++shift) {
        const OVPoint_<int> across(side.AcrossFrom() + shift, side.AcrossTo() + shift);
        best.Offer(scorer.Score(across.x, across.y, lightAtLarger, context.scoringMode != 0), across);
    }
    // The range holds at least one shift here, so a line has been offered and the pointer isn't
    // null.
    outLine = side.WithAcross(*best.Get());
    return true;
}

// Turns the line about its middle, with one end moved back as far as the other is moved on.
// Without a candidate inside the image the line stays and the result is false.
bool TiltBoundaryLine(const BoundaryRefineContext& context, bool lightAtLarger, const OV_LineSegmentEnhanced& line,
                      int threshold, OV_LineSegmentEnhanced& outLine) {
    const SideLine side(line);
    const int extent = side.axes.ExtentAcross(*context.greyImage);
    const int reach = int(float(side.AlongTo() - side.AlongFrom()) * kHalfTangentOfTenDegrees);
    const int lowest = std::max(std::min(side.AcrossFrom(), side.AcrossTo()) - reach, 0);
    const int highest = std::min(std::max(side.AcrossFrom(), side.AcrossTo()) + reach, extent - 1);
    const BoundaryLineScorer scorer(*context.greyImage, side.StripWithin(lowest, highest), threshold,
                                    BoundaryLineScorer::Contrast::kOnePixel, 1);
    BestLine best(lightAtLarger);
    for (int tilt = -reach; tilt <= reach; ++tilt) {
        const OVPoint_<int> across(side.AcrossFrom() - tilt, side.AcrossTo() + tilt);
        // The strip was cut to the image, so a line with an end outside it must not reach the
        // scorer's look-ups.
        if (std::min(across.x, across.y) < 0 || std::max(across.x, across.y) >= extent) continue;
        best.Offer(scorer.Score(across.x, across.y, lightAtLarger, context.scoringMode != 0), across);
    }
    outLine = best.Get() ? side.WithAcross(*best.Get()) : line;
    return best.Get() != nullptr;
}

struct SideLevels {
    int dark = 0, light = 0;
};

int MeanOfByteVectorRange(const std::vector<uint8_t>& values, size_t from, size_t to) {
    // Fewer than four levels leave the darkest quarter empty; the first value, the darkest after
    // sorting, stands in for its mean.
    if (from >= to) return values.empty() ? 0 : values[0];
    int64_t sum = 0;
    for (size_t i = from; i < to; ++i) sum += values[i];
    return int(sum / int64_t(to - from));
}

// Takes the levels two pixels away on both sides of the line, with places outside the image moved
// to its edge. The darkest quarter and the lighter half are averaged apart.
SideLevels MeasureLevelsBeside(const OVMatrix& image, const OV_LineSegmentEnhanced& line) {
    constexpr int kDistance = 2;
    const BoundaryAxes axes(line);
    std::vector<OVPoint_<int>> pixels;
    line.Pixelate(pixels);
    std::vector<uint8_t> levels;
    levels.reserve(2 * pixels.size());
    for (const OVPoint_<int>& pixel : pixels) {
        for (const int distance : {-kDistance, kDistance}) {
            OVPoint_<int> beside = pixel;
            beside[axes.Across()] += distance;
            beside.x = std::clamp(beside.x, 0, image.GetCols() - 1);
            beside.y = std::clamp(beside.y, 0, image.GetRows() - 1);
            levels.push_back(image.ptr(beside.y)[beside.x]);
        }
    }
    // Both sides are mixed here, so the two means tell how dark and how light it is around the
    // line, but not which side is which.
    std::sort(levels.begin(), levels.end());
    return {MeanOfByteVectorRange(levels, 0, levels.size() / 4),
            MeanOfByteVectorRange(levels, levels.size() / 2, levels.size())};
}

// Also tells the polarity: a side is dark code on light ground when its light flag equals this
// value.
bool HasLargerCoordinateOutside(int side) { return side == BS_RIGHT || side == BS_BOTTOM; }

bool LiesInward(const OV_LineSegmentEnhanced& line, const OV_LineSegmentEnhanced& reference, int side) {
    const OVPoint_<int> middle = line.GetMidPoint(), other = reference.GetMidPoint();
    const int axis = side == BS_TOP || side == BS_BOTTOM ? 1 : 0;
    return HasLargerCoordinateOutside(side) ? middle[axis] < other[axis] : middle[axis] > other[axis];
}

// The levels beside the best line show that light and dark have changed sides: the code is light on dark there, or the
// line lies on a border inside the code.
bool ContradictsPolarity(BoundaryRefineContext& context, bool lightAtLarger, const OV_LineSegmentEnhanced& found,
                         const OV_LineSegmentEnhanced& input, int side) {
    // The levels are stored whatever the outcome, and the caller of the refinement finds them in
    // the context.
    const SideLevels levels = MeasureLevelsBeside(*context.greyImage, found);
    context.darkLevels[side] = levels.dark;
    context.lightLevels[side] = levels.light;
    // Only a side taken as dark on light can be contradicted. Once its flag has been turned, a
    // later check returns here and can't turn it back.
    if (lightAtLarger != HasLargerCoordinateOutside(side)) return false;
    // Even the lighter half is dark and there is little contrast. With a threshold of 120, a light
    // level of 60 and a dark one of 25 pass both tests: 60 < 84 and 60 <= 75.
    if (float(levels.light) < 0.7f * float(context.threshold) && levels.light <= 3 * levels.dark) return true;

    if (!LiesInward(found, input, side)) return false;
    const SideLevels before = MeasureLevelsBeside(*context.greyImage, input);
    // The starting line lay in an evenly dark area, about as dark as the dark side of the line
    // found further in. With levels 40 and 200 at the found line and 30 and 50 at the start, 40 <
    // 45 and 20 < 80, so the ground outside is dark.
    return (before.light + before.dark) / 2 < levels.dark + 5 &&
           before.light - before.dark < (levels.light - levels.dark) / 2;
}

// Moves the sides of an upright rectangle onto a code, and out of the upright where the code lies so.
class BoundaryRefiner {
public:
    // The lines are listed as top, right, bottom, left, and the side constants index them, the
    // bands and the thresholds alike.
    BoundaryRefiner(BoundaryRefineContext& context, const PixelRect& rect, const BoundaryRefinement& refinement)
        : mContext(context),
          mRect(rect),
          mBand(refinement.band),
          mFormatGroup(refinement.formatGroup),
          mLines{OV_LineSegmentEnhanced({rect.left, rect.top}, {rect.right, rect.top}),
                 OV_LineSegmentEnhanced({rect.right, rect.top}, {rect.right, rect.bottom}),
                 OV_LineSegmentEnhanced({rect.left, rect.bottom}, {rect.right, rect.bottom}),
                 OV_LineSegmentEnhanced({rect.left, rect.top}, {rect.left, rect.bottom})} {
        // The bands have to be set first, as the thresholds are measured in them.
        SetBands(refinement.validArea);
        for (int side = 0; side < 4; ++side) {
            int lowLevel = 0, highLevel = 255;
            // This also cuts the band to the image. If too little of it is left the threshold
            // stays 255, above which no pixel counts as light.
            IdentifyCriticalGreyScaleInRect(*context.greyImage, mBands[side], lowLevel, highLevel);
            mThresholds[side] = highLevel;
        }
    }

    bool RefineByThreshold(bool inwardOnly) {
        // A tilted side reaches further than its band, by up to half the tangent times the length
        // it spans, so a rectangle a little outside is still tried.
        if (!ReachesImage(float(mContext.imageWidth) * kHalfTangentOfTenDegrees,
                          float(mContext.imageHeight) * kHalfTangentOfTenDegrees)) {
            return false;
        }
        std::array<int, 4> sorted = mThresholds;
        std::sort(sorted.begin(), sorted.end());
        // The lowest and highest of the four are left out: 90, 110, 130 and 250 give 120. It must
        // be set before the sides are refined, because the polarity check compares with it.
        mContext.threshold = (sorted[1] + sorted[2]) / 2;
        for (int side = 0; side < 4; ++side) {
            // Towards the inside means smaller coordinates on the right and at the bottom, larger
            // ones at the top and on the left.
            const int inward = HasLargerCoordinateOutside(side) ? SHIFT_TO_SMALLER : SHIFT_TO_LARGER;
            if (!RefineSide(side, inwardOnly ? inward : SHIFT_BOTH)) return false;
        }
        return true;
    }

    // Each round shifts the sides and then tilts them. A side that no longer moves is left out of
    // what follows, and after three rounds the lines are taken as they are.
    bool RefineByGreySteps() {
        if (!ReachesImage(0, 0)) return false;
        constexpr int kMostRounds = 3;
        std::array<bool, 4> isActive = {true, true, true, true};
        for (int round = 0; round < kMostRounds; ++round) {
            for (int side = 0; side < 4; ++side) {
                if (!isActive[side]) continue;
                const OV_LineSegmentEnhanced previous = mLines[side];
                ShiftBoundaryLine(mContext, mContext.lightAtLargerCoordinate[side], previous, mBand, mThresholds[side],
                                  mLines[side]);
                // In the first round a side that didn't shift stays active, since it hasn't been
                // tilted yet.
                if (round > 0 && IsSameLine(mLines[side], previous)) isActive[side] = false;
            }
            // The shifted sides still end at the old corners. They are joined into a rectangle
            // once, before the first tilt, while each is still parallel to an axis.
            if (round == 0 && !SquareUp()) return false;
            for (int side = 0; side < 4; ++side) {
                if (!isActive[side]) continue;
                const OV_LineSegmentEnhanced previous = mLines[side];
                TiltBoundaryLine(mContext, mContext.lightAtLargerCoordinate[side], previous, mThresholds[side],
                                 mLines[side]);
                if (IsSameLine(mLines[side], previous)) isActive[side] = false;
            }
        }
        return true;
    }

    bool GetCorners(float corners[4][2]) const {
        // The corners come out as top right, top left, bottom left, bottom right, the order that
        // the target in WarpQuadToUprightRectangle uses as well.
        constexpr int kSidesOfCorner[4][2] = {
            {BS_TOP, BS_RIGHT}, {BS_TOP, BS_LEFT}, {BS_BOTTOM, BS_LEFT}, {BS_BOTTOM, BS_RIGHT}};
        constexpr float kMarginRatio = 0.1f;
        for (int i = 0; i < 4; ++i) {
            OVPoint_<float> corner;
            // One pair of sides without an accepted intersection fails the whole result; corners
            // before it have been written by then.
            if (!CalcLinesIntersection(mLines[kSidesOfCorner[i][0]], mLines[kSidesOfCorner[i][1]], corner,
                                       mContext.imageWidth, mContext.imageHeight, kMarginRatio)) {
                return false;
            }
            corners[i][0] = corner.x;
            corners[i][1] = corner.y;
        }
        return true;
    }

private:
    void SetBands(const OVQuadPoints* validArea) {
        const auto [top, bottom, left, right] = mRect;
        // A band spans the whole side along and mBand pixels to either side of it across.
        mBands[BS_TOP] = {top - mBand, top + mBand, left, right};
        mBands[BS_RIGHT] = {top, bottom, right - mBand, right + mBand};
        mBands[BS_BOTTOM] = {bottom - mBand, bottom + mBand, left, right};
        mBands[BS_LEFT] = {top, bottom, left - mBand, left + mBand};
        if (!validArea) return;
        // The area's corners run clockwise from the top left, so corner `side` and the next one
        // bound that side.
        for (int side = 0; side < 4; ++side) KeepBandInside(side, (*validArea)[side], (*validArea)[(side + 1) % 4]);
    }

    // What a rectified image shows beyond the original picture has a border of its own.
    void KeepBandInside(int side, const OVPoint_<int>& a, const OVPoint_<int>& b) {
        const bool isHorizontal = side == BS_TOP || side == BS_BOTTOM;
        const int along = isHorizontal ? 0 : 1, across = 1 - along;
        if (isHorizontal && a.x == b.x) return;
        // Where the area's edge, extended as a straight line, lies at a given place along the
        // side.
        const auto acrossAt = [&](int at) {
            if (a[along] == b[along]) return float(a[across]);
            const float slope = float(b[across] - a[across]) / float(b[along] - a[along]);
            return float(a[across]) + slope * float(at - a[along]);
        };
        // The edge may be slanted, so it is looked up at both ends of the side and the stricter
        // value limits the band.
        const float first = acrossAt(isHorizontal ? mRect.left : mRect.top);
        const float second = acrossAt(isHorizontal ? mRect.right : mRect.bottom);
        PixelRect& band = mBands[side];
        if (HasLargerCoordinateOutside(side)) {
            const int limit = MathUtils::truncate(std::min(first, second));
            int& end = side == BS_RIGHT ? band.right : band.bottom;
            // A band that ends at 305 is cut to 299 by a limit of 300. The cut can leave nothing
            // of the band; then its threshold stays 255 and no bound detector is run. The distance
            // that lines are moved doesn't change.
            if (end > limit) end = limit - 1;
        } else {
            const int limit = MathUtils::truncate(std::max(first, second));
            int& start = side == BS_LEFT ? band.left : band.top;
            if (start < limit) start = limit + 1;
        }
    }

    // Fails when a side can't get into the image even at the end of its band: a top at -12 with a
    // band of 8 ends at -4 and needs a tolerance of at least 4.
    bool ReachesImage(float rowTolerance, float columnTolerance) const {
        const float band = float(mBand);
        return float(mRect.top) + band + rowTolerance >= 0 &&
               float(mRect.bottom) - band - rowTolerance < float(mContext.imageHeight) &&
               float(mRect.left) + band + columnTolerance >= 0 &&
               float(mRect.right) - band - columnTolerance < float(mContext.imageWidth);
    }

    // Tries summed contrast first, from the detector's line if there is one, and then single
    // pixels with a limited tilt from the side's old line. If neither finds anything the side
    // stays, which still counts as success; only running out of time fails.
    bool RefineSide(int side, int shiftBits) {
        const bool isDataMatrix = mFormatGroup == BFG_DATAMATRIX;
        bool& lightAtLarger = mContext.lightAtLargerCoordinate[side];
        OV_LineSegmentEnhanced& line = mLines[side];
        OV_LineSegmentEnhanced refined = line;
        if (mFormatGroup != BFG_AZTEC) {  // its outermost ring is full of gaps
            OV_LineSegmentEnhanced start = line;
            int band = mBand;
            if (DetectBoundaryWithBoundDetectors(side, start)) {
                const bool isSolid = isDataMatrix && (side == BS_BOTTOM || side == BS_LEFT);
                // Close to a detected edge a smaller search is enough: of a band of 12 remain 4,
                // or 8 at the bottom and left of a Data Matrix, where its solid bars lie.
                band = mBand * (isSolid ? 2 : 1) / 3;
            }
            // Without a side the polarity check is skipped. For a Data Matrix it runs here and may
            // turn the flag; the second attempt then searches with the new polarity.
            const LineRefinement shifts{.band = band,
                                        .threshold = mThresholds[side],
                                        .shiftBits = shiftBits,
                                        .summed = true,
                                        .side = isDataMatrix ? side : BS_NONE};
            if (RefineBoundaryLineOnBinaryImage(mContext, lightAtLarger, start, shifts, refined)) {
                line = refined;
                return true;
            }
        }
        constexpr int kMostDegrees = 10;
        const int scoringMode = mContext.scoringMode;
        // The top and right of a Data Matrix alternate between dark and light, so they are scored
        // leniently. The caller's mode is put back after the search, whatever its result.
        if (isDataMatrix) mContext.scoringMode = side == BS_TOP || side == BS_RIGHT ? 1 : 0;
        const LineRefinement tilts{
            .band = mBand, .threshold = mThresholds[side], .angle = kMostDegrees, .shiftBits = shiftBits, .side = side};
        const bool isFound = RefineBoundaryLineOnBinaryImage(mContext, lightAtLarger, line, tilts, refined);
        mContext.scoringMode = scoringMode;
        if (!isFound && refined == kStoppedLine) return false;
        line = refined;
        return true;
    }

    // The line may lie beyond the detector's few pixels; then it stays.
    bool DetectBoundaryWithBoundDetectors(int side, OV_LineSegmentEnhanced& line) const {
        // The detector has its own numbers for the sides: 0 top, 1 bottom, 2 left, 3 right.
        constexpr int kSideCodes[4] = {0, 3, 1, 2};
        constexpr int kBaseStep = 3;
        constexpr float kLeastInnerRatio = 0.05f;
        const PixelRect& band = mBands[side];
        // The valid area may have left nothing of the band.
        if (band.top > band.bottom || band.left > band.right) return false;
        const OVMatrix cut(*mContext.greyImage,
                           {band.left, band.top, band.right - band.left + 1, band.bottom - band.top + 1}, false);
        if (cut.empty()) return false;
        const OVRef<OVMatrix> binary = OV_ImageProcess::BinarizeImageByThresholdValue(cut, mThresholds[side]);
        if (!binary || binary->empty()) return false;

        // Changes between places in the image and places in the cut: -1 goes into the cut, 1 back
        // out.
        const auto moved = [&](const OV_LineSegmentEnhanced& from, int sign) {
            const OVPoint_<int>&a = from.GetStartPoint(), &b = from.GetEndPoint();
            return OV_LineSegmentEnhanced({a.x + sign * band.left, a.y + sign * band.top},
                                          {b.x + sign * band.left, b.y + sign * band.top});
        };
        OV_LineSegmentEnhanced found = moved(line, -1);
        float innerRatio = 0;
        uint8_t isConfirmed = 0;
        if (!PixBoundDetectorSet(binary.get())
                 .DetectEdge(found, kSideCodes[side], kBaseStep, found, innerRatio, isConfirmed) ||
            innerRatio <= kLeastInnerRatio) {
            return false;
        }
        // The sum is twice the middle of the line, so this keeps lines off the cut's own border.
        // For an extent of 20 the sum must be 2 to 36, a middle from 1 to 18. Otherwise the old
        // line stays, yet the edge counts as detected and the caller narrows its search.
        const auto isWellInside = [](int sum, int extent) { return sum > 1 && sum < 2 * extent - 3; };
        if (isWellInside(found.GetStartPoint().x + found.GetEndPoint().x, binary->GetCols()) &&
            isWellInside(found.GetStartPoint().y + found.GetEndPoint().y, binary->GetRows())) {
            line = moved(found, 1);
        }
        return true;
    }

    // Reads only the start point of each line, which is enough as long as the lines are parallel
    // to the axes. Sides that have met or passed each other fail before any line is changed.
    bool SquareUp() {
        const int top = mLines[BS_TOP].GetStartPoint().y, bottom = mLines[BS_BOTTOM].GetStartPoint().y;
        const int left = mLines[BS_LEFT].GetStartPoint().x, right = mLines[BS_RIGHT].GetStartPoint().x;
        if (top >= bottom || left >= right) return false;
        mLines[BS_TOP].SetVertices({left, top}, {right, top});
        mLines[BS_RIGHT].SetVertices({right, top}, {right, bottom});
        mLines[BS_BOTTOM].SetVertices({left, bottom}, {right, bottom});
        mLines[BS_LEFT].SetVertices({left, top}, {left, bottom});
        return true;
    }

    // The caller's own context: turned polarities, levels and the threshold outlast the refiner.
    BoundaryRefineContext& mContext;
    PixelRect mRect;
    int mBand;
    int mFormatGroup;
    // Cut to the image and the valid area; used to measure thresholds and to detect edges, not to
    // limit the shifts.
    PixelRect mBands[4];
    std::array<int, 4> mThresholds;
    std::array<OV_LineSegmentEnhanced, 4> mLines;
};

}  // namespace

BoundaryRefineContext::BoundaryRefineContext(const OVMatrix* greyImage, OVContourImg* contourImage)
    : greyImage(greyImage),
      contourImage(contourImage),
      imageWidth(greyImage ? greyImage->GetCols() : 0),
      imageHeight(greyImage ? greyImage->GetRows() : 0) {}

// Cuts the rectangle in place, so the caller goes on with the cut one. If fewer than two rows or
// columns remain it returns false and leaves both levels as the caller set them.
bool IdentifyCriticalGreyScaleInRect(const OVMatrix& greyImage, PixelRect& rect, int& firstLevel, int& secondLevel) {
    rect.top = std::max(rect.top, 0);
    rect.bottom = std::min(rect.bottom, greyImage.GetRows() - 1);
    rect.left = std::max(rect.left, 0);
    rect.right = std::min(rect.right, greyImage.GetCols() - 1);
    if (rect.top >= rect.bottom || rect.left >= rect.right) return false;

    constexpr int kLevels = 256, kWindow = 5;
    int histogram[kLevels] = {};
    for (int y = rect.top; y < rect.bottom; ++y) {
        const uint8_t* row = greyImage.ptr(y);
        for (int x = rect.left; x < rect.right; ++x) ++histogram[row[x]];
    }
    OVStatisticalIndicator(histogram, kLevels, kWindow)
        .identifyCriticalGreyScale(firstLevel, secondLevel, false, false, nullptr, nullptr, nullptr, nullptr);
    return true;
}

bool RefineBoundaryLineOnBinaryImage(BoundaryRefineContext& context, bool& lightAtLargerCoordinate,
                                     const OV_LineSegmentEnhanced& line, const LineRefinement& refinement,
                                     OV_LineSegmentEnhanced& outLine) {
    const auto [band, threshold, angle, shiftBits, summed, side] = refinement;
    const OVMatrix& image = *context.greyImage;
    SideLine ends(line);
    const int extentAlong = ends.axes.ExtentAlong(image), extentAcross = ends.axes.ExtentAcross(image);
    // The ends are cut to the image along the side only; their across values stay.
    ends.from[ends.axes.along] = std::max(ends.AlongFrom(), 0);
    ends.to[ends.axes.along] = std::min(ends.AlongTo(), extentAlong - 1);
    outLine = line;
    if (ends.AlongFrom() > ends.AlongTo() || band < 0) return false;

    int lowest = 0, highest = extentAcross - 1, mostTilt = band;
    // Without an angle the tilt may use the whole band, but both ends stay near the old line: from
    // across value 50 with a band of 6 they may reach 44 to 55.
    if (angle == -1) {
        lowest = std::max(std::min(ends.AcrossFrom(), ends.AcrossTo()) - band, lowest);
        highest = std::min(std::max(ends.AcrossFrom(), ends.AcrossTo()) + band - 1, highest);
    } else {
        const double tangent = std::tan(ToRadians(angle));
        // Half the tangent for each end again: 300 pixels at 10 degrees allow 26, and a band of 12
        // reduces that to 12.
        mostTilt = std::min(band, MathUtils::truncate((ends.AlongTo() - ends.AlongFrom()) * tangent * 0.5));
    }
    // Each bit rules out the opposite direction. With neither set the shifts run from -band to
    // band, with both only 0 is left.
    const int firstShift = shiftBits & SHIFT_TO_LARGER ? 0 : -band, lastShift = shiftBits & SHIFT_TO_SMALLER ? 0 : band;
    // The strip has to hold every line the loops below score, so it takes in the largest shift and
    // tilt together, within the same limits that the loops check.
    const int stripFrom = std::max(lowest, std::min(ends.AcrossFrom(), ends.AcrossTo()) + firstShift - mostTilt);
    const int stripTo = std::min(highest, std::max(ends.AcrossFrom(), ends.AcrossTo()) + lastShift + mostTilt);
    // Bands of 4 and 5 compare two pixels on each side, smaller ones one, and from 6 on it is
    // three.
    const int width = !summed ? 1 : band < 6 ? std::max(band / 2, 1) : 3;
    const BoundaryLineScorer scorer(
        image, ends.StripWithin(stripFrom, stripTo), threshold,
        summed ? BoundaryLineScorer::Contrast::kSummed : BoundaryLineScorer::Contrast::kOnePixel, width);

    BestLine best(lightAtLargerCoordinate);
    for (int shift = firstShift; shift <= lastShift; ++shift) {
        // Checked once for each shift. The best line so far is dropped, and the marker tells the
        // caller to give up.
        if (IsTimeUp(context.contourImage)) {
            outLine = kStoppedLine;
            return false;
        }
        for (int tilt = -mostTilt; tilt <= mostTilt; ++tilt) {
            const OVPoint_<int> across(ends.AcrossFrom() - tilt + shift, ends.AcrossTo() + tilt + shift);
            if (std::min(across.x, across.y) < lowest || std::max(across.x, across.y) > highest) continue;
            const int64_t score = scorer.Score(across.x, across.y, lightAtLargerCoordinate, context.scoringMode != 0);
            // A tilted line must be clearly better than a level one: with a cost of 0.5, half the
            // largest tilt turns a score of 1000 into 750. The lower bound of 1 avoids a division
            // by 0 when no tilt is possible.
            const float tiltShare = float(std::abs(tilt)) / float(std::max(mostTilt, 1));
            best.Offer(int64_t(float(score) * (1 - context.tiltCost * tiltShare)), across);
        }
    }
    if (best.Get()) outLine = ends.WithAcross(*best.Get());
    // On a contradiction the caller gets its own line back along with the turned flag, and can
    // search again from the same place.
    if (side != BS_NONE && ContradictsPolarity(context, lightAtLargerCoordinate, outLine, line, side)) {
        lightAtLargerCoordinate = !lightAtLargerCoordinate;
        outLine = line;
        return false;
    }
    return best.Get() != nullptr;
}

bool RefineCodeRegionBoundary(BoundaryRefineContext& context, const PixelRect& codeRect,
                              const BoundaryRefinement& refinement, float corners[4][2]) {
    if (!context.greyImage || context.greyImage->empty()) return false;
    // Measured levels are never below 0, so a negative one means that this context has none yet.
    // Later calls with the same context keep the polarity found before.
    if (context.darkLevels[BS_LEFT] < 0) {
        for (int side = 0; side < 4; ++side) {
            // In mode 0 light lies outside: the flag is set for right and bottom and cleared for
            // top and left. Other modes reverse all four.
            context.lightAtLargerCoordinate[side] = HasLargerCoordinateOutside(side) == (context.polarityMode == 0);
        }
    }
    BoundaryRefiner refiner(context, codeRect, refinement);
    const bool isRefined =
        refinement.thresholded ? refiner.RefineByThreshold(refinement.inwardOnly) : refiner.RefineByGreySteps();
    return isRefined && refiner.GetCorners(corners);
}

// The corners must come as top right, top left, bottom left, bottom right. The whole picture is
// drawn, not just the code, and `outCorners` tells where the code lies in it.
bool WarpQuadToUprightRectangle(const OVMatrix& greyImage, const OVQuadPoints& corners, float aspect, OVMatrix& out,
                                float outCorners[4][2], OVRef<OVMatrix>* transform) {
    constexpr int kMargin = 16;
    constexpr float kMostGrowth = 5;
    constexpr float kLargestSide = 10000;
    constexpr double kMostPixels = 50'000'000;
    const PointBounds<int> code(corners);
    const int columns = greyImage.GetCols(), rows = greyImage.GetRows();
    // With 1000 columns and a code from 10 to 200, this is min(999, 216) - max(-6, 0) = 216.
    float width =
        std::min(float(columns - 1), float(code.right) + kMargin) - std::max(float(code.left) - kMargin, 0.0f);
    float height = std::min(float(rows - 1), float(code.bottom) + kMargin) - std::max(float(code.top) - kMargin, 0.0f);
    if (aspect > 0) {
        // Only the side that is too short for the aspect grows, so no resolution is given up: 216
        // by 100 with an aspect of 1 becomes 216 by 216.
        if (width >= height * aspect) {
            height = std::round(width / aspect);
        } else {
            width = std::round(height * aspect);
        }
    }
    // Written as a negation so that a size that isn't a number fails too.
    if (!(width >= 1 && height >= 1) || double(width) * height > kMostPixels) return false;

    const std::vector<OVPoint_<float>> target = {{width, 0}, {0, 0}, {0, height}, {width, height}};
    std::vector<OVPoint_<float>> source;
    for (const OVPoint_<int>& corner : corners) source.emplace_back(float(corner.x), float(corner.y));
    const OVRef<OVMatrix> toUpright = OVTransform::GetPerspectiveTransform(source, target);

    const float farX = float(columns), farY = float(rows);
    std::vector<OVPoint_<float>> image;
    // The image's own corners show how far the drawn picture extends; strong perspective can
    // stretch it far beyond the code.
    OVTransform::OVPerspectiveTransform({{0, 0}, {0, farY}, {farX, 0}, {farX, farY}}, image, toUpright.get());
    const PointBounds<float> drawn(image);
    const float outWidth = std::round(drawn.Width()), outHeight = std::round(drawn.Height());
    // An image 1200 pixels wide may grow to 6000, one of 3000 only to 10000. This bounds the
    // memory before anything is drawn.
    if (!(outWidth >= 1 && outWidth <= std::min(kMostGrowth * farX, kLargestSide)) ||
        !(outHeight >= 1 && outHeight <= std::min(kMostGrowth * farY, kLargestSide))) {
        return false;
    }
    // The shift has to come after the bounds were taken and before the drawing. The corners below
    // are moved by the same amount: with a left bound of -40, the code's left side at 0 ends up at
    // 40.
    OVTransform::AddShiftToOperateMat(*toUpright, drawn.left, drawn.top);
    if (!OVTransform::OVWarpPerspective(greyImage, out, *toUpright, int(outWidth), int(outHeight))) return false;
    for (int i = 0; i < 4; ++i) {
        outCorners[i][0] = target[i].x - drawn.left;
        outCorners[i][1] = target[i].y - drawn.top;
    }
    // Handed out with the shift included, so it leads from the grey image straight to places in
    // `out`.
    if (transform) *transform = toUpright;
    return true;
}

}  // namespace orvane::lvx
