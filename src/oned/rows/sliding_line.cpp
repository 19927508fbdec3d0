/*
 * Finds how far a code reaches beyond a scan line by moving the line sideways as long as the
 * pattern under it resembles the one at its first place. Slide does this with shrinking steps, and
 * SlideOut also tries the line turned to match the edges of the area. LocateCornersByGivenLines
 * slides the first two scan rows outward and joins their end points to the corners of the code.
 */
#include <algorithm>
#include <cmath>
#include <numbers>

#include "oned/results/result_corners.h"

namespace orvane::lvx {

SlidingLine::SlidingLine(const OVMatrix* image, const OV_LineSegmentEnhanced& line, float countTolerance,
                         int firstColour)
    : mImage(image), mFirstPlace(line), mLine(line), mCountTolerance(countTolerance), mFirstColour(firstColour) {
    // Read once at the first place. Later probes are compared with this one and not with the last
    // place, so small changes can't add up unnoticed.
    mReference = Probe(line);
}

ElementPattern SlidingLine::Probe(const OV_LineSegmentEnhanced& line) const {
    if (!mImage || mImage->empty()) return {};
    return ElementPattern(GetRunsAlong(*mImage, line, mFirstColour));
}

int SlidingLine::CompareAt(int direction, double distance) const {
    // Moves a copy, so that mLine stays where it is until Slide accepts the step.
    OV_LineSegmentEnhanced line = mLine;
    line.TranslateBasedOnDirection(direction, distance);
    return Probe(line).CompareTo(mReference, mCountTolerance);
}

// Halves the step where the pattern ahead differs too much and doesn't lengthen it again. With a
// step of 8 and a least step of 2, failures lead to 4, 2 and then 1, which ends the loop. The
// caller's step is changed on the way. A least step below 1 counts as 1, so the line can't be
// moved by 0.
bool SlidingLine::Slide(int direction, int& step, int leastStep) {
    constexpr int kLeastSimilarity = 75;
    bool hasMoved = false;
    int moves = mImage ? mImage->GetCols() + mImage->GetRows() : 0;  // no line stays in the image for longer
    while (step >= std::max(leastStep, 1) && moves-- > 0) {
        if (CompareAt(direction, step) < kLeastSimilarity) {
            step /= 2;
            continue;
        }
        mLine.TranslateBasedOnDirection(direction, step);
        hasMoved = true;
    }
    return hasMoved;
}

namespace {

// An area that takes in print above a part of the code has an edge that isn't square to the bars.
bool IsSquareToSides(const LVX_CodeArea& area, int edge) {
    constexpr int kTolerance = 2;
    // Adding 360 keeps the difference from going negative: edges at 350 and 80 degrees give 90.
    // The next edge is read as well, so the index must be below 3.
    const int corner = (area.GetEdges()[edge + 1].GetAngle(360) - area.GetEdges()[edge].GetAngle(360) + 360) % 180;
    return std::abs(corner - 90) <= kTolerance;
}

}  // namespace

bool SlidingLine::SlideOut(int direction, int step, int leastStep, const LVX_CodeArea& area) {
    constexpr int kStepAfterTurn = 4;
    bool hasMoved = Slide(direction, step, leastStep);
    const SlidingLine level = *this;
    double farthest = -1;
    for (int edge : {0, 2}) {
        // Skips a slanted edge only if the opposite one is square; if neither is, both are tried.
        if (!IsSquareToSides(area, edge) && IsSquareToSides(area, 2 - edge)) continue;
        SlidingLine turned = level;
        if (const double tilt = GetSmallTilt(area.GetEdges()[edge]); tilt != 0) {
            // The reference must be turned by the same angle before sliding, or the turned line
            // would be compared with the pattern of the level one.
            turned.CompareTurned(tilt);
            turned.mLine.Rotate(LSPA_MIDDLE, tilt);
            // The first slide has usually worn the step down, so the turned line starts with four
            // times what is left, at least 4.
            int turnedStep = kStepAfterTurn * std::max(step, 1);
            hasMoved |= turned.Slide(direction, turnedStep, leastStep);
        }
        const double distance = turned.mLine.GetMidPoint().DistanceTo(level.mLine.GetMidPoint());
        // Starting from -1 lets the first line tried count even if it hasn't moved; of equal
        // distances the earlier stays.
        if (distance <= farthest) continue;
        farthest = distance;
        *this = turned;
    }
    return hasMoved;
}

void SlidingLine::CompareTurned(double degrees) {
    OV_LineSegmentEnhanced turned = mFirstPlace;
    turned.Rotate(LSPA_MIDDLE, degrees);
    mReference = Probe(turned);
}

double GetSmallTilt(const OV_LineSegment& line) {
    constexpr double kMost = 5.5;
    const OVPoint_<int> way = line.GetEndPoint() - line.GetStartPoint();
    if (way.x == 0) return 0;
    const double tilt = std::atan(static_cast<double>(way.y) / way.x) * 180 / std::numbers::pi;
    return std::abs(tilt) <= kMost ? tilt : 0;
}

OVQuadPoints InReadingOrder(const OVQuadPoints& corners, bool reversed) {
    return reversed ? OVQuadPoints{corners[2], corners[3], corners[0], corners[1]} : corners;
}

void LocateCornersByGivenLines(const LVXOnedDecoderBase& decoder, OVQuadPoints& corners, bool reversed,
                               bool isDataBar) {
    constexpr float kCountTolerance = 0.25f;
    const LVX_CodeArea* area = decoder.mSource.area;
    if (decoder.mScanRows.size() < 2) {
        if (area) corners = InReadingOrder(area->GetVertices(), reversed);
        return;
    }
    const LVXOnedRowDecoder &firstRow = *decoder.mScanRows[0], &secondRow = *decoder.mScanRows[1];
    // Both lines have the outside of the code on the same hand.
    OV_LineSegmentEnhanced first(firstRow.mStartPoint, firstRow.mEndPoint);
    OV_LineSegmentEnhanced second(secondRow.mEndPoint, secondRow.mStartPoint);
    const long distance = std::lround(std::abs(first.CalcDistanceToPoint(second.GetMidPoint())));
    // Grows with the distance of the lines up to 2: a distance of 5 gives 0, 20 gives 1 and 40
    // gives 2.
    const int leastStep = std::min(static_cast<int>(std::lround(0.05 * distance)), 2);
    if (leastStep == 0) {
        if (!area) return;
        const OVPoint_<int> ends[] = {first.GetStartPoint(), first.GetEndPoint(), second.GetStartPoint(),
                                      second.GetEndPoint()};
        corners = InReadingOrder(area->GetVertices(), reversed && !isDataBar);
        // Lines this close say little about the height, so only the columns come from them and the
        // rows from the area.
        for (int i = 0; i < 4; ++i) corners[i].x = ends[i].x;
        if (isDataBar) corners = InReadingOrder(corners, reversed);
        return;
    }
    // A reversed line runs the other way, which puts the outside on its right hand; DataBar lines
    // keep the left.
    const int outward = reversed && !isDataBar ? LSTD_RIGHT : LSTD_LEFT;
    for (OV_LineSegmentEnhanced* line : {&first, &second}) {
        SlidingLine sliding(decoder.GetImage(), *line, kCountTolerance);
        int step = static_cast<int>(std::lround(0.4 * distance));
        sliding.Slide(outward, step, leastStep);
        *line = sliding.GetLine();
    }
    const OVQuadPoints outline{first.GetStartPoint(), first.GetEndPoint(), second.GetStartPoint(),
                               second.GetEndPoint()};
    if (reversed && !isDataBar) {
        // Goes round the outline the other way, from the second row's start and end to the first
        // row's end and start.
        corners = {outline[3], outline[2], outline[1], outline[0]};
    } else {
        corners = InReadingOrder(outline, reversed);
    }
}

}  // namespace orvane::lvx
